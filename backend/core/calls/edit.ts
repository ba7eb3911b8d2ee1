import { z } from 'zod';
import { type Fields, type MergeField, mergeChanges } from '#shared/changes.ts';
import { refuse } from '../refusal.ts';

/**
 * What an operation declares to take edits. `base` holds the value that each changed field started from, and has the
 * same form as the rest of the input. Other programs send none: their values are written as they are.
 */
export const editInput = { base: z.record(z.string(), z.unknown()).nullish() };

/**
 * Merges an edit with the record as it is stored now, and returns the fields to write. If somebody else changed the
 * same field meanwhile, it refuses with both versions, which `useEdit` shows to the user. Call it in the transaction
 * that read the record.
 */
export function mergeEdit<Stored extends object>(
  stored: Stored,
  { base, ...changes }: { base?: Fields | null } & { [Field in keyof Stored]?: unknown },
  mergeField?: MergeField,
): Partial<Stored> {
  const { merged, conflicts } = mergeChanges(stored, changes, base, mergeField);
  if (conflicts.length) refuse('changed_meanwhile', { conflicts });
  return merged as Partial<Stored>;
}
