/*
 * Takes lists through review, decision, import and undo in a practice made for each test, and
 * looks at the cards afterwards. The first tests call these steps directly through listPractice,
 * others stage a list and use the operations as the pages do. They guard what an import must not
 * do: create somebody twice, bring back the deleted, overwrite recent edits or give one person's
 * card to another. The rest checks how single columns are split into names, towns and countries.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { utcMoment } from '#shared/dates.ts';
import { guessColumns, listColumns } from '#shared/imports/lists/columns.ts';
import {
  emptyPerson,
  type ListChoices,
  type ListPerson,
  type ListRow,
  type ListRules,
  listFieldGroups,
  type PersonListKind,
  withDefaults,
} from '#shared/imports/lists/person.ts';
import { withCheckDigits } from '#shared/patients/matricule.ts';
import { testPractice } from '../../app/testing.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { onChange } from '../../core/events.ts';
import { writeFileAtomic } from '../../core/files/files.ts';
import { insertImportedPatient, type PatientCard } from '../../patients/patients.ts';
import { runningImport } from '../run/run.ts';
import { contentOf } from '../run/testing.ts';
import { undoImport } from '../run/undo.ts';
import { decideList } from './decide-list.ts';
import { readListCards } from './list-cards.ts';
import { reviewList } from './review-list.ts';
import { personOfRow } from './spreadsheet.ts';
import { listsFolder, stagedListFile, stagedText } from './staged-list.ts';
import { readListTable } from './tables.ts';
import { writeList } from './write-list.ts';

/**
 * The usual rules here: telephones and addresses of known cards may be replaced, no further groups
 * of fields are touched, and new people are created.
 */
const replace: ListRules = { known: 'replace', groups: [], creates: true };
const tools = { progress: () => {}, signal: new AbortController().signal };
/**
 * A day of eight digits and a counter of three make eleven, to which the check digits are added:
 * 19800101 and 101 give 19800101101 before them.
 */
const number = (day: string, counter = 101) => withCheckDigits(`${day}${counter}`);

function listPractice() {
  const here = testPractice();
  // Reads the cards anew for each review, so it sees what the previous write has changed.
  const review = (persons: readonly ListPerson[], rules = replace) =>
    reviewList(readListCards(here.db), persons, rules);
  return {
    ...here,
    review,
    add: (card: PatientCard) => insertImportedPatient(here.db, card)!,
    // Goes the whole way from review to writing. The choices are keyed by the row's index in the
    // list.
    write(persons: readonly ListPerson[], rules = replace, choices: ListChoices = {}) {
      const parts = decideList(review(persons, rules), { rules, choices, emails: {} });
      return writeList(here.doctor, { kind: 'spreadsheet', rules, parts }, tools);
    },
  };
}

test('a spreadsheet with its columns in any order updates telephones, adds who is new, and can be undone', async () => {
  const { db, add, write, ask } = listPractice();
  const known = number('19800101');
  add({ surname: 'Muller', name: 'Anna', matricule: known, phone: '621111111', email: 'a@pt.lu' });
  // Keeps the content from before the import, to compare it after the undo.
  const before = contentOf(db);

  const folder = mkdtempSync(join(tmpdir(), 'vuzo-list-'));
  const path = join(folder, 'list.csv');
  const born = number('19900202');
  writeFileSync(
    path,
    `GSM,Prénom,Matricule,E-mail,Nom\n691222222,Anna,${known.slice(0, 8)} ${known.slice(8)},,MULLER
691333333,Jos,${born},jos@pt.lu,Weber\n691333333,Jos,${born},,Weber\n,Nobody,,,\n`,
  );
  const { columns, rows } = await readListTable({ name: 'list.csv', path });
  const options = { columns: guessColumns(listColumns.spreadsheet.fields, columns), flags: {} };
  const persons: ListPerson[] = [];
  for await (const row of rows) persons.push(personOfRow(row, options));
  // The row of "Nobody" has no number and is left out here. Three rows remain, two of them about
  // the same Jos Weber.
  const list = persons.filter(({ matricule }) => matricule);

  const result = await write(list);
  // The two rows of Jos create one card. His address comes from the first of them, since the
  // second has none.
  expect(result).toMatchObject({ created: 1, updated: 1, errors: [] });
  // An empty e-mail address replaces nothing.
  expect(db.all`SELECT surname, phone, email FROM patients ORDER BY id`).toEqual([
    { surname: 'Muller', phone: '691222222', email: 'a@pt.lu' },
    { surname: 'Weber', phone: '691333333', email: 'jos@pt.lu' },
  ]);
  // The same list again finds nothing to change, so no import is recorded and the id is null.
  expect(await write(list)).toMatchObject({ id: null, created: 0, updated: 0 });

  await ask('undo-person-list', { id: result.id! });
  expect(contentOf(db)).toEqual(before);
});

