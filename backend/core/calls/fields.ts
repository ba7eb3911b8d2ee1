import { z } from 'zod';
import { isDay, parseMoment, utcMoment } from '#shared/dates.ts';
import { DoctorCode } from '../data/doctor-code.ts';

/**
 * Input fields for operations. Each accepts its JSON value and also its text form from a URL, so that one declaration
 * serves windows and HTTP.
 */
const fromText = <Type>(schema: z.ZodType<Type>, read: (text: string) => unknown) =>
  z.preprocess((value) => (typeof value === 'string' ? read(value) : value), schema) as unknown as z.ZodType<
    Type,
    Type
  >;

/** Limits that no real work reaches. Beyond them, one call would hold up the whole practice. */
export const MOST_ITEMS = 50_000;
export const MOST_VALUES = 100_000;
/** Ten million euros. */
export const LARGEST_AMOUNT = 1_000_000_000;

const readNumber = (text: string) => (text.trim() === '' ? undefined : Number(text));
const readFlag = (text: string) => ({ true: true, '1': true, false: false, '0': false })[text] ?? text;
const readJson = (text: string) => {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
};

/** The id of a row. */
export const rowId = fromText(z.number().int().positive(), readNumber);
export const number = fromText(z.number(), readNumber);
export const whole = fromText(z.number().int(), readNumber);
export const doctorCode = z.string().trim().refine(DoctorCode.parse).transform(DoctorCode.from);
/** A boolean. Also accepts the 0 or 1 of a database row. */
export const flag = fromText(z.union([z.boolean(), z.literal([0, 1]).transform(Boolean)]), readFlag);
/** How many rows to return. */
export const count = (fallback: number, most = 1000) =>
  fromText(z.number().int().min(0).max(most), readNumber).default(fallback);
export const text = (fallback?: string) =>
  (fallback === undefined ? z.string() : z.string().default(fallback)) as z.ZodType<
    string,
    string | undefined
  >;
/** A text that isn't blank. */
export const filled = z.string().trim().min(1).max(10_000);
/** A name, a line of an address, a search term. */
export const shortText = z.string().max(1000);
export const day = z.iso.date();
/** A timestamp, converted to the databases' UTC format. A date without a time stays as it is. */
export const moment = z
  .string()
  .refine((typed) => isDay(typed.trim().slice(0, 10)) && parseMoment(typed) !== null)
  .transform((typed) => (isDay(typed) ? typed : utcMoment(parseMoment(typed)!))) as unknown as z.ZodType<
  string,
  string
>;
/** An amount in whole cents, not negative. */
export const amount = fromText(z.number().int().min(0).max(LARGEST_AMOUNT), readNumber);
/** The length is checked first, so that the items of a list that is too long are never read. */
export const listOf = <Item extends z.ZodType>(item: Item, most = MOST_ITEMS) =>
  fromText(
    z
      .unknown()
      .refine((list) => !Array.isArray(list) || list.length <= most, 'Too many items')
      .pipe(z.array(item)),
    readJson,
  ) as unknown as z.ZodArray<Item>;
export const record = <Shape extends z.ZodRawShape>(shape: Shape) =>
  fromText(z.object(shape) as z.ZodType, readJson) as unknown as z.ZodObject<Shape>;
export const oneOf = <const Values extends readonly [string, ...string[]]>(...values: Values) =>
  z.enum(values);
