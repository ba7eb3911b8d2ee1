import {
  carryOver,
  changesOf,
  type Fields,
  type MergeField,
  mergeChanges,
  mergeLists,
} from '#shared/changes.ts';
import { asArray, asObject, isObject } from '#shared/json.ts';
import { mergeEdit } from '../../core/edit.ts';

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
