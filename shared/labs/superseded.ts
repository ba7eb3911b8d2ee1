import { asArray, parseJson } from '../json.ts';
import type { LabResultSection } from './sections.ts';

/** What a stored lab result holds. Both lists are JSON texts. */
export interface LabContents {
  status: string | null;
  /** Its headings. */
  titles: string | null;
  /** As `analysesOf` gives them. Null if nobody has read them yet. */
  analyses: string | null;
}

/**
 * Whether a result replaces an earlier one of the same request: only if it has each of its analyses again. Haematology
 * and bacteriology come apart under one reference, also under one heading, and so does what a partial result lacked.
 * Without any value, a partial result goes by its headings, and a complete one, such as a radiology report, always stays.
 */
export function supersedes(later: LabContents, earlier: LabContents): boolean {
  const analyses = analysisNames(earlier);
  if (analyses.length) return holdsAll(analysisNames(later), analyses);
  return (
    isPartial(earlier.status) &&
    holdsAll(asArray(parseJson(later.titles)), asArray(parseJson(earlier.titles)))
  );
}

export const isFinal = (status: string | null | undefined): boolean => status === 'Complet';
export const isPartial = (status: string | null | undefined): boolean => Boolean(status) && !isFinal(status);

/** Names each analysis that has a result by its headings, which may say "urines", and itself. */
export const analysesOf = (sections: readonly LabResultSection[]): string[] =>
  sections.flatMap(({ titleHierarchy, titleNote, title, subTitle, results }) =>
    results.flatMap(({ description, value, comments, isCulture }) =>
      isCulture || (description && (value || comments))
        ? [...titleHierarchy, titleNote, title, subTitle, description].filter(Boolean).join(' > ')
        : [],
    ),
  );

/** Rows of earlier versions may hold `{ marked: name }` for an abnormal value. */
const analysisNames = ({ analyses }: LabContents): string[] =>
  (asArray(parseJson(analyses)) as (string | { marked: string })[]).map((analysis) =>
    typeof analysis === 'string' ? analysis : analysis.marked,
  );

function holdsAll(list: readonly unknown[], earlier: readonly unknown[]): boolean {
  const held = new Map<unknown, number>();
  for (const entry of list) held.set(entry, (held.get(entry) ?? 0) + 1);
  return earlier.every((entry) => {
    const left = held.get(entry) ?? 0;
    held.set(entry, left - 1);
    return left > 0;
  });
}
