import { asArray, parseJson } from '../json.ts';
import { fold } from '../text.ts';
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
 * What was still awaited needn't come under its name: "Culture" may become a germ. So it makes its result a partial one.
 */
export function supersedes(later: LabContents, earlier: LabContents): boolean {
  const all = readAnalyses(earlier);
  const [held, analyses] = [readAnalyses(later).filter(isKnown), all.filter(isKnown)];
  if (!isPartial(earlier.status) && analyses.length === all.length)
    return analyses.length > 0 && holdsAll(held.map(nameOf), analyses.map(nameOf));
  const goesByHeadings = !analyses.length || analyses.some(isCulture);
  return (
    (!goesByHeadings || holdsAll(asArray(parseJson(later.titles)), asArray(parseJson(earlier.titles)))) &&
    holdsAll(namesWhileGrowing(held), namesWhileGrowing(analyses))
  );
}

export const isFinal = (status: string | null | undefined): boolean => status === 'Complet';
export const isPartial = (status: string | null | undefined): boolean => Boolean(status) && !isFinal(status);

/** An analysis that has a result, named by its headings, which may say "urines", and itself. */
type Analysis = string | Culture;
interface Culture {
  culture: string;
  headings: string;
}

/** Null stands for an analysis that is still awaited. */
export const analysesOf = (sections: readonly LabResultSection[]): (Analysis | null)[] =>
  sections.flatMap(({ titleHierarchy, titleNote, title, subTitle, results }) =>
    results.flatMap(({ description, value, comments, isCulture }) => {
      if (!isCulture && !(description && (value || comments))) return [];
      if (isAwaited((isCulture ? description : value) || comments)) return [null];
      const headings = [...titleHierarchy, titleNote, title, subTitle].filter(Boolean).join(' > ');
      const name = [headings, description].filter(Boolean).join(' > ');
      return isCulture ? { culture: name, headings } : name;
    }),
  );

/** "Infection en cours" is a finding. */
const isAwaited = (text = ''): boolean =>
  /^\W*((resultat|analyse|culture|ergebnis|result) )?(en cours( d.analyse)?|en attente|a suivre|folgt|in bearbeitung|ausstehend|pending)\W*$/.test(
    fold(text),
  );

/** Rows of earlier versions may hold `{ marked: name }` for an abnormal value. */
const readAnalyses = ({ analyses }: LabContents): (Analysis | null)[] =>
  (asArray(parseJson(analyses)) as (Analysis | { marked: string } | null)[]).map((analysis) =>
    analysis && typeof analysis === 'object' && 'marked' in analysis ? analysis.marked : analysis,
  );

const isKnown = (analysis: Analysis | null): analysis is Analysis => analysis !== null;
const isCulture = (analysis: Analysis): analysis is Culture => typeof analysis === 'object';
const nameOf = (analysis: Analysis): string => (isCulture(analysis) ? analysis.culture : analysis);

/** A culture gets another name as it grows: "Bacilles Gram négatif" becomes "Escherichia coli". */
const namesWhileGrowing = (analyses: readonly Analysis[]): string[] => [
  ...analyses.filter((analysis) => typeof analysis === 'string'),
  ...new Set(analyses.filter(isCulture).map(({ headings }) => `${headings} > *`)),
];

function holdsAll(list: readonly unknown[], earlier: readonly unknown[]): boolean {
  const held = new Map<unknown, number>();
  for (const entry of list) held.set(entry, (held.get(entry) ?? 0) + 1);
  return earlier.every((entry) => {
    const left = held.get(entry) ?? 0;
    held.set(entry, left - 1);
    return left > 0;
  });
}
