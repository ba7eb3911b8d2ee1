import { fold } from '../../text.ts';
import { type CnsCode, type CnsCodeTable, findCnsCode } from './cns-codes.ts';

/**
 * Returns the exact code first, then those with that prefix. If there are none, returns the codes whose label
 * contains every typed word, those of the given nomenclature before the others.
 */
export function searchCodes(codes: CnsCodeTable, typed: string, nomenclature?: string, most = 50): CnsCode[] {
  const query = folded(typed);
  if (!query) return [];
  const entries = searchListOf(codes);
  const beginning = first(most, entries, ({ code }) => code.startsWith(query));
  if (!beginning.length) {
    const words = query.split(/\s+/);
    const named = entries.filter(({ text }) => words.every((word) => text.includes(word)));
    const isOwn = ({ entry }: Entry) => (entry.nomenclature ?? entry).nomenclatureNo === nomenclature;
    return [...named.filter(isOwn), ...named.filter((each) => !isOwn(each))]
      .slice(0, most)
      .map(({ entry }) => entry);
  }
  const same = findCnsCode(codes, typed);
  return same ? [same, ...beginning.filter((each) => each !== same)] : beginning;
}

interface Entry {
  entry: CnsCode;
  code: string;
  text: string;
}

/** Cached per table, because every keystroke searches all of it. */
const searchLists = new WeakMap<CnsCodeTable, Entry[]>();

function searchListOf(codes: CnsCodeTable): Entry[] {
  let list = searchLists.get(codes);
  if (!list) {
    list = Object.values(codes).map((entry) => ({
      entry,
      code: folded(entry.code),
      text: folded(`${entry.code} ${entry.desc}`),
    }));
    searchLists.set(codes, list);
  }
  return list;
}

function first(most: number, entries: Entry[], fits: (entry: Entry) => boolean): CnsCode[] {
  const found: CnsCode[] = [];
  for (const each of entries) {
    if (found.length === most) break;
    if (fits(each)) found.push(each.entry);
  }
  return found;
}

const folded = (text: string) => fold(text.trim());
