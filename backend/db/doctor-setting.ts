import { z } from 'zod';
import { type Operation, operation } from '../core/operation.ts';
import { readJsonSetting, readSetting, writeSetting } from './settings.ts';

type Read<Value> = Operation<Record<never, never>, Value>;
type Save<Value> = Operation<{ value: z.ZodType<Value, Value> }, void>;

/**
 * Defines a doctor's setting as the two operations that read and save it: `const [getMainPage, saveMainPage] =
 * doctorSetting('main-page', z.enum([…]).nullable(), null)`. Texts are stored as they are, other values as JSON. An
 * invalid value reads as the fallback.
 */
export function doctorSetting<Value>(
  key: string,
  schema: z.ZodType<Value, Value>,
  fallback: Value,
): [Read<Value>, Save<Value>] {
  const stored = z.union([schema, z.unknown().transform(() => undefined)]);
  return [
    operation(`GET settings/${key}`, {
      needs: 'user',
      reads: 'settings',
      run: (_, { db }) =>
        stored.parse(readSetting(db, key)) ?? stored.parse(readJsonSetting(db, key)) ?? fallback,
    }),
    operation(`PUT settings/${key}`, {
      needs: 'settings.access',
      input: { value: schema },
      run: ({ value }, { db, doctor }) => writeSetting(db, doctor, key, asText(value)),
    }),
  ];
}

const asText = (value: unknown): string | null =>
  value === null || typeof value === 'string' ? value : JSON.stringify(value);
