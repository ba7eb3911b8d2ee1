/*
 * Writes small files of the kinds that the readers accept and checks the persons and counts that
 * come out. The dBase, XML and CSV files are made on the spot in one temporary folder, so their
 * names must differ or they overwrite each other. The cases concentrate on what exports do badly:
 * odd dates, titles, countries, quotation marks and damaged files. Doctena's two files are not
 * among them.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DBFFile } from 'dbffile';
import { expect, test } from 'vitest';
import { localDay } from '#shared/dates.ts';
import { guessColumns, listColumns } from '#shared/imports/lists/columns.ts';
import type { PersonListKind } from '#shared/imports/lists/person.ts';
import { withCheckDigits } from '#shared/patients/matricule.ts';
import { writeGecamedSample } from '../sample/gecamed.ts';
import { writeDbf } from '../sample/write-dbf.ts';
import { personLists } from './kinds.ts';

const folder = mkdtempSync(join(tmpdir(), 'vuzo-list-kinds-'));
const options = { columns: {}, flags: {} };

/**
 * The columns come from the first record alone, so the records of one table need the same keys.
 * Each column holds 40 characters of text.
 */
async function dbf(name: string, records: readonly Record<string, string>[]): Promise<string> {
  const path = join(folder, name);
  const fields = Object.keys(records[0]!).map((column) => ({ name: column, type: 'C' as const, size: 40 }));
  const table = await DBFFile.create(path, fields, { encoding: 'cp850' });
  await table.appendRecords(records as Record<string, unknown>[]);
  return path;
}

const read = (kind: PersonListKind, path: string, flags: Record<string, boolean> = {}) =>
  personLists[kind].read([{ name: path, path }], { ...options, flags });

test('Euro2002: children only, unless the adults are wanted too', async () => {
  const [year, month, day] = localDay().split('-') as [string, string, string];
  // Counts back from today, so that the age limit is tested on its exact day whenever the test
  // runs. Date carries a shifted day over into the next or previous month.
  const born = (years: number, shift = 0) =>
    localDay(new Date(Number(year) - years, Number(month) - 1, Number(day) + shift)).replaceAll('-', '');
  const person = {
    MATRIC: '20100101123',
    CAIS: '45',
    PNOMP: 'Zoé',
    NOMP: 'Müller',
    PAYS: 'LUXEMBOURG',
    SEXE: '2',
  };
  // Born 18 years ago today, a day earlier, a day later, and without a date. Only the second
  // counts as an adult.
  const records = [born(18), born(18, -1), born(18, 1), ''].map((DNAIS) => ({ ...person, DNAIS }));
  const path = await dbf('euro.dbf', [...records, { ...person, MATRIC: '', DNAIS: '' }]);
  const { persons, leftOut } = await read('euro2002', path);
  // Five records give three persons: one is an adult and one has no number. Whoever has no birth
  // date stays in.
  expect([persons.length, leftOut]).toEqual([3, { adult: 1, 'without-number': 1 }]);
  expect(persons[0]).toMatchObject({
    ...{ name: 'Zoé', surname: 'Müller', matricule: '2010010112345' },
    ...{ insurance: '', country: 'Luxembourg', title: 'Madame', defaults: { insurance: 'CNS' } },
  });
  // The record without a number stays out even now, so four of the five remain.
  expect((await read('euro2002', path, { withAdults: true })).persons).toHaveLength(4);
});