test('a list of telephones changes nothing but telephones, and nobody by its capitals', async () => {
  const { db, add, write } = listPractice();
  const becker = number('19750505');
  const card = {
    ...{ surname: 'Becker', name: 'René', address: 'rue de l’Église', houseNumber: '12', city: 'Thionville' },
    ...{ postalCode: '57100', country: 'France', insurance: 'RCAM', phone: '+352 621 111 111, 26 22 22 22' },
    ...{ email: 'rene@pt.lu, r.becker@work.example', additionalPhone: '0033 382 000 000' },
  };
  add({ ...card, matricule: becker });
  const before = contentOf(db);
  const named = { surName: 'Becker', firstName: 'René' };
  // Imports one row for Becker, notes which columns of his card differ from before, and undoes the
  // import. Each call thus starts from the same card, and the undo is tested along the way.
  const changesBy = async (written: Record<string, string>, known: ListRules['known'] = 'replace') => {
    const list = { ...named, ...written };
    // The number stands first, matching the row below, which begins with Becker's number. The
    // others follow in the order in which they were written.
    const fields = ['socialSecurityNumber', ...Object.keys(list)];
    const options = {
      columns: Object.fromEntries(fields.map((field, column) => [field, column])),
      flags: { defaultCNSInsurance: true },
    };
    const rules = { ...replace, known, groups: [...listFieldGroups] };
    const { id } = await write([personOfRow([becker, ...Object.values(list)], options)], rules);
    const row = db.get<
      Record<string, string>
    >`SELECT address, house_number, postal_code, city, country, insurance,
      phone, additional_phone, email, surname, name FROM patients`!;
    // Without a change there is no import to undo.
    if (id) await undoImport(id, tools);
    expect(contentOf(db)).toEqual(before);
    return Object.fromEntries(Object.entries(row).filter(([key, value]) => value !== stored[key]));
  };
  // Read by changesBy, which is why no call may stand above this line.
  const stored = db.get<Record<string, string>>`SELECT * FROM patients`!;

  for (const known of ['replace', 'update'] as const)
    expect(await changesBy({ phoneNumber: '691333333' }, known)).toEqual({ phone: '691333333' });
  // The number alone finds the card, and empty names do not erase the ones on it.
  const nameless = { surName: '', firstName: '', phoneNumber: '691333333' };
  expect(await changesBy(nameless)).toEqual({ phone: '691333333' });
  // Known to nobody and without a name, so there is nothing to create a card from.
  const stranger = { ...emptyPerson, matricule: number('19760606'), phones: ['691444444'] };
  expect(await write([stranger])).toMatchObject({ created: 0, skipped: 1 });
  const capitals = {
    ...{ surName: 'BECKER', firstName: 'RENE', streetname: "12, RUE DE L'EGLISE", zip: '57100' },
    ...{ locality: 'THIONVILLE', country: 'FRANCE', insurance: 'rcam' },
  };
  // Capitals, accents, the kind of apostrophe and a house number before the street make no
  // difference. The telephone and the address are already on the card, though each is written in
  // another way.
  expect(await changesBy({ ...capitals, phoneNumber: '621111111', email: 'RENE@PT.LU' })).toEqual({});
  // The card has this telephone as its additional one, with 0033 in place of +33.
  expect(await changesBy({ phoneNumber: '+33 382 000 000' })).toEqual({});
  // A street without its number does not erase the house number either.
  expect(await changesBy({ ...capitals, streetname: 'RUE DE L EGLISE' })).toEqual({});
  // With another street the old house number goes, as it belonged to the former one. The country
  // follows from the postal code of four digits.
  expect(await changesBy({ streetname: 'rue Haute', zip: '1234', locality: 'Luxembourg' })).toEqual({
    ...{ address: 'rue Haute', house_number: null, postal_code: '1234', city: 'Luxembourg' },
    country: 'Luxembourg',
  });
});

