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
 * one reference, also under one heading, so only a partial result goes by its headings, and by the values that are marked
 * as abnormal. One without values, such as a radiology report, is never replaced.
 */
export function supersedes(later: LabContents, earlier: LabContents): boolean {
  const [held, analyses] = [readAnalyses(later), readAnalyses(earlier)];
  if (isPartial(earlier.status))
    return (
      holdsAll(asArray(parseJson(later.titles)), asArray(parseJson(earlier.titles))) &&
      holdsAll(namesOf(held), namesOf(analyses.filter((analysis) => typeof analysis !== 'string')))
    );
  return analyses.length > 0 && holdsAll(namesOf(held), namesOf(analyses));
}

export const isFinal = (status: string | null | undefined): boolean => status === 'Complet';
export const isPartial = (status: string | null | undefined): boolean => Boolean(status) && !isFinal(status);

/** An analysis that has a result, named by its headings, which may say "urines", and itself. */
type Analysis = string | { marked: string };

export const analysesOf = (sections: readonly LabResultSection[]): Analysis[] =>
  sections.flatMap(({ titleHierarchy, titleNote, title, subTitle, results }) =>
    results.flatMap(({ description, value, comments, isCulture, isOutOfRange }) => {
      if (!isCulture && !(description && (value || comments))) return [];
      const name = [...titleHierarchy, titleNote, title, subTitle, description].filter(Boolean).join(' > ');
      return isOutOfRange ? { marked: name } : name;
    }),
  );

const readAnalyses = ({ analyses }: LabContents) => asArray(parseJson(analyses)) as Analysis[];
const namesOf = (analyses: readonly Analysis[]): string[] =>
  analyses.map((analysis) => (typeof analysis === 'string' ? analysis : analysis.marked));

function holdsAll(list: readonly unknown[], earlier: readonly unknown[]): boolean {
  const held = new Map<unknown, number>();
  for (const entry of list) held.set(entry, (held.get(entry) ?? 0) + 1);
  return earlier.every((entry) => {
    const left = held.get(entry) ?? 0;
    held.set(entry, left - 1);
    return left > 0;
  });
}
