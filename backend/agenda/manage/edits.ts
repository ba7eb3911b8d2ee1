import {
  carryOver,
  changesOf,
  type Fields,
  type MergeField,
  mergeChanges,
  mergeLists,
} from '#shared/changes.ts';
import { asArray, asObject, isObject } from '#shared/json.ts';
import { mergeEdit } from '../../core/calls/edit.ts';

/**
 * Merges an edit with the record that the service holds now, and returns the fields to send. `read` is what our pages
 * know of it: in a field that changes, the languages and words that they don't know stay.
 */
export function editOf<Known extends object>(
  stored: unknown,
  read: Known,
  edit: { base?: Fields | null },
): Partial<Known> {
  const merged = Object.entries(mergeEdit(read, edit, mergeWeekOrList));
  const kept = merged.map(([field, value]) => [
    field,
    withUnknown(asObject(stored)[field], (read as Fields)[field], value),
  ]);
  return Object.fromEntries(kept) as Partial<Known>;
}

function withUnknown(stored: unknown, read: unknown, written: unknown): unknown {
  if (Array.isArray(written)) {
    const words = asArray(stored).filter((each) => typeof each === 'string');
    return [...written, ...words.filter((word) => !asArray(read).includes(word))];
  }
  if (!isObject(written)) return written;
  const [before, known] = [asObject(stored), asObject(read)];
  const inner = Object.entries(written)
    .filter(([, value]) => value !== null)
    .map(([key, value]) => [key, withUnknown(before[key], known[key], value)]);
  return carryOver(before, known, Object.fromEntries(inner));
}

/** The days of a week keep their places, whatever is open on them. */
const mergeWeekOrList: MergeField = (field, versions) => {
  if (field !== 'workingHours') return mergeLists(field, versions);
  const [start, theirs, mine] = [versions.start, versions.theirs, versions.mine].map((week) => ({
    ...asArray(week),
  }));
  const { changes, base } = changesOf(start!, mine!);
  const { merged, conflicts } = mergeChanges(theirs!, changes, base);
  return conflicts.length ? undefined : Object.values({ ...theirs, ...merged });
};

/** Of chosen ids, what either person added or removed counts. */
export const mergeChoices: MergeField = (_, versions) => {
  const [start, theirs, mine] = [versions.start, versions.theirs, versions.mine].map(
    asArray,
  ) as Lists<unknown>;
  const isKept = (id: unknown) => mine.includes(id) || !start.includes(id);
  const isNew = (id: unknown) => !start.includes(id) && !theirs.includes(id);
  return [...theirs.filter(isKept), ...mine.filter(isNew)];
};

type Lists<Item> = [start: Item[], theirs: Item[], mine: Item[]];
interface Speciality {
  specialityId: number;
  isPrimary: boolean;
}

/** The same for a doctor's specialities. Two people who each chose another principal one have to agree. */
export const mergeSpecialities: MergeField = (field, versions) => {
  const lists = [versions.start, versions.theirs, versions.mine].map(asArray) as Lists<Speciality>;
  const [start, theirs, mine] = lists.map((list) => list.find(({ isPrimary }) => isPrimary)?.specialityId);
  if (start !== theirs && start !== mine && theirs !== mine) return undefined;
  const primary = mine === start ? theirs : mine;
  const [before, stored, wanted] = lists.map((list) => list.map(({ specialityId }) => specialityId));
  const ids = mergeChoices(field, { start: before, theirs: stored, mine: wanted }) as number[];
  return ids.map((specialityId) => ({ specialityId, isPrimary: specialityId === primary }));
};
