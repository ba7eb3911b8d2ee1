import i18next from 'i18next';

/** Writes a date in the user's language: "lundi 4 janvier 2027". For "04/01/2027", take `printedDay`. */
export const dateInWords = (date: Date, options: Intl.DateTimeFormatOptions): string =>
  inLuxembourgish(formatOf(options).format(date));

/** "4–10 janv. 2027" */
export const datesInWords = (first: Date, last: Date, options: Intl.DateTimeFormatOptions): string =>
  inLuxembourgish(formatOf(options).formatRange(first, last));

const formats = new Map<string, Intl.DateTimeFormat>();

/** Making a format takes far longer than using it. */
function formatOf(options: Intl.DateTimeFormatOptions): Intl.DateTimeFormat {
  const locales = i18next.language === 'en' ? ['en-GB'] : [i18next.language, 'de'];
  const key = JSON.stringify([locales, options]);
  if (!formats.has(key)) formats.set(key, new Intl.DateTimeFormat(locales, options));
  return formats.get(key)!;
}

/** Browsers know no Luxembourgish and write German, whose other names of months are the same. */
const luxembourgishNames: Record<string, string> = {
  ...{ Montag: 'Méindeg', Dienstag: 'Dënschdeg', Mittwoch: 'Mëttwoch', Donnerstag: 'Donneschdeg' },
  ...{ Freitag: 'Freideg', Samstag: 'Samschdeg', Sonntag: 'Sonndeg' },
  ...{ Mo: 'Mé', Di: 'Dë', Mi: 'Më' },
  ...{ März: 'Mäerz', April: 'Abrëll', Apr: 'Abr', Mai: 'Mee' },
};

const inLuxembourgish = (text: string): string =>
  i18next.language === 'lb'
    ? text.replace(/\p{Letter}+/gu, (word) => luxembourgishNames[word] ?? word)
    : text;