test('only a card in capitals gets the spelling of a list, and a new one its defaults', async () => {
  const { db, add, write } = listPractice();
  const [known, born] = [number('19750505'), number('19900202')];
  // One card entirely in capitals and one in proper spelling: the list may correct the first, but
  // not put the second into capitals.
  add({ surname: 'BECKER', name: 'RENE', matricule: known, insurance: 'CNS' });
  add({ surname: 'Müller', name: 'Léa', matricule: number('19800101'), insurance: 'CNS' });
  const columns = { socialSecurityNumber: 0, surName: 1, firstName: 2, zip: 3 };
  const options = { columns, flags: { defaultCNSInsurance: true } };
  await write([
    personOfRow([known, 'Becker', 'René', ''], options),
    personOfRow([number('19800101'), 'MUELLER', 'LEA', ''], options),
    personOfRow([born, 'Weber', 'Jos', '57100'], options),
    personOfRow([number('19910303'), 'Ries', 'Pol', '1234'], options),
  ]);
  // The default country is given to Ries for 1234, but not to Weber, whose 57100 has five digits.
  // Cards that existed before get no country.
  expect(db.all`SELECT surname, name, country, insurance FROM patients ORDER BY id`).toEqual([
    { surname: 'Becker', name: 'René', country: null, insurance: 'CNS' },
    { surname: 'Müller', name: 'Léa', country: null, insurance: 'CNS' },
    { surname: 'Weber', name: 'Jos', country: null, insurance: 'CNS' },
    { surname: 'Ries', name: 'Pol', country: 'Luxembourg', insurance: 'CNS' },
  ]);
});

/** Stages a list with one person, as the reader does. */
function loadList(
  doctor: DoctorCode,
  id: string,
  name: string,
  kind: PersonListKind = 'spreadsheet',
  known: Partial<ListPerson> = {},
): void {
  mkdirSync(listsFolder(), { recursive: true });
  const persons = [{ ...emptyPerson, surname: 'Ries', name, ...known }];
  // The file is named by the doctor alone, so loading a list replaces the one that was there.
  writeFileAtomic(stagedListFile(doctor), stagedText({ id, kind, leftOut: {}, persons }));
}

test('whoever misses the answer of an import finds its result in the review, until it is closed or undone', async () => {
  const { db, doctor, ask } = testPractice();
  loadList(doctor, 'missed', 'Anna');
  const list = { id: 'missed', rules: replace, choices: {}, emails: {} };
  // A connection that gets lost at once comes back while the import runs.
  const [result, repeated] = await Promise.all([1, 2].map(() => ask('import-person-list', list)));
  expect(repeated).toEqual(result);
  // The rows are gone from the answer, and the result stands in their place.
  expect(await ask('review-person-list')).toEqual({ id: 'missed', result });
  expect(await ask('import-person-list', list)).toEqual(result);
  expect(db.value`SELECT count(*) FROM patients`).toBe(1);
  // The id protects the list that is there now from a request meant for another one.
  await ask('discard-person-list', { id: 'another' });
  expect(await ask('review-person-list')).toMatchObject({ id: 'missed' });
  // Undoing also closes the list, so that its old result is not shown any more.
  await ask('undo-person-list', { id: result!.id! });
  expect(await ask('review-person-list')).toBeNull();
  // Also on the page with all imports.
  loadList(doctor, 'next', 'Berta');
  const { id } = await ask('import-person-list', { ...list, id: 'next' });
  await ask('undo-import', { id: id! });
  expect(await ask('review-person-list')).toBeNull();
});

