/*
 * Turns each row of a semicolon text into a person, using the user's column mapping. A field may
 * have a second column, mapped under its name plus "Alt".
 */
import { countryOf } from '#shared/imports/card.ts';
import { emptyPerson, type ListPerson } from '#shared/imports/lists/person.ts';
import { plausibleDay } from '#shared/imports/values.ts';
import type { ListOptions, PersonList } from './person-list.ts';
import { personsOf } from './record-list.ts';
import { readListTable, readMappedRows } from './tables.ts';
import { numberOf, titleOfGenre } from './values.ts';

/** The list that Perfactive exports as text with semicolons. */
export const perfactive: PersonList = {
  async read([file], options) {
    const table = await readListTable(file!);
    const list = await personsOf(readMappedRows(table, file!, options.columns), (row) => {
      const person = perfactivePerson(row, options);
      // Either name is enough; a row with neither yields a reason instead of a person.
      return person.surname || person.name ? person : 'without-name';
    });
    return { ...list, strayQuotes: table.strayQuotes };
  },
};

export function perfactivePerson(
  row: readonly string[],
  { columns }: Pick<ListOptions, 'columns'>,
): ListPerson {
  // An unmapped column becomes index -1, which finds nothing. An empty cell also falls through to
  // the Alt column, then to empty text.
  const value = (field: string) => row[columns[field] ?? -1] || row[columns[`${field}Alt`] ?? -1] || '';
  /** Both columns count, where one holds another number. */
  const all = (...fields: string[]) =>
    fields.flatMap((field) => [field, `${field}Alt`]).flatMap((field) => row[columns[field] ?? -1] || []);
  // The number in the comment needs 13 digits starting with 1 or 2, with at most one separator
  // between groups: "1980 01 02 12345" is found, but not within a longer run of digits.
  return {
    ...emptyPerson,
    surname: value('surname'),
    name: value('name'),
    title: titleOfGenre(value('genre')),
    birthDate: plausibleDay(value('birthDate')),
    phones: all('phone', 'phone2'),
    emails: all('email', 'email2'),
    address: value('address'),
    postalCode: value('postalCode').replace(/^L-/i, ''),
    city: value('city'),
    country: countryOf(value('country')),
    // Perfactive has no field for it, so practices write it into the comment.
    matricule: numberOf(
      /(?:^|\D)([12]\d{3}[\s.-]?\d{2}[\s.-]?\d{2}[\s.-]?\d{5})(?!\d)/.exec(value('comment'))?.[1],
    ),
  };
}
