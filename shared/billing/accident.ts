/** The number that the accident insurance gives an accident at work: U or L and nine digits. */
export const isAccidentNumber = (value: unknown): boolean =>
  /^[UL]\d{9}$/.test(normalizeAccidentNumber(value));

export const normalizeAccidentNumber = (value: unknown): string =>
  String(value ?? '')
    .replace(/\s/g, '')
    .toUpperCase();

/** Cuts the input to the ten characters of an accident number. */
export const clipAccidentNumber = (typed: string): string => normalizeAccidentNumber(typed).slice(0, 10);

/** Returns the accident that a form describes, if any. */
export function accidentInfo(form: {
  isAccident?: boolean;
  accidentNumber?: string | null;
  accidentDate?: string | null;
}): { number: string; date: string } | null {
  const number = normalizeAccidentNumber(form.accidentNumber);
  const date = form.accidentDate ?? '';
  return form.isAccident && (number || date) ? { number, date } : null;
}
