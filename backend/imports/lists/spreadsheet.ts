/*
 * Reads a table by the columns that the user has assigned to the fields of a person. Each row
 * arrives as texts and becomes one person, who is counted as 'without-number' if no number remains
 * after cleaning. The flags say whether names, or postal code and town, share a column and have to
 * be split.
 */
import { countryOf, countryOfPostalCode, importCountry, importPostalCode } from '#shared/imports/card.ts';
import { emptyPerson, type ListPerson } from '#shared/imports/lists/person.ts';
import { completeMatricule } from '#shared/patients/matricule.ts';
import type { ListOptions, PersonList } from './person-list.ts';
import { personsOf } from './record-list.ts';
import { readListTable, readMappedRows } from './tables.ts';
import { filled, titleOfGenre } from './values.ts';

/** Any spreadsheet, whose columns the user names. */
export const spreadsheet: PersonList = {
  async read([file], options) {
    const table = await readListTable(file!);
    const list = await personsOf(readMappedRows(table, file!, options.columns), (row) => {
      const person = personOfRow(row, options);
      return person.matricule ? person : 'without-number';
    });
    return { ...list, strayQuotes: table.strayQuotes };
  },
};

export function personOfRow(row: readonly string[], { columns, flags }: ListOptions): ListPerson {
  // A field without a column looks at position -1, which gives an empty text. A lone "0" counts as
  // empty too.
  const cell = (column: number | undefined) => {
    const text = row[column ?? -1] ?? '';
    return text === '0' ? '' : text;
  };
  // The second column of a field is used only where the first one gives nothing.
  const value = (field: string) => cell(columns[field]) || cell(columns[`${field}Alt`]);
  // The country guessed from the postal code is kept apart: it goes into the defaults, not into
  // the person's own country.
  const { defaultCountry, ...place } = placeOf(value, flags);
  return {
    ...emptyPerson,
    ...namesOf(value, flags),
    ...place,
    maidenName: value('maidenName'),
    matricule: completeMatricule(value('socialSecurityNumber').replace(/\D/g, '').replace(/^0+$/, '')),
    address: value('streetname'),
    houseNumber: value('streetNumber'),
    title: spreadsheetTitle(value('title')),
    insurance: value('insurance'),
    phones: filled(value('phoneNumber')),
    emails: filled(value('email')),
    defaults: { country: defaultCountry, insurance: flags.defaultCNSInsurance ? 'CNS' : '' },
  };
}

type Value = (field: string) => string;
type Flags = ListOptions['flags'];

/** One column may hold all names: "MULLER WEBER Anna Maria", or the surname as its first word. */
function namesOf(value: Value, flags: Flags): Pick<ListPerson, 'surname' | 'name'> {
  const first = value('firstName');
  // The surname takes all leading words in capitals but leaves at least one word for the name:
  // "MULLER ANNA" gives "MULLER" and "ANNA". Without such a beginning, as in "Muller Anna", the
  // whole text becomes the surname.
  if (flags.nameFormat) {
    const [, surname, name] = /^([\p{Lu}\s'’-]+)\s+(\S.*)$/u.exec(first) ?? [];
    return surname ? { surname: surname.trim(), name: name! } : { surname: first, name: '' };
  }
  if (flags.nameFormat2) {
    const [surname = '', ...names] = first.split(/\s+/);
    return { surname, name: names.join(' ') };
  }
  return { surname: value('surName'), name: first };
}

/** One column may hold country, postal code and town: "F-57100 Thionville". */
function placeOf(value: Value, flags: Flags) {
  const zip = value('zip');
  const place = { country: countryOf(value('country')), defaultCountry: importCountry(zip) };
  if (!flags.zipFormat1)
    return {
      ...place,
      country: place.country || countryOfPostalCode(zip),
      postalCode: importPostalCode(zip),
      city: value('locality'),
    };
  // "F-57100 Thionville" gives F, 57100 and Thionville, and so France; "57100 Thionville" leaves
  // the country to its own column.
  const [, prefix, postalCode, city] = /^(?:([DFBL])\s*-\s*)?(\d{4,5})\b\s*(.*)$/i.exec(zip) ?? [];
  // Without four or five digits at the start, the whole text is taken as the town. Six digits
  // don't match either, since the number must end there.
  if (!postalCode) return { ...place, postalCode: '', city: zip };
  return {
    ...place,
    country: countriesOfPrefixes[prefix?.toUpperCase() ?? ''] ?? place.country,
    postalCode,
    city: city!,
  };
}

const countriesOfPrefixes: Readonly<Record<string, string>> = {
  D: 'Allemagne',
  F: 'France',
  B: 'Belgique',
  L: 'Luxembourg',
};

/** Here "1" is a woman, and "2" a man. */
const spreadsheetTitle = (written: string): string =>
  ({ 1: 'Madame', 2: 'Monsieur' })[written] ?? titleOfGenre(written);
