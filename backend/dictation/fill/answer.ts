/*
 * Turns the loose arguments of a model's tool call into a FillAnswer for the kind of block. The
 * slot decides which arguments are read, and unusable values become empty or are left out instead
 * of failing the fill. Text passes through textOf and lineOf, numbers through decimalOf, and form
 * fields through fieldValue, which hands dates to normaliseAiDate.
 */
import type { FillAnswer, FillFormField, FillSlot } from '#shared/ai/fill.ts';
import { isDay } from '#shared/dates.ts';
import { asArray, asObject } from '#shared/json.ts';
import { labTestIds } from './lab-tests.ts';

const LONGEST_TEXT = 20_000;

const textOf = (value: unknown, most = LONGEST_TEXT): string =>
  typeof value === 'string' ? value.slice(0, most) : '';
const lineOf = (value: unknown, most: number): string => textOf(value, most).trim();
/** Numbers may come as text and with a decimal comma. */
const decimalOf = (value: unknown): string =>
  (typeof value === 'number' ? String(value) : lineOf(value, 20)).replace(',', '.');

/** Keeps of a model's answer what fits the block. `analysisOf` gives the name of an analysis that is given by its code. */
export function normaliseFillAnswer(
  slot: FillSlot,
  given: Record<string, unknown>,
  analysisOf: (code: string) => string | undefined,
): FillAnswer {
  const result = lineOf(given.result, 300);
  switch (slot.kind) {
    case 'text':
      // The passages are not trimmed, because old has to match the spacing of the block. A pair
      // with a blank old names no place and one with equal sides changes nothing, so both are
      // dropped.
      return {
        kind: slot.kind,
        result,
        add: textOf(given.add),
        replace: asArray(given.replace)
          .map(asObject)
          .map((pair) => ({ old: textOf(pair.old), new: textOf(pair.new) }))
          .filter((pair) => pair.old.trim() && pair.old !== pair.new),
      };
    case 'measurements': {
      const values = asObject(given.values);
      // A value that doesn't match is dropped, not rounded: "37,9" becomes "37.9" and stays, while
      // "120/80", "-1" and "37.955" go.
      const measured = slot.fields
        .map(({ key }) => [key, decimalOf(values[key])] as const)
        .filter(([, value]) => /^\d{1,4}(\.\d{1,2})?$/.test(value));
      return { kind: slot.kind, result, values: Object.fromEntries(measured) };
    }
    case 'medicines':
      return {
        kind: slot.kind,
        result,
        medicines: asArray(given.medicines)
          .map(asObject)
          .map(({ name, strength, form, posology }) => ({
            name: lineOf(name, 200),
            strength: lineOf(strength, 100),
            form: lineOf(form, 100),
            posology: lineOf(posology, 500),
          }))
          .filter(({ name }) => name)
          .slice(0, 30),
      };
    case 'labs': {
      // The catalogue is keyed by text, so "0.1" is found, while a JSON number 0.1 reads as an
      // empty line and is dropped like an unknown one.
      const tests = asArray(given.tests).flatMap((number) => labTestIds.get(lineOf(number, 20)) ?? []);
      // Spaces are evened out and codes replaced by names before the Set below, so that a code and
      // its own name count as one test.
      const other = asArray(given.other)
        .map((name) => lineOf(name, 200).replace(/\s+/g, ' '))
        .map((name) => analysisOf(name) ?? name);
      return {
        kind: slot.kind,
        result,
        tests: [...new Set(tests)].slice(0, 60),
        other: [...new Set(other)].filter(Boolean).slice(0, 30),
      };
    }
    case 'continue':
      return { kind: slot.kind, result, continuation: textOf(given.continuation) };
    case 'form': {
      const values = asObject(given.fields);
      // Null means "leave the field out". The test is for null and not for falsiness, because
      // false and 0 are real answers.
      const fields = slot.fields.flatMap((field) => {
        const value = fieldValue(field, values[field.key]);
        return value === null ? [] : [[field.key, value] as const];
      });
      return { kind: slot.kind, result, fields: Object.fromEntries(fields) };
    }
  }
}

function fieldValue({ type, values }: FillFormField, given: unknown): string | number | boolean | null {
  if (given === undefined || given === null) return null;
  switch (type) {
    case 'boolean':
      return typeof given === 'boolean' ? given : null;
    case 'number': {
      const text = decimalOf(given);
      // The check for empty text comes first because Number('') is 0, which would fill in a zero
      // nobody gave.
      return text && Number.isFinite(Number(text)) ? Number(text) : null;
    }
    case 'date':
      return normaliseAiDate(lineOf(given, 20));
    case 'enum': {
      const choice = lineOf(given, 200);
      return values?.includes(choice) ? choice : null;
    }
    case 'text':
      return lineOf(given, 4000) || null;
  }
}

/** Reads "2024-01-03" and "3.1.2024", and returns null for anything else and for days that don't exist. */
export function normaliseAiDate(text: string): string | null {
  // The day comes first: "3.1.2024" gives 3, 1 and 2024, and then "2024-01-03". Without a match
  // year is undefined and the text itself goes to isDay.
  const [, day = '', month = '', year] = /^(\d{1,2})[./-](\d{1,2})[./-](\d{4})$/.exec(text) ?? [];
  const date = year ? `${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}` : text;
  return isDay(date) ? date : null;
}
