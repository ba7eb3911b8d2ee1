import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { foldName } from '#shared/patients/names.ts';
import { Database } from '../core/database.ts';
import { difficultPractice } from '../patients/testing-people.ts';
import { indexDocuments } from './documents.ts';
import { writeGestomedSample } from './sample/gestomed.ts';
import { writeMedicusSample } from './sample/medicus.ts';
import { writeMediproSample } from './sample/medipro.ts';
import { writePraxisSample } from './sample/praxis.ts';
import type { ImportChoices } from './source.ts';
import { importSources } from './sources.ts';
import { writeStagingFile } from './staging/staging-file.ts';

const practice = {
  doctors: [
    { firstName: 'Anne', lastName: 'Thill', providerCode: '90000136' },
    { firstName: 'Luc', lastName: 'Faber', providerCode: '90000233' },
  ],
  people: difficultPractice({ cards: 150 }).map(({ card }, index) => ({ card, doctor: index % 2 })),
};

/** Each person with the days of his visits, his documents and the sum of his invoices, as the import would write them. */
async function movedIn(key: string, write: (folder: string) => unknown) {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-sources-'));
  await write(folder);
  const source = importSources.find((each) => each.key === key)!;
  const found = (await source.recognise(folder))!;
  const file = join(folder, 'staged.db');
  await writeStagingFile(file, source, found);
  const db = new Database(file);
  onTestFinished(() => {
    db.close();
    rmSync(folder, { recursive: true });
  });
  await indexDocuments(db, found.path);
  const staged = { db, found };
  const own = Object.fromEntries(
    Object.entries(source.ownChoices).map(([name, choice]) => [
      name,
      Array.isArray(choice) ? choice[0] : true,
    ]),
  );
  const choices: ImportChoices = {
    ...{
      ownerIds: [],
      practice: null,
      from: null,
      until: null,
      withInvoices: true,
      documentsFolder: null,
      own,
    },
  };
  return [...source.people(staged, choices)]
    .map((person) => {
      const records = [...source.records(staged, person, choices)];
      const invoices = [...(source.invoices?.(staged, person, choices) ?? [])];
      return {
        name: foldName(`${person.card.surname} ${person.card.name}`),
        matricule: person.card.matricule,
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
