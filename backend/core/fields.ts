import { z } from 'zod';
import { isDay, parseMoment, utcMoment } from '#shared/dates.ts';

/**
 * The fields that operations read. Each takes its value as JSON brings it, and also as the text that an
 * address carries, so that one declaration serves windows and HTTP alike.
 */
const fromText = <Type>(schema: z.ZodType<Type>, read: (text: string) => unknown) =>
  z.preprocess((value) => (typeof value === 'string' ? read(value) : value), schema) as unknown as z.ZodType<
    Type,
    Type
  >;

const readNumber = (text: string) => (text.trim() === '' ? undefined : Number(text));
const readFlag = (text: string) => ({ true: true, '1': true, false: false, '0': false })[text] ?? text;
const readJson = (text: string) => {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
};

/** The number of a row. */
export const rowId = fromText(z.number().int().positive(), readNumber);
export const number = fromText(z.number(), readNumber);
export const whole = fromText(z.number().int(), readNumber);
/** Also as the 0 or 1 that a row holds. */
export const flag = fromText(z.union([z.boolean(), z.literal([0, 1]).transform(Boolean)]), readFlag);
/** How many rows to answer. */
export const count = (fallback: number, most = 1000) =>
  fromText(z.number().int().min(0).max(most), readNumber).default(fallback);
export const text = (fallback?: string) =>
  (fallback === undefined ? z.string() : z.string().default(fallback)) as z.ZodType<
    string,
    string | undefined
  >;
/** A text that has to say something. */
export const filled = z.string().trim().min(1);
export const day = z.iso.date();
/** A moment as the databases keep it; a bare day stays one. */
export const moment = z
  .string()
  .refine((typed) => isDay(typed.trim().slice(0, 10)) && parseMoment(typed) !== null)
  .transform((typed) => (isDay(typed) ? typed : utcMoment(parseMoment(typed)!))) as unknown as z.ZodType<
  string,
  string
>;
/** Whole cents, not below 0. */
export const amount = fromText(z.number().int().min(0), readNumber);
export const listOf = <Item extends z.ZodType>(item: Item) =>
  fromText(z.array(item), readJson) as z.ZodArray<Item>;
export const record = <Shape extends z.ZodRawShape>(shape: Shape) =>
  fromText(z.object(shape) as z.ZodType, readJson) as unknown as z.ZodObject<Shape>;
export const oneOf = <const Values extends readonly [string, ...string[]]>(...values: Values) =>
  z.enum(values);