test('Gestomed: the postal code names the country, and zeros are no number', async () => {
  const records = [
    {
      MATRICULE: '1980 0101 12345',
      NOM: 'Weber',
      CODE_POST: 'L-1234',
      TITRE: 'Mlle',
      TEL: '26',
      TELBUREAU: '621',
    },
    { MATRICULE: '0000000000000', NOM: 'Ries', CODE_POST: 'D-54290', TITRE: 'Dr', TEL: '', TELBUREAU: '' },
    { MATRICULE: '', NOM: 'Nobody', CODE_POST: '', TITRE: '', TEL: '', TELBUREAU: '' },
  ];
  // L-1234 becomes 1234 in Luxembourg and D-54290 becomes 54290 in Germany, while "Dr" says
  // nothing about a title of address.
  const { persons, leftOut } = await read('gestomed', await dbf('clients.dbf', records));
  expect(persons).toMatchObject([
    {
      matricule: '1980010112345',
      postalCode: '1234',
      country: 'Luxembourg',
      title: 'Madame',
      phones: ['26', '621'],
    },
    { matricule: '', postalCode: '54290', country: 'Allemagne', title: '', phones: [] },
  ]);
  // Only the record with an empty number is left out. The one with zeros stays, with an empty
  // matricule.
  expect(leftOut).toEqual({ 'without-number': 1 });
  // The same table read as another kind lacks the columns expected there, and is refused instead
  // of giving an empty list.
  await expect(read('euro2002', join(folder, 'clients.dbf'))).rejects.toThrow('import_other_list');
});

test('Praxis: a datapacket of one or several rows', async () => {
  const path = join(folder, 'praxis.xml');
  const field = (name: string, value: string) => `<field name="${name}" value="${value}"/>`;
  // The e-mail field has no value attribute at all, and must give an empty list of addresses.
  const row = (matricule: string) =>
    `<row>${field('NOM', 'Weber')}${field('MATRICULE', matricule)}${field('PAYS', 'd')}<field name="EMAIL"/></row>`;
  writeFileSync(
    path,
    `<datapacket><recorddata>${row('1980 0101 12345')}${row('')}<row/></recorddata></datapacket>`,
  );
  // Three rows give one person and a count of one, so the two rows without a number do not both
  // count.
  expect(await read('praxis', path)).toMatchObject({
    persons: [{ surname: 'Weber', matricule: '1980010112345', country: 'Allemagne', emails: [] }],
    leftOut: { 'without-number': 1 },
  });
  // The file breaks off before its elements are closed, which must refuse the whole file.
  writeFileSync(path, '<datapacket><recorddata><row>');
  await expect(read('praxis', path)).rejects.toThrow('import_damaged');
});

test('a CSV with the separator in its first line, a stray quotation mark, or numbers that Excel has rounded', async () => {
  const path = join(folder, 'list.csv');
  const columns = { socialSecurityNumber: 0, surName: 1 };
  // Writes over the same file each time, so a call has to be awaited before the next one.
  const persons = (text: string) => {
    writeFileSync(path, text);
    return personLists.spreadsheet.read([{ name: 'list.csv', path }], { columns, flags: {} });
  };
  // The first line names the separator and is not the header. The commas in "Solde, en €" and
  // "1,5E+3" must not split a column.
  expect(await persons('sep=;\r\nMatricule;Nom;Solde, en €\r\n1980010112345;Weber;1,5E+3\r\n')).toMatchObject(
    {
      persons: [{ matricule: '1980010112345', surname: 'Weber' }],
    },
  );
  // Until 2014, numbers had eleven digits.
  expect(await persons('Matricule;Nom\n1980 01 01 123;Weber\n19800101000;Ries')).toMatchObject({
    persons: [{ matricule: withCheckDigits('19800101123') }, { matricule: '19800101000' }],
  });
  // The quotation mark is never closed. It must not swallow the next line, so it stays part of the
  // name, and its line is reported, counting the header as 1.
  expect(await persons('Matricule;Nom\n1980010112345;"Weber\n1990020212345;Ries')).toMatchObject({
    persons: [{ surname: '"Weber' }, { surname: 'Ries' }],
    strayQuotes: [2],
  });
  // The digits that Excel has cut off cannot be recovered, so the file is refused, with the number
  // as an example.
  await expect(persons('Matricule;Nom\n1,98001E+12;Weber')).rejects.toMatchObject({
    code: 'import_rounded_numbers',
    detail: { file: 'list.csv', number: '1,98001E+12' },
  });
});