const born = { birthDate: '1980-03-07' };
/** What Doctena's reader adds. */
const booked = {
  ...{ ...born, birthDates: [born.birthDate], bookedBirthDates: [], bookedFor: [], companions: [] },
  ...{ nameVariants: ['Ries Anna'], foreignEmails: [], seen: true, rowCount: 1 },
};

test('whoever stood on a merged card is the patient who has its record', async () => {
  const { db, doctor, ask } = testPractice();
  // The number is the birth date with five zeros, marked as no real matricule.
  const maiden = { surname: 'Ries', name: 'Anna', ...born, matricule: '1980030700000', noMatricule: true };
  const otherId = insertImportedPatient(db, maiden)!;
  const id = insertImportedPatient(db, { surname: 'Weber', name: 'Anna', matricule: number('19800307') })!;
  expect(await ask('merge-patients', { id, otherId })).toEqual({ patientId: id });
  loadList(doctor, 'list', 'Anna', 'spreadsheet', { ...born, phones: ['621111111'] });
  // The list has the maiden name and birth date of the merged card, yet the row must point to the
  // card that took it over.
  expect((await ask('review-person-list'))!.rows).toMatchObject([{ status: 'update', patient: { id } }]);
});

// A name alone is too little to recognise the deleted person by; with a birth date it is enough.
// Doctena's reviewer must come to the same answer by its own rules.
test.each([
  ['spreadsheet', {}, 'unmatched'],
  ['spreadsheet', born, 'removed'],
  ['doctena', booked, 'removed'],
] as const)('a list brings back nobody who was deleted since: %s %o', async (kind, known, status) => {
  const { db, doctor, ask } = testPractice();
  const list = { rules: replace, choices: {}, emails: {} };
  loadList(doctor, 'first', 'Anna', kind, known);
  const { id } = await ask('import-person-list', { id: 'first', ...list });
  // The practice is new, so the person from the first list has the id 1.
  await ask('delete-patient', { id: 1, force: true });
  loadList(doctor, 'again', 'Anna', kind, known);
  expect((await ask('review-person-list'))!.rows).toMatchObject([{ status }]);
  // Nobody is created in any of the three cases, not even where the review says "unmatched".
  expect(await ask('import-person-list', { id: 'again', ...list })).toMatchObject({ created: 0 });
  expect(db.value`SELECT count(*) FROM patients`).toBe(0);
  // Two people may press the button.
  await ask('undo-person-list', { id: id! });
  // The second undo of the same import must simply pass.
  await ask('undo-person-list', { id: id! });
});

test('what somebody types in a card after the review is never replaced by the list', async () => {
  const { db, doctor, ask } = testPractice();
  const birthDate = '1980-03-07';
  const anna = { surname: 'Ries', name: 'Anna', birthDate, matricule: number('19800307') };
  const id = insertImportedPatient(db, { ...anna, phone: '621111111' });
  loadList(doctor, 'list', 'Anna', 'spreadsheet', { birthDate, phones: ['621111111'] });
  // The moment of the review goes back with the import, which can then tell later edits from those
  // that the review has seen.
  const { rows, seenAt } = (await ask('review-person-list')) as { rows: ListRow[]; seenAt: string };
  expect(rows).toMatchObject([{ status: 'unchanged' }]);
  // The list still has 621111111 and would now differ from the card, so without the check of the
  // time it would put the old telephone back.
  db.run`UPDATE patients SET phone = '691222222', edited_at = ${utcMoment()} WHERE id = ${id}`;
  const list = { id: 'list', seenAt, rules: replace, choices: {}, emails: {} };
  // The card is reported as an error under its patient's name, and no import is recorded.
  expect(await ask('import-person-list', list)).toMatchObject({
    ...{ id: null, updated: 0 },
    errors: [{ patientName: 'Ries Anna', message: 'changed_meanwhile' }],
  });
  expect(db.value`SELECT phone FROM patients`).toBe('691222222');
});

