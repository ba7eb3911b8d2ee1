/*
 * Turns the patients of a Praxis file into persons of a list, and counts the records without a
 * number instead of keeping them. The ending of the first file chooses the way: an XML datapacket
 * is read and parsed whole, anything else goes through the shared table reader. Both ways end in
 * the same function for a record, which tells the two sets of column names apart.
 */
import { readFile } from 'node:fs/promises';
import { extname } from 'node:path';
import { countryOf } from '#shared/imports/card.ts';
import { emptyPerson, type ListPerson } from '#shared/imports/lists/person.ts';
import { decodeText } from '#shared/text.ts';
import { findElements, parseXml } from '#shared/xml/read.ts';
import { praxisCard } from '../praxis/card.ts';
import { insurers } from '../praxis/layout.ts';
import { unreadable } from '../readers/texts.ts';
import type { PersonList } from './person-list.ts';
import { type Columns, personsOf, recordList } from './record-list.ts';
import { filled, numberOf, personOfCard, titleOf } from './values.ts';

const personOf = (record: Columns) => (record.MATRICULE ? praxisPerson(record) : 'without-number');

const fromTable = recordList({ needs: 'MATRICULE', personOf });

/** The patients of Praxis: its Paradox table, or the XML "datapacket" that it exports. */
export const praxis: PersonList = {
  read: (files, options) =>
    extname(files[0]!.name).toLowerCase() === '.xml'
      ? readDatapacket(files[0]!.path)
      : fromTable.read(files, options),
};

async function readDatapacket(path: string) {
  const text = decodeText(await readFile(path));
  let rows: ReturnType<typeof findElements>;
  // Parsing alone is guarded: a text that can't be parsed is reported as cut off, but an error in
  // reading the file itself goes on to the caller.
  try {
    rows = findElements(parseXml(text), 'row');
  } catch {
    return unreadable(path, 'cut-off');
  }
  const records = rows.flatMap((row) => {
    const fields = findElements(row, 'field').map((field) => [
      field.getAttribute('name') ?? '',
      field.getAttribute('value')?.trim() ?? '',
    ]);
    // A row without fields gives no record at all, so it isn't counted among those left out.
    return fields.length ? [Object.fromEntries(fields) as Columns] : [];
  });
  return personsOf(records, personOf);
}

export function praxisPerson(record: Columns): ListPerson {
  // The table with which the program works has other names than what it exports.
  if (record.FORNAME !== undefined) return personOfCard(praxisCard(record));
  // A missing column becomes an empty text, "L-1234" becomes the postal code "1234", and a CAISSE
  // that insurers doesn't list stays as written.
  return {
    ...emptyPerson,
    matricule: numberOf(record.MATRICULE),
    name: record.PRENOM ?? '',
    maidenName: record.NOMNAISS ?? '',
    surname: record.NOM ?? '',
    address: record.ADRESSE ?? '',
    postalCode: (record.CODEPOST ?? '').replace(/\D/g, ''),
    city: record.VILLE ?? '',
    country: countryOf(record.PAYS),
    phones: filled(record.GSM, record.TEL1, record.TEL2),
    insurance: insurers[record.CAISSE ?? ''] ?? record.CAISSE ?? '',
    title: titleOf(record.TITLE),
    emails: filled(record.EMAIL),
  };
}
