/*
 * Holds what the request for a title and the billing file write alike: the organisation's number
 * and the accident block.
 */
import type { Accident } from '#shared/healthnet/records.ts';
import { element, optional, type Xml } from '#shared/xml/write.ts';

/** The CNS among the social security's organisations. */
export const ORGANISME = 18;

/**
 * Null when there is no accident, or one with neither number nor date; either of the two is enough
 * for a block.
 */
export const accidentElement = (accident: Accident | null): Xml | null =>
  accident && (accident.number || accident.date)
    ? element('accident', [
        optional('numeroAccident', accident.number),
        optional('dateAccident', accident.date),
      ])
    : null;