test('a list that is loaded while another one is written stays', async () => {
  const { doctor, ask } = testPractice();
  const load = (id: string, name: string) => loadList(doctor, id, name);
  load('first', 'Anna');
  // The import announces that it begins, by then having read its list.
  const stop = onChange(({ kind }) => {
    // Changes of other kinds, or before the import runs, do not count as its beginning.
    if (kind !== 'imports' || !runningImport()) return;
    // Stops listening first, so that the second list is loaded only once.
    stop();
    load('second', 'Pol');
  });
  const first = { id: 'first', rules: replace, choices: {}, emails: {} };
  expect(await ask('import-person-list', first)).toMatchObject({ created: 1 });
  // Closing the first list must not remove the file that has replaced it meanwhile.
  expect((await ask('review-person-list'))!.rows).toMatchObject([{ person: { name: 'Pol' } }]);
});

test('whoever may be somebody else is asked about, and gets a number of his own if he is new', async () => {
  const { db, add, review, write } = listPractice();
  const mothers = number('19800101');
  const id = add({ surname: 'Muller', name: 'Anna', matricule: mothers, phone: '621111111' });
  // The child stands under his mother's number, but his own birth date contradicts it.
  const child: ListPerson = {
    ...emptyPerson,
    surname: 'Muller',
    name: 'Tom',
    matricule: mothers,
    birthDate: '2015-03-04',
    phones: ['691000000'],
  };
  expect(review([child])).toMatchObject([
    { status: 'conflict', candidates: [{ id, matchedBy: 'matricule' }] },
  ]);
  // As long as nobody has chosen, a conflict is skipped and both people stay as they are.
  expect(await write([child])).toMatchObject({ created: 0, updated: 0, skipped: 1 });
  // An answer from before somebody chose to create nobody.
  const onlyKnown = { ...replace, creates: false };
  // The rule wins over the choice for row 0.
  expect(await write([child], onlyKnown, { 0: 'create' })).toMatchObject({ created: 0, skipped: 1 });
  expect(await write([child], replace, { 0: 'create' })).toMatchObject({ created: 1 });
  // Tom cannot have his mother's number, so he gets his birth date followed by five zeros:
  // 2015-03-04 becomes 2015030400000.
  expect(db.all`SELECT name, phone, CAST(matricule AS TEXT) AS matricule FROM patients ORDER BY id`).toEqual([
    { name: 'Anna', phone: '621111111', matricule: mothers },
    { name: 'Tom', phone: '691000000', matricule: '2015030400000' },
  ]);
});

test('a child who stands before his mother under her number leaves it to her, and a mistyped birth date costs nobody his', async () => {
  const { db, write } = listPractice();
  const [hers, his] = [number('19800101'), number('19700505')];
  const listed = { ...emptyPerson, surname: 'Muller' };
  // Tom comes first in the list, so the number must not simply go to whoever is written first. The
  // birth date of Jos is one day off from his number.
  await write([
    { ...listed, name: 'Tom', matricule: hers, birthDate: '2015-03-04' },
    { ...listed, name: 'Anna', matricule: hers, birthDate: '1980-01-01' },
    { ...listed, name: 'Jos', matricule: his, birthDate: '1970-05-06' },
  ]);
  // Anna's birth date fits the number and Tom's is 35 years away, so she gets it. A difference of
  // one day does not take the number from Jos.
  expect(db.all`SELECT name, CAST(matricule AS TEXT) AS matricule FROM patients ORDER BY id`).toEqual([
    { name: 'Tom', matricule: '2015030400000' },
    { name: 'Anna', matricule: hers },
    { name: 'Jos', matricule: his },
  ]);
});

test.each([
  ['L-1234 Wiltz', '1234', 'Wiltz', 'Luxembourg'],
  ['F-57100 Thionville', '57100', 'Thionville', 'France'],
  ['B- 6700 Arlon', '6700', 'Arlon', 'Belgique'],
  ['57100 Thionville', '57100', 'Thionville', ''],
  ['Wiltz', '', 'Wiltz', 'Luxembourg'],
])('one column with country, postal code and town: %s', (zip, postalCode, city, country) => {
  const options = { columns: { zip: 0 }, flags: { zipFormat1: true } };
  // The default country is filled in for a town without a postal code, but not for five digits
  // without a country letter, which would not fit Luxembourg.
  expect(withDefaults(personOfRow([zip], options))).toMatchObject({ postalCode, city, country });
});

