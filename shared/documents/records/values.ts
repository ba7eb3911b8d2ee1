import { isDay, localDay, printedDay } from '../../dates.ts';

type Text = string | null | undefined;

/** The leading day of a stored date, or the empty text. A document's time is local, so it must not be converted. */
export const dayOf = (stored: Text): string =>
  isDay(stored?.slice(0, 10) ?? '') ? stored!.slice(0, 10) : '';

/** A stored date as "26/12/2026". */
export const dateText = (stored: Text): string => printedDay(dayOf(stored));

export const dateOrToday = (stored: Text): string => printedDay(dayOf(stored) || localDay());
