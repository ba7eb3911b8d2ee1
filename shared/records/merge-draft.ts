import { isSame, mergeDrafts } from '../changes.ts';
import { asArray, asObject, isObject, parseJson } from '../json.ts';
import { type Measurements, measurementsText } from './measures.ts';

/**
 * Merges two versions of a draft with the text that both started from: texts by their lines, measures by their values,
 * medicines and analyses item by item. Nobody is asked, so where both changed the same, both versions stay.
 */
export function mergeDraft(start: string, theirs: string, mine: string, bmiFormula?: string | null): string {
  if (theirs === start || theirs === mine) return mine;
  if (mine === start) return theirs;
  const texts = [start, theirs, mine];
  const values = texts.map(parseJson);
  const are = (isKind: (value: unknown) => boolean) =>
    values.some(isKind) && values.every((value, index) => isKind(value) || !texts[index]);
  if (are(isObject)) return mergeMeasures(values, bmiFormula);
  if (are(Array.isArray)) return mergeLists(values.map(asArray));
  return mergeDrafts(start, theirs, mine);
}

/** Two values for one measure stand side by side, until somebody chooses. */
const BETWEEN_VALUES = ' / ';

function mergeMeasures(versions: readonly unknown[], bmiFormula: string | null | undefined): string {
  const records = versions.map(asObject);
  const merged = Object.keys(Object.assign({}, ...records)).map((key) => {
    const [start, theirs, mine] = records.map((values) =>
      String(values[key] ?? '').replaceAll(BETWEEN_VALUES, '\n'),
    );
    return [key, mergeDrafts(start!, theirs!, mine!).replaceAll('\n', BETWEEN_VALUES)];
  });
  return measurementsText(Object.fromEntries(merged) as Measurements, bmiFormula);
}

type Item = unknown;

/** Their list, without what I removed, then what I added. The line that I am typing stays the last one. */
function mergeLists([start = [], theirs = [], mine = []]: Item[][]): string {
  const isIn = (items: readonly Item[], item: Item) =>
    items.some((each) => isSame(withoutMark(each), withoutMark(item)));
  const added = mine.filter((item) => !isIn(start, item) || (isTyped(item) && isIn(theirs, item)));
  const kept = theirs.filter((item) => !isIn(added, item) && (isIn(mine, item) || !isIn(start, item)));
  const merged = [...kept, ...added];
  return merged.length
    ? JSON.stringify(merged.map((item, index) => (index < merged.length - 1 ? withoutMark(item) : item)))
    : '';
}

const isTyped = (item: Item): boolean => isObject(item) && item.tmp === true;

function withoutMark(item: Item): Item {
  if (!isTyped(item)) return item;
  const { tmp: _, isNamed: __, ...rest } = item as Record<string, unknown>;
  return rest;
}
