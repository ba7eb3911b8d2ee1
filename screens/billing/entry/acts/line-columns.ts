/*
 * Describes the columns of the act table as data: the field of a line that a column edits, how
 * typed text is tidied and limited, and when a stored value counts as wrong. `columnsOf` arranges
 * them in sets by level of detail, and the line editor draws its headings and moves between cells
 * by the chosen set. The checks get the line and the code table as arguments, so nothing here
 * holds state. `hasWrongDetail` runs the checks of the detail columns, and the editor answers a
 * hit by showing the full set.
 */
import { type CnsCodeLine, isFilled } from '#shared/billing/act-line.ts';
import { type CnsCodeTable, isCoveredByCns } from '#shared/billing/codes/cns-codes.ts';
import { breaksRule } from '#shared/billing/line-checks.ts';
import { isAmountBeingTyped, withoutCurrency } from '#shared/billing/payments.ts';
import { typedTime } from '#shared/dates.ts';
import { type Text, text } from '../../../data/text.ts';

export type Field = Exclude<keyof CnsCodeLine & string, 'uuid' | 'tarifPath' | 'baseTarif'>;

export interface Column {
  field: Field;
  title: Text;
  /** The full title behind an abbreviation. */
  hint?: Text;
  width?: string;
  align?: 'end';
  /** Strips formatting from the typed text. */
  plain?: (typed: string) => string;
  /** Shortens the stored text. */
  shown?: (value: string) => string;
  /** False rejects the keystroke. */
  admits?: (typed: string) => boolean;
  /** True when the value can't be billed, or stand on a memoire. */
  isWrong?: (line: CnsCodeLine, codes: CnsCodeTable) => boolean;
}

const date: Column = { field: 'dateOfService', title: text('invoiceLines.date', 'Date'), width: '6.5rem' };
const code: Column = { field: 'code', title: text('invoiceLines.code', 'Code'), width: '7.5rem' };
const suffixes: Column = {
  field: 'suffixes',
  title: text('invoiceLines.suffixes', 'Suffixe'),
  width: '4.5rem',
};
const number: Column = {
  field: 'number',
  title: text('invoiceLines.number', 'Nbr'),
  hint: text('invoiceLines.numberHint', 'Nombre de fois'),
  width: '3.5rem',
  align: 'end',
  // The pattern in `admits` knows only the comma, so "1.5" has to become "1,5" first. Only the
  // first point is replaced: "1.5.2" becomes "1,5.2" and doesn't match.
  plain: (typed) => typed.trim().replace('.', ','),
  // Judges text that is still being typed, so the empty field, "1," and ",5" must pass. "999,99"
  // is the longest number; "1000" and "1,234" are rejected.
  admits: (typed) => /^\d{0,3}(,\d{0,2})?$/.test(typed),
  isWrong: (line, codes) => isCoveredByCns(codes, line.code) && breaksRule('number', line),
};
const label: Column = { field: 'desc', title: text('invoiceLines.desc', 'Libellé') };
const price: Column = {
  field: 'tarif',
  title: text('invoiceLines.price', 'Montant €'),
  width: '6rem',
  align: 'end',
  plain: withoutCurrency,
  admits: isAmountBeingTyped,
  isWrong: (line) => isFilled(line) && !line.tarif,
};
/**
 * The backslash is doubled because the pattern is built from a string: `digits(2)` tests
 * `^\d{0,2}$`. Zero digits pass, or the field couldn't be emptied.
 */
const digits = (most: number) => (typed: string) => new RegExp(`^\\d{0,${most}}$`).test(typed);
/**
 * Limits the length only. Digits and signs pass too, which the time column needs: "14:30" has just
 * the five characters it allows.
 */
const letters = (most: number) => (typed: string) => typed.length <= most;

const teeth: readonly Column[] = [
  { field: 'dent', title: text('invoiceLines.tooth', 'Dent'), width: '3.25rem', admits: letters(3) },
  { field: 'face', title: text('invoiceLines.face', 'Face'), width: '3.75rem', admits: letters(6) },
];
/**
 * `hasWrongDetail` looks at these columns alone. A check moved to another list no longer makes the
 * editor open the full table.
 */
const details: readonly Column[] = [
  {
    field: 'timeOfService',
    title: text('invoiceLines.time', 'Heure'),
    width: '3.75rem',
    admits: letters(5),
    // The time is optional, so blanks are fine. Only text that `typedTime` can't read is wrong.
    isWrong: ({ timeOfService }) => !!timeOfService.trim() && typedTime(timeOfService) === null,
  },
  {
    field: 'numeroSeance',
    title: text('invoiceLines.session', 'Séance'),
    hint: text('invoiceLines.sessionHint', 'Numéro de la séance du jour'),
    width: '4.25rem',
    admits: digits(1),
  },
  {
    field: 'typeSeance',
    title: text('invoiceLines.sessionType', 'Type'),
    hint: text('invoiceLines.sessionTypeHint', 'Type de séance : A pour ambulatoire, S pour stationnaire'),
    width: '3.25rem',
    // Only the last character counts, so one key replaces the whole value: "As" becomes
    // "stationnaire". After any other letter the text stays as typed, and `admits` turns it down,
    // since it knows just the two words and the empty field.
    plain: (typed) => ({ a: 'ambulatoire', s: 'stationnaire' })[typed.slice(-1).toLowerCase()] ?? typed,
    admits: (typed) => ['', 'ambulatoire', 'stationnaire'].includes(typed),
    shown: (value) => value.slice(0, 1).toUpperCase(),
  },
  {
    field: 'lieuExecution',
    title: text('invoiceLines.place', 'Lieu'),
    hint: text('invoiceLines.placeHint', 'Code CNS du lieu d’exécution ; 01 est le cabinet'),
    width: '3.25rem',
    admits: digits(2),
    isWrong: (line) => breaksRule('lieuExecution', line),
  },
  {
    field: 'identifiantExecutant',
    title: text('invoiceLines.executant', 'Exécutant'),
    hint: text('invoiceLines.executantHint', 'Code prestataire à 8 chiffres, quand un autre a fait l’acte'),
    width: '6rem',
    admits: digits(8),
    isWrong: (line) => breaksRule('executant', line),
  },
];

/** The extra columns shown: none, tooth and face, or all. "codes" leaves only what a template stores. */
export type LineDetail = 'codes' | 'none' | 'teeth' | 'all';

const basic = [date, code, suffixes, number, label];
/**
 * The order here is also the order of the left and right arrow keys, which step through the array
 * by index. The price stays last wherever it is shown.
 */
export const columnsOf: Record<LineDetail, readonly Column[]> = {
  codes: [code, suffixes],
  none: [...basic, price],
  teeth: [...basic, ...teeth, price],
  all: [...basic, ...teeth, ...details, price],
};

/** Whether a line has a wrong value in a column that only "all" shows. */
export const hasWrongDetail = (lines: readonly CnsCodeLine[], codes: CnsCodeTable): boolean =>
  lines.some((line) => details.some(({ isWrong }) => isWrong?.(line, codes)));
