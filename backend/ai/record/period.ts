import { addMonths, isDay, localDay } from '#shared/dates.ts';

/** The stretch of time whose history a model asks for. Both ends are null where there is none. */
export interface RecordPeriod {
  since: string | null;
  before: string | null;
  /** As the model wrote it, for the answer. */
  sinceText: string;
  beforeText?: string;
}

const USUAL_MONTHS = 12;

/** Reads the arguments `since` and `before` of a tool. Without them, the history covers the last twelve months. */
export function parseRecordPeriod(
  { since, before }: { since?: unknown; before?: unknown },
  today = localDay(),
): RecordPeriod | { error: string } {
  const sinceText = typeof since === 'string' ? since.trim() : '';
  const beforeText = typeof before === 'string' ? before.trim() : '';
  const isAll = sinceText.toLowerCase() === 'all';
  const first = sinceText || addMonths(today, -USUAL_MONTHS);
  if (!isAll && !isMoment(first)) return { error: 'since must be a date like "2024-01-31", or "all".' };
  if (beforeText && !isMoment(beforeText))
    return {
      error: 'before must be a date like "2024-01-31" or "2024-01-31 09:30:00", as complete_since gives it.',
    };
  return {
    since: isAll ? null : first.replace('T', ' '),
    before: beforeText ? beforeText.replace('T', ' ') : null,
    sinceText: isAll ? 'all' : first,
    ...(beforeText && { beforeText }),
  };
}

const isMoment = (text: string) =>
  isDay(text.slice(0, 10)) && /^.{10}([ T]([01]\d|2[0-3]):[0-5]\d(:[0-5]\d)?)?$/.test(text);
