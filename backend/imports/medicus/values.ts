import { type Cell, importDay, importTime, valueText } from '#shared/imports/values.ts';

/** The time of day in a cell: "14:30", "1430", "93005". */
export function medicusTime(value: Cell): string | null {
  const digits = /^\d{3,6}$/.exec(valueText(value))?.[0];
  if (!digits) return importTime(value);
  const text = digits.padStart(digits.length > 4 ? 6 : 4, '0');
  return importTime(
    text.replace(/^(..)(..)(..)?$/, (_, hours, minutes, seconds = '00') => `${hours}:${minutes}:${seconds}`),
  );
}

/** "YYYY-MM-DD HH:MM:SS" from the first cell that holds a day, or null. */
export function medicusMoment(days: readonly Cell[], time?: Cell): string | null {
  const day = days.map((cell) => importDay(cell)).find(Boolean);
  return day ? `${day} ${medicusTime(time) ?? '00:00:00'}` : null;
}
