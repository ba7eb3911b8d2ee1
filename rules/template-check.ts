import { RULES_LEVEL1 } from './articles.ts';
import { pdfPageFromRef, runAllChecks } from './engine.ts';
import {
  type ListedRemark,
  listedRuleFindings,
  type ManualRemarkNote,
  manualRemarks,
} from './listed-remarks.ts';
import { getNomenclature, initNomenclature } from './nomenclature.ts';
import { RULES_LEVEL2 } from './remarks.ts';
import type { NomenclatureEntry, RuleContext, RuleFinding, RuleRow } from './types.ts';

export interface LivreBleu {
  codes: Record<string, NomenclatureEntry>;
  remarques: ListedRemark[];
  meta: { version: string; pdfUrl: string };
}

export type TemplateRow = Pick<RuleRow, 'code' | 'suffixes'>;

type TemplateFinding = Omit<RuleFinding, 'level'>;

export interface TemplateCheckResult {
  /** The gravest first, then in the order of the rows. */
  issues: TemplateFinding[];
  /** What the user has to check by reading. */
  notes: ManualRemarkNote[];
  /** Whether a rule of these codes depends on the patient's age, or on the place of practice. */
  needs: { age: boolean; establishment: boolean };
  unknownCodes: string[];
  /** A rule threw, so the absence of findings proves nothing. */
  hasFailed: boolean;
}

/** Checks the codes of a template, which has neither teeth nor quantities. */
export function checkTemplateCodes(
  livreBleu: LivreBleu,
  rows: readonly TemplateRow[],
  given: Pick<RuleContext, 'specialty' | 'age' | 'establishment' | 'today'>,
): TemplateCheckResult {
  const infoOf = (code: string) => (Object.hasOwn(livreBleu.codes, code) ? livreBleu.codes[code]! : null);
  const result: TemplateCheckResult = {
    issues: [],
    notes: manualRemarks(livreBleu.remarques, livreBleu.codes, rows),
    needs: { age: false, establishment: false },
    unknownCodes: [...new Set(rows.map(({ code }) => code))].filter((code) => !infoOf(code)),
    hasFailed: false,
  };
  const onFault = () => {
    result.hasFailed = true;
  };
  const context: RuleContext = {
    ...given,
    rows: rows.map((row) => ({ ...row, info: infoOf(row.code), quantity: 1, dent: '', priceOverride: '' })),
    isPolytrauma: false,
    toothKnown: false,
    get age() {
      result.needs.age = true;
      return given.age;
    },
    get establishment() {
      result.needs.establishment = true;
      return given.establishment;
    },
  };
  try {
    loadLivreBleu(livreBleu);
    const found = [...runAllChecks(context, onFault), ...listedRuleFindings(livreBleu.remarques, rows)];
    result.issues = withoutRepeats(found).sort(
      (one, other) => rank[one.sev] - rank[other.sev] || (one.codeIdx ?? -1) - (other.codeIdx ?? -1),
    );
  } catch (error) {
    console.error('[cns] validation failed', error);
    onFault();
  }
  return result;
}

const rank = { error: 0, warning: 1, info: 2 };

/** Gives the engine the nomenclature, and each rule its page: for a remark, that of its first code. */
function loadLivreBleu({ codes, meta }: LivreBleu): void {
  if (getNomenclature().codes === codes) return;
  initNomenclature({ codes, pdfUrl: meta.pdfUrl, version: meta.version });
  for (const rule of RULES_LEVEL2) {
    const pages = rule.scope_codes?.flatMap((code) => codes[code]?.page ?? []) ?? [];
    rule.pdf_page = pages.length ? Math.min(...pages) : null;
  }
  for (const rule of RULES_LEVEL1) rule.pdf_page = pdfPageFromRef(rule.ref);
}

/** These rules advise how to bill a row, which is moot once the row can't be billed at all. */
const silencedOnVoidRows = [
  'L1-ART9-CUMUL-ORDER',
  'L1-ART11-MIN-P',
  'L1-ART12-MIN-A',
  'L1-ART3-AUTORISATION',
];

/** "GXA11P : assistance …": why this act admits no assistance, which is more than that it lacks the suffix. */
const isAboutAssistance = ({ sev, ruleId, msg }: TemplateFinding) =>
  sev === 'error' && (ruleId.startsWith('DERIVED-ASSISTANCE') || /^\w+P : (assistance|suffixe P)/.test(msg));

function withoutRepeats(findings: TemplateFinding[]): TemplateFinding[] {
  const voidRows = new Set<number | null>(findings.flatMap(({ voids }) => voids ?? []));
  const assistanceRows = new Set(findings.filter(isAboutAssistance).map(({ codeIdx }) => codeIdx));
  const isRepeat = ({ ruleId, codeIdx, voids, msg }: TemplateFinding) =>
    (!voids && voidRows.has(codeIdx) && silencedOnVoidRows.includes(ruleId)) ||
    (ruleId === 'L1-SUFFIX-ALLOWED-FOR-CODE' && msg.startsWith("Suffixe 'P'") && assistanceRows.has(codeIdx));
  const kept = findings.filter((finding) => !isRepeat(finding));
  return [...new Map(kept.map((finding) => [`${finding.codeIdx} ${finding.msg}`, finding])).values()];
}