test.each([
  ['Sexe', 'F M femme Homme', ['Madame', 'Monsieur', 'Madame', 'Monsieur']],
  ['Anrede', 'Frau Herr', ['Madame', 'Monsieur']],
  ['Civilité', 'Mme M. Dr', ['Madame', 'Monsieur', '']],
  ['Titre', '1 2 0', ['Madame', 'Monsieur', '']],
])('a spreadsheet’s column "%s" gives the titles of: %s', async (heading, written, titles) => {
  const path = join(folder, 'titles.csv');
  const header = ['Matricule', heading];
  const rows = written.split(' ').map((title) => `1980010112345;${title}`);
  // The last row has an empty title, which must stay empty and not take a title from elsewhere.
  writeFileSync(path, [header.join(';'), ...rows, '1980010112345;'].join('\r\n'));
  // The heading alone decides which field the column fills, so this also tests that each of these
  // words is recognised.
  const columns = guessColumns(listColumns.spreadsheet.fields, header);
  const { persons } = await personLists.spreadsheet.read([{ name: path, path }], { columns, flags: {} });
  expect(persons.map(({ title }) => title)).toEqual([...titles, '']);
});

test('Perfactive: several telephones, and the matricule in a comment', async () => {
  const path = join(folder, 'perfactive.csv');
  const header = 'Prénom;Nom;Genre;Date de naissance;GSM;Téléphone fixe;Pays;Commentaire';
  // The file starts with a byte order mark, and its quoted comment holds both a separator and a
  // line break. None of these may shift the columns.
  writeFileSync(
    path,
    `\uFEFF${header}\nAnna;Muller;F;07/03/1985;621111111;26111111;FR;"né; matr. 1985 03 07 12345\nok"`,
  );
  const columns = guessColumns(listColumns.perfactive.fields, header.split(';'));
  const { persons } = await personLists.perfactive.read([{ name: path, path }], { columns, flags: {} });
  // The date is read with its day first: 07/03/1985 is 7 March. The matricule is found in the
  // comment, without its spaces.
  expect(persons).toMatchObject([
    {
      ...{ surname: 'Muller', name: 'Anna', title: 'Madame', birthDate: '1985-03-07' },
      ...{ phones: ['621111111', '26111111'], country: 'France', matricule: '1985030712345' },
    },
  ]);
});

test('Gecamed: one file a patient, of which a damaged one is counted', async () => {
  const exported = join(folder, 'gecamed');
  writeGecamedSample(exported, 'xml', {
    doctors: [{ firstName: 'Anna', lastName: 'Weber', providerCode: '10000001' }],
    people: [{ card: { surname: 'Ries', name: 'Pol', birthDate: '1949-08-30' }, doctor: 0 }],
  });
  const damaged = join(folder, 'damaged.xml');
  writeFileSync(damaged, '<patient>');
  // The damaged file comes last, next to one good file, and must not stop the reading.
  const files = [
    ...readdirSync(exported)
      .filter((name) => name.endsWith('.xml'))
      .map((name) => join(exported, name)),
    damaged,
  ];
  const read = await personLists.gecamed.read(
    files.map((path) => ({ name: path, path })),
    options,
  );
  expect(read).toMatchObject({
    persons: [{ surname: 'Ries', name: 'Pol', birthDate: '1949-08-30' }],
    leftOut: { unreadable: 1 },
  });
});

test('a table is enough, without the file that has its long texts', async () => {
  const path = join(folder, 'memos.dbf');
  // A text of 300 characters is too long for an ordinary dBase text column, so it goes into a memo
  // file beside the table.
  const long = { MATRICULE: '1980010112345', NOM: 'Weber', REMARQUES: 'x'.repeat(300) };
  await writeDbf(path, [long]);
  // The case of the extension is left open, because it decides the name on some file systems.
  const memos = readdirSync(folder).find((name) => /^memos\.dbt$/i.test(name))!;
  rmSync(join(folder, memos));
  expect((await read('gestomed', path)).persons).toMatchObject([{ surname: 'Weber' }]);
});
