/** The number that the accident insurance gives an accident at work: U or L and nine digits. */
export const isAccidentNumber = (value: unknown): boolean =>
  /^[UL]\d{9}$/.test(normalizeAccidentNumber(value));

export const normalizeAccidentNumber = (value: unknown): string =>
  String(value ?? '')
    .replace(/\s/g, '')
    .toUpperCase();

/** While it is typed, no more than the ten characters of a number stay. */
export const clipAccidentNumber = (typed: string): string => normalizeAccidentNumber(typed).slice(0, 10);

/** The accident that a form tells of, if it tells of one. */
export function accidentInfo(form: {
  isAccident?: boolean;
  accidentNumber?: string | null;
  accidentDate?: string | null;
}): { number: string; date: string } | null {
  const number = normalizeAccidentNumber(form.accidentNumber);
  const date = form.accidentDate ?? '';
  return form.isAccident && (number || date) ? { number, date } : null;
}
