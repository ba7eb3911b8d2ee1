import { actsOf } from './acts.ts';
import { all, type Check, type Point } from './points.ts';
import type { RuleDefinition } from './types.ts';

/** A rule of the general provisions: an article that holds for every act. */
export const article = (id: string, ref: string, check: Point[] | Check) => rule(id, ref, null, check);

/** A rule that the remark of a chapter, section or subsection states. */
export function remark(number: number, pdfLine: number | null, name: string, points: Point[]) {
  const ref = `REM #${number}${pdfLine ? ` / PDF l. ${pdfLine}` : ''}`;
  return rule(`L2-REM${String(number).padStart(3, '0')}-${name}`, ref, pdfLine, points);
}

/** A rule that the labels of the acts state, or the remarks of the ophthalmology chapter. */
export const wordingRule = (name: string, ref: string, points: Point[]) =>
  rule(`L2-${name}`, ref, null, points);

function rule(id: string, ref: string, pdfLine: number | null, check: Point[] | Check): RuleDefinition {
  const { needs, find }: Point = typeof check === 'function' ? { needs: null, find: check } : all(...check);
  return {
    id,
    ref,
    pdf_page: null,
    pdf_line: pdfLine,
    scope_codes: needs && [...new Set(needs)],
    check: (context, acts = actsOf(context)) =>
      find(acts, context).map((finding) => ({ ruleId: id, ...finding })),
  };
}