test('the country before a postal code counts also where the town has a column of its own', () => {
  // The flag for the combined column is not set here, and the letter before the code must be
  // understood all the same.
  const options = { columns: { zip: 0, locality: 1 }, flags: {} };
  expect(personOfRow(['F-57100', 'Thionville'], options)).toMatchObject({
    postalCode: '57100',
    city: 'Thionville',
    country: 'France',
  });
});

test.each([
  ['nameFormat', 'DA SILVA-WEBER Ana Maria', 'DA SILVA-WEBER', 'Ana Maria'],
  ['nameFormat', 'muller anna', 'muller anna', ''],
  ['nameFormat2', 'Muller Anna Maria', 'Muller', 'Anna Maria'],
])('one column with all names, as %s: %s', (flag, names, surname, name) => {
  // With nameFormat the leading words in capitals are the surname; without capitals everything
  // stays in it. With nameFormat2 the first word is the surname and the rest the first name.
  expect(personOfRow([names], { columns: { firstName: 0 }, flags: { [flag]: true } })).toMatchObject({
    surname,
    name,
  });
});

test('a workstation that has read Doctena’s files itself gets the review, and its decisions are written', async () => {
  const { db, add, ask } = listPractice();
  const anna = add({ surname: 'Muller', name: 'Anna', matricule: number('19800101'), phone: '621111111' });
  // Anna and Tom share surname, telephone and e-mail address, so only their names and birth dates
  // tell them apart.
  const listed = { surname: 'Muller', phones: ['621111111'], emails: ['anna.muller@pt.lu'] };
  // The persons leave out many fields, which the operation fills with empty values.
  const persons = [
    { ...listed, name: 'Anna', birthDate: '1980-01-01', birthDates: ['1980-01-01'] },
    { ...listed, name: 'Tom', birthDate: '2018-05-05', birthDates: ['2018-05-05'] },
  ];
  const preview = await ask('preview-doctena-import', { persons, scope: 'all' });
  // Anna's telephone is already on her card, so the address is the one change.
  expect(preview).toMatchObject({
    ...{ ok: true, scope: 'all' },
    rows: [
      { status: 'update', patient: { id: anna }, changes: [{ field: 'email', to: 'anna.muller@pt.lu' }] },
      // No child gets his mother's card.
      { status: 'unmatched' },
    ],
  });
  // Both decisions ask for the same card. The claim "certain" gives Anna the best rank, while
  // "contact" is ranked by matchRank.
  const decisions = [
    { index: 0, action: 'update' as const, patientId: anna, claim: 'certain', person: persons[0]! },
    // He shares her telephone, but she has better reasons.
    { index: 1, action: 'update' as const, patientId: anna, claim: 'contact', person: persons[1]! },
  ];
  // The card goes to Anna, and Tom is counted as unplaced. The scope "email" would not create a
  // card for him either.
  expect(await ask('apply-doctena-import', { scope: 'email', decisions })).toMatchObject({
    ...{ ok: true, created: 0, updated: 1, unplaced: 1, errors: [] },
  });
  expect(db.all`SELECT name, email FROM patients`).toEqual([{ name: 'Anna', email: 'anna.muller@pt.lu' }]);

  // Its answer may get lost, so that it sends everything again.
  const unknown = { surname: 'Weber', name: 'Léa', phones: ['621222222'] };
  // Tom is now to be created although his telephone and address stand on Anna's card, together
  // with somebody who has no birth date.
  const creating = {
    scope: 'all' as const,
    decisions: [persons[1]!, unknown].map((person, index) => ({ index, action: 'create' as const, person })),
  };
  expect(await ask('apply-doctena-import', creating)).toMatchObject({ created: 2 });
  // The repeated decisions still say "create", but find the cards of the first time and leave them
  // unchanged.
  expect(await ask('apply-doctena-import', creating)).toMatchObject({ created: 0, unchanged: 2 });
});
