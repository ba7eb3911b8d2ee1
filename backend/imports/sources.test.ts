/*
 * Passes one practice through the sample writers of several programs, stages and reads each
 * export, and expects equal results, so that a difference lies in how one program is written or
 * read and not in the people. `movedIn` cuts each person down to what can be compared, and the
 * result from praxis is the measure for the others. A second test gives two children one number
 * and follows their birth dates through the survey. A folder must be filled before it is staged,
 * and staged before it is read.
 */
import { expect, test } from 'vitest';
import { withCheckDigits } from '#shared/patients/matricule.ts';
import { foldName } from '#shared/patients/names.ts';
import { difficultPractice } from '../patients/testing-people.ts';
import { surveyExport, surveyedPeople } from './review/survey.ts';
import { writeGecamedSample } from './sample/gecamed.ts';
import { writeGestomedSample } from './sample/gestomed.ts';
import { writeMedicusSample } from './sample/medicus.ts';
import { writeMediproSample } from './sample/medipro.ts';
import { writePraxisSample } from './sample/praxis.ts';
import { importSources } from './sources.ts';
import { everythingOf, readExport, stage, temporaryFolder } from './testing.ts';

/**
 * The people alternate between the two doctors: index 0 goes to Thill, 1 to Faber, 2 to Thill
 * again.
 */
const practice = {
  doctors: [
    { firstName: 'Anne', lastName: 'Thill', providerCode: '90000136' },
    { firstName: 'Luc', lastName: 'Faber', providerCode: '90000233' },
  ],
  people: difficultPractice({ cards: 150 }).map(({ card }, index) => ({ card, doctor: index % 2 })),
};

/** Each person with the days of his visits, his documents and the sum of his invoices, as the import would write them. */
async function movedIn(key: string, write: (folder: string) => unknown) {
  const folder = temporaryFolder();
  await write(folder);
  const source = importSources.find((each) => each.key === key)!;
  return readExport(source, await stage(source, folder), everythingOf(source))
    .map(({ card, records, invoices }) => {
      // The programs need not agree on times or on the order of records, so `at` is cut to its day
      // and the days are sorted. What was left out has another kind and adds nothing.
      return {
        name: foldName(`${card.surname} ${card.name}`),
        matricule: card.matricule,
        visits: records.flatMap((record) => (record.kind === 'visit' ? record.at.slice(0, 10) : [])).sort(),
        scans: records.filter(({ kind }) => kind === 'file').length,
        invoiced: invoices.reduce(
          (sum, each) => sum + (each.kind === 'invoice' ? each.invoice.totalAmount : 0),
          0,
        ),
      };
    })
    .sort((one, other) => JSON.stringify(one).localeCompare(JSON.stringify(other)));
}

test('the same practice moves in from each program with the same people, visits, documents and invoices', async () => {
  const fromPraxis = await movedIn('praxis', (folder) => writePraxisSample(folder, practice));
  // Without this, exports that all come out empty would agree with each other.
  expect(fromPraxis).toHaveLength(practice.people.length);
  expect(await movedIn('medipro', (folder) => writeMediproSample(folder, 'csv', practice))).toEqual(
    fromPraxis,
  );
  expect(await movedIn('medicus', (folder) => writeMedicusSample(folder, practice))).toEqual(fromPraxis);
  // It never wrote invoices.
  expect(await movedIn('gestomed', (folder) => writeGestomedSample(folder, practice.people))).toEqual(
    fromPraxis.map((person) => ({ ...person, invoiced: 0 })),
  );
});

const [first] = practice.doctors;
/**
 * The number begins with Léa's birth date, and Tom has the same one. A birth date derived from it
 * would give him 2009-03-15 instead of 2021-05-05.
 */
const siblings = [
  { name: 'Léa', birthDate: '2009-03-15' },
  { name: 'Tom', birthDate: '2021-05-05' },
].map((child) => ({
  card: { surname: 'Weber', matricule: withCheckDigits('20090315123'), ...child },
  doctor: 0,
}));
test.each<[string, write: (folder: string) => unknown]>([
  ['praxis', (folder) => writePraxisSample(folder, { doctors: [first!], people: siblings })],
  ['medipro', (folder) => writeMediproSample(folder, 'csv', { doctors: [first!], people: siblings })],
  ['gestomed', (folder) => writeGestomedSample(folder, siblings)],
  ['gecamed', (folder) => writeGecamedSample(folder, 'dump', { doctors: [first!], people: siblings })],
])('from %s, siblings under one number come with their own birth dates', async (key, write) => {
  const folder = temporaryFolder();
  await write(folder);
  const source = importSources.find((each) => each.key === key)!;
  const staged = await stage(source, folder);
  // The survey leaves its people in the staged database, from which the next line reads them.
  surveyExport(staged, source, [everythingOf(source)], () => {});
  const people = [...surveyedPeople(staged.db, 0)].map(({ card }) => [card.name, card.birthDate]);
  expect(Object.fromEntries(people)).toEqual({ Léa: '2009-03-15', Tom: '2021-05-05' });
});
