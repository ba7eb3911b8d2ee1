/*
 * Checks the acts that callers send for an invoice, one line at a time or as a whole stored text.
 * Single lines are turned into `CnsCodeLine` by `readLine` on the way in, while `classicData` only
 * accepts or refuses its text and passes it on unchanged.
 */
import { z } from 'zod';
import type { CnsCodeLine } from '#shared/billing/act-line.ts';
import { lineTextFields, readInvoiceData, readLine } from '#shared/billing/invoices/invoice-data.ts';
import { isObject, parseJson } from '#shared/json.ts';
import { listOf } from '../../core/calls/fields.ts';

const MOST_LINES = 1000;

/** Other programs send numbers and flags where we keep texts. */
const scalar = z.union([z.string(), z.number(), z.boolean()]).nullish();
const givenLine = z.looseObject({
  ...Object.fromEntries(lineTextFields.map((field) => [field, scalar])),
  suffixes: z.union([z.array(scalar), scalar]).optional(),
});

export const actLine = givenLine.transform(readLine) as unknown as z.ZodType<
  CnsCodeLine,
  Partial<CnsCodeLine>
>;
export const actLines = listOf(actLine, MOST_LINES);

const givenLines = listOf(givenLine, MOST_LINES);
const givenData = z.looseObject({
  codesCNS: givenLines.nullish(),
  codesNotCNS: givenLines.nullish(),
  AAA: z.looseObject({ incidentDate: scalar, incidentNumber: scalar }).nullish(),
});

/** The text that `writeClassicData` makes, with at least one act. */
export const classicData = z.string().refine((data) => {
  // A bare list of lines is accepted as well as an object that holds its lists. The shape is
  // checked first, so `readInvoiceData` runs only on data that has passed it.
  const stored = parseJson(data);
  const isReadable = (isObject(stored) ? givenData : givenLines).safeParse(stored).success;
  return isReadable && Boolean(readInvoiceData(data)?.lines.length);
});
