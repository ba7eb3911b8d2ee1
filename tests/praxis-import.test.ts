import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { expect, onTestFinished, test } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { writePraxisSample } from '#backend/imports/sample/praxis.ts';
import { type Application, startApplication } from './application.ts';

const DOCTOR = '99000001';

const people = ['Ackermann', 'Becker', 'Conter', 'Dostert', 'Erpelding', 'Faltz'].map((surname, index) => ({
  // Two patients of each physician, and two without one.
  doctor: [0, 0, 1, 1, -1, -1][index]!,
  card: { surname, name: 'Zénobie', matricule: '', birthDate: `195${index}-03-1${index}` },
}));

function read<Result>({ data }: Application, from: (db: Database) => Result): Result {
  const db = new Database(join(data, 'multi-corvan-tide', DOCTOR, 'db.db'), { readonly: true });
  try {
    return from(db);
  } finally {
    db.close();
  }
}

/** Who of the export is here, by the first letters of their names, with the number of their visits. */
const visitsOf = (application: Application) =>
  read(application, (db) =>
    Object.fromEntries(
      db.all<{ surname: string; visits: number }>`SELECT surname,
        (SELECT count(*) FROM consultation_data WHERE patient_id = patients.id) AS visits
        FROM patients WHERE name = 'Zénobie' ORDER BY surname`.map(({ surname, visits }) => [
        surname[0],
        visits,
      ]),
    ),
  );

const typesOf = (application: Application) =>
  read(application, (db) => db.all`SELECT * FROM fixed_data_types`);

const click = (page: Page, label: string) => page.locator(`main button ::-p-text(${label})`).click();

async function toggle(page: Page, physician: string): Promise<void> {
  await page.locator(`main input[value=${physician}]`).wait();
  await page.focus(`main input[value=${physician}]`);
  await page.keyboard.press('Space');
}

async function run(page: Page): Promise<void> {
  await click(page, 'Vérifier l’import');
  await page.locator('::-p-text(Chaque personne a été reconnue)').wait();
  await click(page, 'Importer');
  await page.locator('[role=dialog] button ::-p-text(Importer)').click();
  await page.locator('main ::-p-text(Annuler l’import)').wait();
}

test('a practice of two physicians moves in from Praxis, one after the other, then the patients without one', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-praxis-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const doctors = ['Thill', 'Faber'].map((lastName, index) => ({
    ...{ firstName: 'Anne', lastName, providerCode: `9100000${index}` },
  }));
  writePraxisSample(folder, { doctors, people });
  const application = await startApplication(undefined, ['--demo']);
  try {
    const types = typesOf(application);
    const page = await application.openPage('/misc/import', 'Dr Kestra Dolvan');
    await page.waitForFunction(() => document.querySelector<HTMLInputElement>('main input')?.value);
    await page.keyboard.down('Control');
    await page.keyboard.press('a');
    await page.keyboard.up('Control');
    await page.keyboard.type(folder);
    await page.keyboard.press('Enter');
    await page.locator('main input[value=D2]').wait();
    await toggle(page, 'D2');
    await page.focus('main input[aria-label="Nom PROBLEMS"]');
    await page.keyboard.type(' (Praxis)');
    await run(page);
    // Whoever has no physician is here with his invoice alone.
    expect(visitsOf(application)).toEqual({ A: 2, B: 3, E: 0, F: 0 });

    await click(page, 'Terminer');
    await toggle(page, 'D1');
    await toggle(page, 'D2');
    await run(page);
    expect(visitsOf(application)).toEqual({ A: 2, B: 3, C: 2, D: 3, E: 0, F: 0 });

    await click(page, 'Terminer');
    await page.locator('main a ::-p-text(Outils Praxis)').click();
    await page.locator('[role=tab] ::-p-text(Patients sans médecin)').click();
    await page.locator('main ::-p-text(n’ont pas de médecin)').wait();
    await run(page);
    expect(visitsOf(application)).toEqual({ A: 2, B: 3, C: 2, D: 3, E: 1, F: 2 });
    expect(typesOf(application)).not.toEqual(types);

    for (let runs = 3; runs > 0; runs--) {
      await click(page, 'Annuler l’import');
      await page.locator('[role=dialog] button ::-p-text(Annuler l’import)').click();
      await page.locator('main ::-p-text(Annulé)').wait();
      await click(page, 'Terminer');
      if (runs > 1) await page.locator(`main tr:nth-child(${5 - runs}) button`).click();
    }
    expect(visitsOf(application)).toEqual({});
    expect(typesOf(application)).toEqual(types);
  } finally {
    await application.stop();
  }
});
