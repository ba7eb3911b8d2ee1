import { createHash } from 'node:crypto';
import { printedDay } from '#shared/dates.ts';
import { foldName } from '#shared/patients/names.ts';
import {
  type ComparedPerson,
  type Comparison,
  comparePatients,
  type Summaries,
} from './practice-comparison.ts';

/*
 * The comparison of a large practice is too big for a page, so it is cached in the worker and pages fetch the visible
 * rows.
 */

/** What the rows can be ordered by. */
const orders = {
  name: ({ fullNames }) => foldName(fullNames[0]),
  matricule: ({ matricules }) => matricules.join(''),
  birthDate: ({ birthDate }) => birthDate ?? '',
  phone: ({ phone }) => phone ?? '',
  doctors: ({ cards }) => cards.map(({ doctorCode }) => doctorCode).join(),
  prescriptions: ({ prescriptionsCount }) => prescriptionsCount,
  consultations: ({ consultationsCount }) => consultationsCount,
} satisfies Record<string, (person: ComparedPerson) => string | number>;
type Order = keyof typeof orders;
export const comparisonOrders = Object.keys(orders) as [Order, ...Order[]];

export interface ComparisonSearch {
  tab: keyof Comparison;
  /** Words that must all occur in a row. */
  q: string;
  order?: Order;
  descending?: boolean;
}

interface Cached {
  comparison: Comparison;
  doctorNames: Record<string, string>;
  /** The search texts of the rows searched so far. */
  texts: Map<ComparedPerson, string>;
  last?: { search: string; found: ComparedPerson[] };
}
const cache = new Map<string, Cached>();
/** A page uses the previous comparison until it has received the next. */
const CACHE_SIZE = 2;
const ROWS = 100;

/** Compares, unless nothing relevant has changed. Returns the comparison's id and its counts of problems. */
export function cacheComparison(summaries: Summaries, doctorNames: Cached['doctorNames']) {
  const hash = createHash('sha256');
  for (const { doctor, answer } of summaries) hash.update(doctor).update(answer);
  const id = hash.digest('hex');
  const entry = cache.get(id) ?? { comparison: comparePatients(summaries), doctorNames, texts: new Map() };
  cache.delete(id);
  cache.set(id, entry);
  for (const old of [...cache.keys()].slice(0, -CACHE_SIZE)) cache.delete(old);
  const { conflicts, duplicates } = entry.comparison;
  return { id, conflicts: conflicts.length, duplicates: duplicates.length };
}

/** Returns a hundred rows from an offset, and the total. Returns nothing if the comparison has left the cache. */
export function readComparison(id: string, search: ComparisonSearch, from: number) {
  const entry = cache.get(id);
  if (!entry) return null;
  const key = JSON.stringify(search);
  if (entry.last?.search !== key) entry.last = { search: key, found: find(entry, search) };
  return { total: entry.last.found.length, rows: entry.last.found.slice(from, from + ROWS) };
}

function find(entry: Cached, { tab, q, order, descending }: ComparisonSearch): ComparedPerson[] {
  const words = foldName(q).split(' ').filter(Boolean);
  const found = entry.comparison[tab].filter((person) =>
    words.every((word) => textOf(entry, person).includes(word)),
  );
  if (!order) return found;
  const direction = descending ? -1 : 1;
  return found
    .map((person) => ({ person, by: orders[order](person) }))
    .sort(({ by: one }, { by: other }) => {
      // Empty values come last in both directions.
      if (one === '' || other === '') return Number(one === '') - Number(other === '');
      return direction * (Number(one > other) - Number(one < other));
    })
    .map(({ person }) => person);
}

function textOf({ texts, doctorNames }: Cached, person: ComparedPerson): string {
  const known = texts.get(person);
  if (known !== undefined) return known;
  const { fullNames, matricules, birthDate, phone, cards } = person;
  const doctors = cards.map(({ doctorCode }) => doctorNames[doctorCode]);
  const text = foldName([...fullNames, ...matricules, printedDay(birthDate), phone, ...doctors].join('|'));
  texts.set(person, text);
  return text;
}
