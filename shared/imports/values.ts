import { isDay, localDay, printedDay } from '../dates.ts';
import { rtfToText } from '../files/rtf.ts';
import { type Cents, cents } from '../money.ts';
import { birthDateFromMatricule } from '../patients/matricule.ts';
import { fold } from '../text.ts';

/* Reads the cells of other programs' exports, which write the same value in many ways. */

export type Cell = string | number | null | undefined;

export const valueText = (value: Cell): string => String(value ?? '').trim();

/** A text of several lines, without blank space around it. */
export const blockText = (value: Cell): string =>
  String(value ?? '')
    .replace(/\r\n?/g, '\n')
    .replace(/[ \t]+$/gm, '')
    .trim();

/** The text without runs of empty lines. */
export const cleanText = (text: string): string => blockText(text).replace(/\n{3,}/g, '\n\n');

/** The first line, short enough for a title. */
export function titleText(value: Cell): string {
  const [line = ''] = textOrRtf(value).split('\n');
  return line.length > LONGEST_TITLE ? `${line.slice(0, LONGEST_TITLE - 1).trimEnd()}…` : line;
}
const LONGEST_TITLE = 120;

/** The text, which some programs store as RTF. */
export function textOrRtf(value: Cell): string {
  const text = blockText(value);
  return text.startsWith('{\\rtf') ? cleanText(rtfToText(text)) : text;
}

/** The whole number in a cell as text, or null. */
export function recordId(value: Cell): string | null {
  const [, digits] = /^0*(\d+)(?:[.,]0+)?$/.exec(valueText(value)) ?? [];
  return digits && Number(digits) ? digits : null;
}

export const isTrueCell = (value: Cell): boolean =>
  /^(1|-1|t|true|vrai|oui|yes|wahr)$/i.test(valueText(value));

/** Reads "1 234,5" and "1.5". Returns null for anything but a number. */
export function numberValue(value: Cell): number | null {
  const text = valueText(value).replace(/\s/g, '').replace(',', '.');
  return /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i.test(text) ? Number(text) : null;
}

/**
 * An amount in euros: "1.234,50", "49.30 €", or 49.299999999999997, as spreadsheets and databases store 49.30. It is rounded
 * to the cent; what can't be read counts as 0.
 */
export const importCents = (value: Cell): Cents =>
  cents(numberValue(valueText(value).replace(/€|\.(?=.*,)/g, '')));

/**
 * The day in a cell as "YYYY-MM-DD", or null: "4.3.19", "04/03/2019", "2019-03-04T10:00", or the day number of a
 * spreadsheet. A year of two digits is one that isn't in the future.
 */
export function importDay(value: Cell, today = localDay()): string | null {
  const text = valueText(value);
  const [, serial] = /^(\d{5})(?:\.\d+)?$/.exec(text) ?? [];
  if (serial) return dayOfSerial(Number(serial));
  const [, iso] = /^(\d{4}-\d{2}-\d{2})(?:$|[ T])/.exec(text) ?? [];
  if (iso) return isDay(iso) ? iso : null;
  const [, day, month, year] =
    /^(\d{1,2})[/.-](\d{1,2})[/.-](\d{4}|\d{2})(?:$|\s+\d{1,2}:\d{2})/.exec(text) ?? [];
  if (!day || !month || !year) return null;
  const inYear = (full: string) => `${full}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
  if (year.length === 4) return isDay(inYear(year)) ? inYear(year) : null;
  const found = [inYear(`20${year}`), inYear(`19${year}`)].filter(isDay);
  return found.find((one) => one <= today) ?? null;
}

/** A day that may lie ahead, such as the end of a prescription's validity. */
export const comingDay = (value: Cell): string | null => importDay(value, '2049-12-31');

/** The day that heads an entry of somebody's notes, or null. "15.01.27", read in 2026, is a planned date and not 1927. */
export function entryDay(value: Cell, today = localDay()): string | null {
  const day = comingDay(value);
  return day && day <= today ? day : null;
}

/** From 1900 on: what is earlier is a way to write "no date". */
export function plausibleDay(value: Cell): string | null {
  const day = importDay(value);
  return day && day >= '1900' ? day : null;
}

/** No child's parent is younger. */
const YOUNGEST_PARENT = 14;

/**
 * The birth date that the matricule gives, else the one that was written. A newborn often stands under a parent's number:
 * then the written one is the child's own.
 */
export function birthDateOfCard(matricule: string, written: Cell): string | null {
  const [ofNumber, ofCard] = [birthDateFromMatricule(matricule), plausibleDay(written)];
  const isParents =
    ofNumber && ofCard && Number(ofCard.slice(0, 4)) - Number(ofNumber.slice(0, 4)) >= YOUNGEST_PARENT;
  return isParents ? ofCard : (ofNumber ?? ofCard);
}

/** Spreadsheets count days from 30 December 1899. */
function dayOfSerial(serial: number): string | null {
  const day = new Date(Date.UTC(1899, 11, 30 + serial)).toISOString().slice(0, 10);
  return day < '2100' ? day : null;
}

/** The time of day in a cell as "HH:MM:SS", or null. */
export function importTime(value: Cell): string | null {
  const [, hours, minutes, seconds = '00'] =
    /(?:^|[ T])([01]?\d|2[0-3]):([0-5]\d)(?::([0-5]\d))?/.exec(valueText(value)) ?? [];
  return hours ? `${hours.padStart(2, '0')}:${minutes}:${seconds}` : null;
}

export const printed = (value: Cell): string => printedDay(importDay(value));

/** Texts that stand under each other, with an empty line between them. Empty ones are left out. */
export const joinBlocks = (parts: readonly (string | null | undefined)[], separator = '\n\n'): string =>
  parts.filter(Boolean).join(separator);
export const joinLines = (parts: readonly (string | null | undefined)[]): string => joinBlocks(parts, '\n');

/** "Taille : 170 cm", or nothing without a value. */
export const labelled = (label: string, value: string | null | undefined): string =>
  value ? `${label} : ${value}` : '';

export const nameTokens = (value: Cell): string[] => fold(valueText(value)).match(/[a-z0-9]+/g) ?? [];

/** Whether a text names somebody, with first and last name. */
export function namesPerson(text: Cell, first: Cell, last: Cell): boolean {
  const [names, firsts, lasts] = [nameTokens(text), nameTokens(first), nameTokens(last)];
  return (
    firsts.length > 0 && lasts.length > 0 && [...firsts, ...lasts].every((token) => names.includes(token))
  );
}
