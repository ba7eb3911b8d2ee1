import { localDay, parseMoment, printedDay } from '../dates.ts';
import { alignLines } from './align-lines.ts';

/**
 * Two versions of a text of the record in one: lines on which they agree stand once, where they differ first theirs,
 * then mine. Nothing of either is lost.
 */
export function mergeFixedDataTexts(theirs: string, mine: string): string {
  const [left, right] = [linesOf(theirs), linesOf(mine)];
  return alignLines(left.map(visible), right.map(visible))
    .map(({ before, after }) => (before === null ? right[after] : left[before]))
    .join('\n');
}

function linesOf(text: string): string[] {
  const whole = text.trimEnd();
  return whole ? whole.split(/\r?\n/) : [];
}

const visible = (line: string): string => line.replaceAll('\u00a0', ' ').trimEnd();

/** When the other version was written: "14:05" today, "03/02/2026 14:05" on another day. */
export function formatConflictTime(stamp: string | null | undefined): string | null {
  const moment = parseMoment(stamp) ?? new Date(stamp || Number.NaN);
  if (Number.isNaN(moment.getTime())) return null;
  const time = moment.toTimeString().slice(0, 5);
  const day = localDay(moment);
  return day === localDay() ? time : `${printedDay(day)} ${time}`;
}
