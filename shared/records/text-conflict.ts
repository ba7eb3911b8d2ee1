import { localDay, parseMoment, printedDay } from '../dates.ts';

/**
 * Two versions of a text of the record in one: lines on which they agree stand once, where they differ first theirs,
 * then mine. Nothing of either is lost.
 */
export function mergeFixedDataTexts(theirs: string, mine: string): string {
  const [left, right] = [linesOf(theirs), linesOf(mine)];
  const common = commonLines(left, right);
  const merged: string[] = [];
  let [i, j] = [0, 0];
  while (i < left.length || j < right.length) {
    if (i < left.length && j < right.length && isSameLine(left[i]!, right[j]!)) {
      merged.push(left[i]!);
      i++;
      j++;
    } else if (j === right.length || (i < left.length && common[i + 1]![j]! >= common[i]![j + 1]!)) {
      merged.push(left[i++]!);
    } else merged.push(right[j++]!);
  }
  return merged.join('\n');
}

function linesOf(text: string): string[] {
  const whole = text.trimEnd();
  return whole ? whole.split(/\r?\n/) : [];
}

const isSameLine = (one: string, other: string): boolean => visible(one) === visible(other);
const visible = (line: string): string => line.replaceAll('\u00a0', ' ').trimEnd();

/** For each pair of lines how many lines the texts have in common from there on. */
function commonLines(left: readonly string[], right: readonly string[]): number[][] {
  const common = Array.from({ length: left.length + 1 }, () => new Array<number>(right.length + 1).fill(0));
  for (let i = left.length - 1; i >= 0; i--) {
    for (let j = right.length - 1; j >= 0; j--) {
      common[i]![j] = isSameLine(left[i]!, right[j]!)
        ? common[i + 1]![j + 1]! + 1
        : Math.max(common[i + 1]![j]!, common[i]![j + 1]!);
    }
  }
  return common;
}

/** When the other version was written: "14:05" today, "03/02/2026 14:05" on another day. */
export function formatConflictTime(stamp: string | null | undefined): string | null {
  const moment = parseMoment(stamp) ?? new Date(stamp || Number.NaN);
  if (Number.isNaN(moment.getTime())) return null;
  const time = moment.toTimeString().slice(0, 5);
  const day = localDay(moment);
  return day === localDay() ? time : `${printedDay(day)} ${time}`;
}
