/*
 * Holds the starting filters of the document list and turns filters into search terms. An unset
 * day, or a type code without its system, becomes undefined; a last day of 2026-12-27 becomes
 * 20261227235959.
 */
import { compactDay } from './hl7-day.ts';

/**
 * The casts on the days widen `Filters`, which would otherwise allow null alone.
 */
export const noFilters = {
  status: 'Approved',
  from: null as string | null,
  to: null as string | null,
  typeCode: '',
  codingScheme: '',
};
export type Filters = typeof noFilters;

/** The last day counts to its end. */
export const searchOf = ({ status, from, to, typeCode, codingScheme }: Filters) => ({
  status,
  creationTimeFrom: from ? `${compactDay(from)}000000` : undefined,
  creationTimeTo: to ? `${compactDay(to)}235959` : undefined,
  typeCode:
    typeCode.trim() && codingScheme.trim()
      ? { code: typeCode.trim(), codingScheme: codingScheme.trim() }
      : undefined,
});
