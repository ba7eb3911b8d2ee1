import { z } from 'zod';
import { editInput, mergeEdit } from '../core/calls/edit.ts';
import type { Database } from '../core/database.ts';
import { type Operation, operation } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { readJsonSetting, readSetting, writeSetting } from './settings.ts';

type Read<Value> = Operation<Record<never, never>, Value>;
type Given<Value> = Value extends readonly unknown[] ? Value : Partial<Value>;
type Save<Value> = Operation<{ value: z.ZodType<Value, Given<Value>> } & typeof editInput, void>;

/**
 * Defines a doctor's setting as the two operations that read and save it: `const [getMainPage, saveMainPage] =
 * doctorSetting('main-page', z.enum([…]).nullable(), null)`. Texts are stored as they are, other values as JSON. An
 * invalid value reads as the fallback. Of a record, a screen may save the changed members alone, with their `base`.
 */
export function doctorSetting<Value>(
  key: string,
  schema: z.ZodType<Value, Value>,
  fallback: Value,
): [Read<Value>, Save<Value>] {
  const stored = z.union([schema, z.unknown().transform(() => undefined)]);
  const read = (db: Database): Value =>
    stored.parse(readSetting(db, key)) ?? stored.parse(readJsonSetting(db, key)) ?? fallback;
  // Members alone are checked once they are merged.
  const given = z.union([schema, z.record(z.string(), z.unknown())]) as z.ZodType as z.ZodType<
    Value,
    Given<Value>
  >;
  return [
    operation(`GET settings/${key}`, { needs: 'user', reads: 'settings', run: (_, { db }) => read(db) }),
    operation(`PUT settings/${key}`, {
      needs: 'settings.access',
      input: { value: given, ...editInput },
      run: ({ value, base }, { db, doctor }) =>
        db.transaction(() => {
          const present = read(db);
          const merged = base ? (mergeEdit({ value: present }, { value, base }).value ?? present) : value;
          const { data, success } = schema.safeParse(merged);
          if (!success) refuse('invalid_input', { field: 'value' });
          writeSetting(db, doctor, key, asText(data));
        }),
    }),
  ];
}

const asText = (value: unknown): string | null =>
  value === null || typeof value === 'string' ? value : JSON.stringify(value);
