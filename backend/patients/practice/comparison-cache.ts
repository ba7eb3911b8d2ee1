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
 * The comparison of a large practice is too much for a page. It stays where it was made, and pages ask for the rows in
 * sight.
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
  /** Words that all stand somewhere in a row. */
  q: string;
  order?: Order;
  descending?: boolean;
}

interface Kept {
  comparison: Comparison;
  doctorNames: Record<string, string>;
  /** Of the rows that were searched so far. */
  texts: Map<ComparedPerson, string>;
  last?: { search: string; found: ComparedPerson[] };
}
const kept = new Map<string, Kept>();
/** A page goes on with the one before until the next has reached it. */
const MOST_KEPT = 2;
const ROWS = 100;

/** Compares, unless nothing that counts has changed. Answers the comparison's id, and what needs looking at. */
export function cacheComparison(summaries: Summaries, doctorNames: Kept['doctorNames']) {
  const hash = createHash('sha256');
  for (const { doctor, answer } of summaries) hash.update(doctor).update(answer);
  const id = hash.digest('hex');
  const entry = kept.get(id) ?? { comparison: comparePatients(summaries), doctorNames, texts: new Map() };
  kept.delete(id);
  kept.set(id, entry);
  for (const old of [...kept.keys()].slice(0, -MOST_KEPT)) kept.delete(old);
  const { conflicts, duplicates } = entry.comparison;
  return { id, conflicts: conflicts.length, duplicates: duplicates.length };
}

/** A hundred rows from a place on, and how many there are. Nothing when the comparison is kept no more. */
export function readComparison(id: string, search: ComparisonSearch, from: number) {
  const entry = kept.get(id);
  if (!entry) return null;
  const key = JSON.stringify(search);
  if (entry.last?.search !== key) entry.last = { search: key, found: find(entry, search) };
  return { total: entry.last.found.length, rows: entry.last.found.slice(from, from + ROWS) };
}

function find(entry: Kept, { tab, q, order, descending }: ComparisonSearch): ComparedPerson[] {
  const words = foldName(q).split(' ').filter(Boolean);
  const found = entry.comparison[tab].filter((person) =>
    words.every((word) => textOf(entry, person).includes(word)),
  );
  if (!order) return found;
  const direction = descending ? -1 : 1;
  return found
    .map((person) => ({ person, by: orders[order](person) }))
    .sort(({ by: one }, { by: other }) => {
      // Whoever has nothing there comes last in both directions.
      if (one === '' || other === '') return Number(one === '') - Number(other === '');
      return direction * (Number(one > other) - Number(one < other));
    })
    .map(({ person }) => person);
}

function textOf({ texts, doctorNames }: Kept, person: ComparedPerson): string {
  const known = texts.get(person);
  if (known !== undefined) return known;
  const { fullNames, matricules, birthDate, phone, cards } = person;
  const doctors = cards.map(({ doctorCode }) => doctorNames[doctorCode]);
  const text = foldName([...fullNames, ...matricules, printedDay(birthDate), phone, ...doctors].join('|'));
  texts.set(person, text);
  return text;
}
