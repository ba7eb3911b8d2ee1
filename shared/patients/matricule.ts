import { printedDay } from '../dates.ts';

/**
 * The national number of a person: the birth date, three digits, and two check digits over the first eleven, the
 * first by Luhn, the second by Verhoeff (grand-ducal regulation of 28 November 2013).
 */
export function isCheckedRealMatricule(digits: string): boolean {
  return digits.length === LENGTH && hasBirthDate(digits) && wrongCheckDigits(digits).length === 0;
}

/** Two people's numbers. One whose check digits are wrong may only be mistyped. */
export const areOfTwoPeople = (one: string, other: string): boolean =>
  one !== other && isCheckedRealMatricule(one) && isCheckedRealMatricule(other);

const LENGTH = 13;

/** The positions of the check digits that don't fit the others. */
export function wrongCheckDigits(digits: string): number[] {
  const right = withCheckDigits(digits.slice(0, 11));
  return [11, 12].filter((position) => digits[position] !== right[position]);
}

/** The whole number that begins with these eleven digits. */
export function withCheckDigits(eleven: string): string {
  const checked = [...eleven].map(Number);
  return `${eleven}${luhn(checked)}${verhoeff(checked)}`;
}

/**
 * The whole number of somebody whose was written down before 2014, when it had eleven digits. Any other text stays as it
 * is, also a birth date that was filled up, or a Belgian number.
 */
export const completeMatricule = (digits: string): string =>
  /^(19|20)\d{9}$/.test(digits) &&
  hasBirthDate(digits) &&
  !isOnlyBirthDate(digits) &&
  !isBelgianNumber(digits)
    ? withCheckDigits(digits)
    : digits;

/**
 * Belgian numbers have eleven digits too, and begin with the year's last two: that of a child born on 11 May 2020 reads
 * like one of 2005. For whoever was born since 2000, the last two digits follow from the others with a 2 before them.
 */
const isBelgianNumber = (digits: string): boolean =>
  /^\d\d(0[1-9]|1[0-2])/.test(digits) &&
  97 - (Number(`2${digits.slice(0, 9)}`) % 97) === Number(digits.slice(9));

/** The birth date that a number begins with. Its day may be one that the month lacks: old numbers have such. */
export function birthDateFromMatricule(matricule: unknown): string | null {
  const digits = normalizeMatricule(matricule);
  if (!hasBirthDate(digits)) return null;
  return `${digits.slice(0, 4)}-${digits.slice(4, 6)}-${digits.slice(6, 8)}`;
}

const hasBirthDate = (digits: string): boolean =>
  /^[12]\d{3}(0[1-9]|1[0-2])(0[1-9]|[12]\d|3[01])/.test(digits);

/** The number as text; blanks that were typed between its parts are no part of it. */
export const normalizeMatricule = (value: unknown): string => String(value ?? '').replace(/\s/g, '');

/** Removes the spaces, dots, dashes and slashes that people type between a matricule's parts. */
export const compactMatricule = (text: string): string => text.replace(/[\s.\-/]/g, '');

/** Zeros only: written where nobody knew the number. It names no one. */
export const isZeroMatricule = (matricule: unknown): boolean => /^0*$/.test(normalizeMatricule(matricule));

/** Zeros, or nines and a counter: what other programs write for somebody without a number. */
export const isPlaceholder = (matricule: unknown): boolean =>
  /^(0*|9{8}\d{5})$/.test(normalizeMatricule(matricule));

/** The birth date and a counter, made up for somebody without a number: never a valid national number. */
export const isGeneratedMatricule = (matricule: unknown): boolean => {
  const digits = normalizeMatricule(matricule);
  return /^\d{8}00\d{3}$/.test(digits) && hasBirthDate(digits) && !isCheckedRealMatricule(digits);
};

/**
 * The birth date alone, also filled up or with a counter: what laboratories write where the number is missing. Strangers
 * share it.
 */
export const isOnlyBirthDate = (matricule: unknown): boolean =>
  BIRTH_DATE.test(normalizeMatricule(matricule)) || isGeneratedMatricule(matricule);

const [MONTH, DAY] = ['(0[1-9]|1[0-2])', '(0[1-9]|[12]\\d|3[01])'];
const YEAR = '(19|20)?\\d\\d';
const BIRTH_DATE = new RegExp(`^(${YEAR}${MONTH}${DAY}|${DAY}${MONTH}${YEAR})(0*|9*)$`);

/** What identifies a person of whom only this number is known: the birth date for a generated one. */
export const shownMatricule = (matricule: unknown): string =>
  isGeneratedMatricule(matricule)
    ? printedDay(birthDateFromMatricule(matricule))
    : formatMatricule(matricule);

/** "1985 07 14 12345", as screens and prints show it. */
export function formatMatricule(matricule: unknown): string {
  return normalizeMatricule(matricule).replace(/^(\d{4})(\d{2})(\d{2})(\d{5})$/, '$1 $2 $3 $4');
}

function luhn(digits: readonly number[]): number {
  const sum = digits.toReversed().reduce((total, digit, place) => {
    const weighed = place % 2 === 0 ? digit * 2 : digit;
    return total + (weighed > 9 ? weighed - 9 : weighed);
  }, 0);
  return (10 - (sum % 10)) % 10;
}

function verhoeff(digits: readonly number[]): number {
  const sum = digits
    .toReversed()
    .reduce((total, digit, place) => turn(total, PERMUTATIONS[(place + 1) % 8]![digit]!), 0);
  return sum < 5 ? (5 - sum) % 5 : sum;
}

/** The product of the dihedral group of the pentagon: 0 to 4 are its rotations, 5 to 9 its reflections. */
function turn(left: number, right: number): number {
  const rotation = left < 5 ? (left + right) % 5 : (left - right + 10) % 5;
  return left < 5 === right < 5 ? rotation : rotation + 5;
}

/** What each digit becomes by its place; each row applies the second one to the row before. */
const PERMUTATIONS: readonly (readonly number[])[] = [
  [0, 1, 2, 3, 4, 5, 6, 7, 8, 9],
  [1, 5, 7, 6, 2, 8, 3, 0, 9, 4],
  [5, 8, 0, 3, 7, 9, 6, 1, 4, 2],
  [8, 9, 1, 6, 0, 4, 3, 5, 2, 7],
  [9, 4, 5, 3, 1, 2, 6, 8, 7, 0],
  [4, 2, 8, 6, 5, 7, 3, 9, 0, 1],
  [2, 7, 9, 3, 8, 0, 6, 4, 1, 5],
  [7, 0, 4, 6, 9, 1, 3, 2, 5, 8],
];
