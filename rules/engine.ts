import { actsOf } from './acts.ts';
import { RULES_LEVEL1 } from './articles.ts';
import { runContextChecks } from './context-checks.ts';
import { knownPageOfLine, pdfPageFromLine, textualRemarks } from './nomenclature.ts';
import { RULES_LEVEL2 } from './remarks.ts';
import { requireTeeth } from './tooth-pass.ts';
import type { Act, RuleContext, RuleDefinition, RuleFinding } from './types.ts';

/**
 * Checks the act rows of one invoice or code template against the nomenclature: its general provisions, the
 * remarks of its chapters, the circumstances, and remarks that no rule covers. Nothing is merged or sorted.
 * `onFault` is called for each rule that throws.
 */
export function runAllChecks(context: RuleContext, onFault?: () => void): RuleFinding[] {
  const acts = actsOf(context);
  // A rule that throws loses only its own findings.
  const orNothing = (name: string, check: () => RuleFinding[]) => {
    try {
      return check();
    } catch (error) {
      console.error(name, error);
      onFault?.();
      return [];
    }
  };
  const findings = [
    ...RULES_LEVEL1.flatMap((rule) => orNothing(rule.id, () => run(rule, 1, context, acts))),
    ...RULES_LEVEL2.filter((rule) => concerns(rule, acts)).flatMap((rule) =>
      orNothing(rule.id, () => run(rule, 2, context, acts)),
    ),
    ...orNothing('runContextChecks', () => contextFindings(context, acts)),
    ...uncoveredRemarks(context),
  ];
  return requireTeeth(findings, context);
}

function concerns({ scope_codes }: RuleDefinition, acts: Act[]): boolean {
  return scope_codes === null || acts.some(({ code }) => scope_codes.includes(code));
}

function run(rule: RuleDefinition, level: 1 | 2, context: RuleContext, acts: Act[]): RuleFinding[] {
  return rule.check(context, acts).map((finding) => ({
    ...finding,
    level,
    ruleRef: rule.ref,
    pdfPage: rule.pdf_page,
  }));
}

function contextFindings(context: RuleContext, acts: Act[]): RuleFinding[] {
  return runContextChecks(context, acts).map((finding) => ({
    ...finding,
    level: 2,
    ruleRef: finding.ruleRef ?? '',
    pdfPage: finding.pdfPage ?? pdfPageFromRef(finding.ruleRef),
  }));
}

function uncoveredRemarks({ rows }: RuleContext): RuleFinding[] {
  return textualRemarks()
    .filter(({ source_line }) => !RULES_LEVEL2.some((rule) => rule.pdf_line === source_line))
    .flatMap(({ source_line, scope_codes = [], points }) => {
      const text = points?.[0]?.text || '(règle textuelle)';
      return rows.flatMap(({ code }, codeIdx) =>
        scope_codes.includes(code)
          ? {
              sev: 'info' as const,
              codeIdx,
              ruleId: `L2-REM-PDF-${source_line}`,
              msg: `[REMARQUE à vérifier hors mémoire] ${text.slice(0, 200)}${text.length > 200 ? '…' : ''}`,
              level: 2 as const,
              ruleRef: `PDF l. ${source_line}`,
              pdfPage: knownPageOfLine(source_line),
            }
          : [],
      );
    });
}

/** The page that a reference such as "REM #119 pt 1 / PDF l. 7823" points to. */
export function pdfPageFromRef(ref: string | null | undefined): number | null {
  if (!ref) return null;
  const line = /PDF\s+l\.\s*(\d+)/i.exec(ref.split(';').at(-1)!)?.[1];
  const page = line ? pdfPageFromLine(Number(line)) : null;
  if (page) return page;
  const number = /REM\s*#?(\d+)/i.exec(ref)?.[1];
  if (!number) return null;
  return RULES_LEVEL2.find(({ id }) => id.startsWith(`L2-REM${number.padStart(3, '0')}`))?.pdf_page ?? null;
}
