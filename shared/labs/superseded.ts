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
 * Whether a complete result replaces an earlier one of the same request. Haematology and bacteriology come apart under
 * one reference, also under one heading, so only a partial result goes by its headings. One without values, such as a
 * radiology report, is never replaced.
 */
export function supersedes(later: LabContents, earlier: LabContents): boolean {
  if (isPartial(earlier.status)) return holdsAll(later.titles, earlier.titles);
  return asArray(parseJson(earlier.analyses)).length > 0 && holdsAll(later.analyses, earlier.analyses);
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

function holdsAll(list: string | null, earlier: string | null): boolean {
  const held = new Map<unknown, number>();
  for (const entry of asArray(parseJson(list))) held.set(entry, (held.get(entry) ?? 0) + 1);
  return asArray(parseJson(earlier)).every((entry) => {
    const left = held.get(entry) ?? 0;
    held.set(entry, left - 1);
    return left > 0;
  });
}
