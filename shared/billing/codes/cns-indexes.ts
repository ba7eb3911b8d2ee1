import { isDay, localDay, parseMoment } from '../../dates.ts';
import { readDecimal } from './cns-codes.ts';

export interface CnsIndexValue {
  valid_from: string;
  cns_index: string;
}

/** The value in euros of one index unit of a nomenclature: today's, and the dated ones. */
export interface CnsIndex {
  nomenclature: number;
  name: string;
  cns_index: string;
  changed_at: string | null;
  history?: CnsIndexValue[];
}

/** The index of each nomenclature on a day, today when none is given. */
export function indexesAtDate(indexes: readonly CnsIndex[], date?: string): Record<string, string> {
  const day = date || localDay();
  return Object.fromEntries(
    indexes.map((index) => [index.nomenclature, cnsIndexOn(index.cns_index, index.history ?? [], day)]),
  );
}

/** The latest dated value that holds on the day; without one, the current value. */
export function cnsIndexOn(current: string, history: readonly CnsIndexValue[], day: string): string {
  let inForce: CnsIndexValue | undefined;
  for (const value of history) {
    if (value.valid_from <= day && value.valid_from >= (inForce?.valid_from ?? '')) inForce = value;
  }
  return inForce?.cns_index ?? current;
}

/** Returns the first invalid value of a history: one without a day or a number, or with a duplicate day. */
export function findInvalidIndexValue(history: readonly CnsIndexValue[]): CnsIndexValue | undefined {
  const days = history.map(({ valid_from }) => valid_from);
  return history.find(
    ({ valid_from, cns_index }, index) =>
      !isDay(valid_from) || !(readDecimal(cns_index) > 0) || days.indexOf(valid_from) < index,
  );
}

/** An index as published for all practices. */
export interface PublishedCnsIndex {
  nomenclature: number;
  cnsIndex: string;
  updatedAt: string;
  history?: CnsIndexValue[];
}

/** Returns the histories that a published list updates. On the same day, the published value wins. */
export function remoteIndexUpdates(
  indexes: readonly CnsIndex[],
  published: readonly PublishedCnsIndex[],
): { nomenclature: number; history: CnsIndexValue[] }[] {
  return published.flatMap(({ nomenclature, updatedAt, history: news }) => {
    const index = indexes.find((local) => local.nomenclature === nomenclature);
    const publishedAt = parseMoment(updatedAt);
    const changedAt = parseMoment(index?.changed_at);
    if (!index || !news?.length || !publishedAt || (changedAt && publishedAt <= changedAt)) return [];
    const local = byDay(index.history ?? []);
    const history = byDay([...local, ...news]);
    return JSON.stringify(history) === JSON.stringify(local) ? [] : [{ nomenclature, history }];
  });
}

/** Keeps the last value given for each day, sorted by day. */
function byDay(values: readonly CnsIndexValue[]): CnsIndexValue[] {
  const valueByDay = new Map(values.map(({ valid_from, cns_index }) => [valid_from, cns_index]));
  return [...valueByDay]
    .map(([valid_from, cns_index]) => ({ valid_from, cns_index }))
    .sort((a, b) => (a.valid_from < b.valid_from ? -1 : 1));
}
