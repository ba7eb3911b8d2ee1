/*
 * Raises reminders that mention teeth to errors when their row has no tooth filled in. It returns
 * new findings and leaves the given ones unchanged; templates pass through as they are.
 */
import type { RuleContext, RuleFinding } from './types.ts';

const TOOTH_PROMOTION_EXEMPT_RULES = ['L1-ART11-MIN-P', 'L1-ART12-MIN-A', 'L1-ART13-L-A-EXCLUSIVE'];

/** A reminder about a tooth, on a row that must print one and has none, becomes an error. */
export function requireTeeth(findings: RuleFinding[], { rows, toothKnown }: RuleContext): RuleFinding[] {
  if (toothKnown === false) return findings;
  return findings.map((finding) => {
    // A finding for the whole invoice has a null index; -1 finds no row, so it stays unchanged.
    const row = rows[finding.codeIdx ?? -1];
    const reminds = finding.sev === 'info' && !TOOTH_PROMOTION_EXEMPT_RULES.includes(finding.ruleId);
    if (!row || !reminds || row.dent?.trim() || !speaksOfTeeth(finding.msg)) return finding;
    return { ...finding, sev: 'error', msg: `Champ imprimable manquant (Dent) : ${finding.msg}` };
  });
}

function speaksOfTeeth(message: string): boolean {
  // Splitting off and dropping accents turns "Prémolaire" into "premolaire", the spelling the
  // pattern expects.
  const plain = message
    .toLowerCase()
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '');
  return /\b(?:dents?|molaire|premolaire|canine|incisive|arcade|hemimaxillaire|lait)\b/.test(plain);
}
