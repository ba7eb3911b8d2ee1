/*
 * Takes a prescription from loosely typed input to database columns in three steps. The schema
 * parses the fields, normalizeOrdonnanceInput cuts them down to what the config allows, and
 * ordonnanceColumns names them as the table does. Only normalized fields should be stored, since
 * the schema knows neither the permitted codes nor their limits.
 */
import { z } from 'zod';
import { clipAccidentNumber } from '#shared/billing/accident.ts';
import { isDay } from '#shared/dates.ts';
import { type HealthNetConfig, maxCountOf } from '#shared/healthnet/config.ts';
import type { OrdonnanceRecord } from '#shared/healthnet/records.ts';
import { listOf, shortText } from '../../core/calls/fields.ts';

/**
 * Null, empty, absent and unreadable days all end up as null, so later code has one case to
 * handle.
 */
const typedDay = shortText.nullish().transform((day) => (day && isDay(day) ? day : null));
/**
 * This limit is far above what is kept: normalizeOrdonnanceInput shortens the text later. Beyond
 * 10,000 characters parsing fails.
 */
const line = z.string().max(10_000).default('');

/** A prescription as it is typed: what isn't usable is left out, not refused. */
export const ordonnanceFields = {
  date: typedDay,
  prescriberCode: line,
  prescriberName: line,
  prescriberAddress: line,
  type: z.enum(['TI', 'TP']).nullish().catch(null),
  pathologies: listOf(z.coerce.string(), 100).default([]),
  actes: listOf(z.object({ code: z.string(), count: z.coerce.number().catch(0) }), 100).default([]),
  accident: z.object({ number: line, date: typedDay }).nullish(),
};
export type OrdonnanceInput = z.output<z.ZodObject<typeof ordonnanceFields>>;

type Normal = Pick<
  OrdonnanceRecord,
  | 'date'
  | 'type'
  | 'prescriberCode'
  | 'prescriberName'
  | 'prescriberAddress'
  | 'pathologies'
  | 'actes'
  | 'accident'
>;

export function normalizeOrdonnanceInput(typed: OrdonnanceInput, config: HealthNetConfig): Normal {
  const { accident } = typed;
  // Duplicate pathologies go before the limit is applied, so they don't use up places. Acts aren't
  // merged: a code typed twice stays twice. Counts are truncated, then clamped: with a maximum of
  // 6, 7.9 becomes 7 and then 6, and -2 becomes 0. An accident without a date gets '', which keeps
  // it apart from no accident, which is null.
  return {
    date: typed.date,
    type: typed.type ?? null,
    prescriberCode: typed.prescriberCode.replace(/\D/g, '').slice(0, 8),
    prescriberName: typed.prescriberName.slice(0, 200),
    prescriberAddress: typed.prescriberAddress.slice(0, 300),
    pathologies: [...new Set(typed.pathologies)]
      .filter((code) => config.pathologies.includes(code))
      .slice(0, config.maxPathologies),
    actes: typed.actes
      .filter(({ code }) => config.acts.includes(code))
      .map(({ code, count }) => ({
        code,
        count: Math.min(Math.max(Math.trunc(count), 0), maxCountOf(config, code)),
      })),
    accident: accident ? { number: clipAccidentNumber(accident.number), date: accident.date ?? '' } : null,
  };
}

/**
 * Both accident columns are null without an accident. The lists are stored as JSON text.
 */
export const ordonnanceColumns = (fields: Normal) => ({
  ordonnance_date: fields.date,
  type_ordonnance: fields.type,
  prescriber_code: fields.prescriberCode,
  prescriber_name: fields.prescriberName,
  prescriber_address: fields.prescriberAddress,
  pathologies: JSON.stringify(fields.pathologies),
  actes: JSON.stringify(fields.actes),
  accident_number: fields.accident?.number ?? null,
  accident_date: fields.accident?.date ?? null,
});
