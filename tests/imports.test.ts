/*
 * Checks imports by comparing the doctor's database before and after them. contentsOf turns the
 * tables into texts, so one added, changed or missing row shows as a difference. The first test
 * imports the demo's export twice and then undoes both runs, which must lead back to the first
 * snapshot. The second fills a Postgres server, enters its address in the settings and imports
 * from there. Each test starts an application of its own.
 */
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { expect, onTestFinished, test } from 'vitest';
import { Database, sql } from '#backend/core/database.ts';
import { fillGecamedDatabase } from '#backend/imports/gecamed/testing.ts';
import { startPostgres } from '#stand-ins/postgres.ts';
import { type Application, startApplication } from './application.ts';

const DOCTOR = '99000001';

/** Every row that an import may write, as one text for each table. */
function contentsOf({ data }: Application): Record<string, string> {
  // Each call opens a new read-only connection beside the running application, and so sees what
  // has been committed by then.
  const db = new Database(join(data, 'multi-corvan-tide', DOCTOR, 'db.db'), { readonly: true });
  const tables = [
    'patients',
    'consultation_data',
    'texts',
    'files',
    'invoices',
    'fixed_data',
    'medications_list',
  ];
  // A table's name can't be a bound value, hence sql.named. Sorting by id keeps two texts equal as
  // long as the rows are.
  const rows = tables.map((name) => [
    name,
    JSON.stringify(db.all`SELECT * FROM ${sql.named(name)} ORDER BY id`),
  ]);
  db.close();
  return Object.fromEntries(rows);
}

const click = (page: Page, label: string) => page.locator(`main button ::-p-text(${label})`).click();
const confirm = (page: Page, label: string) =>
  page.locator(`[role=dialog] button ::-p-text(${label})`).click();

test('by keyboard, the demo takes in an export, adds nothing a second time, and goes back to what it was', async () => {
  const application = await startApplication(undefined, ['--demo']);
  try {
    const page = await application.openPage('/misc/import', 'Dr Kestra Dolvan');
    const before = contentsOf(application);
    // The demo's own export is filled in, and the field has the focus.
    await page.waitForFunction(() => document.querySelector<HTMLInputElement>('main input')?.value);
    await page.keyboard.press('Enter');
    await click(page, 'Vérifier l’import');
    await page.locator('::-p-text(1 sur 1)').wait();
    await page.locator('main input[type=radio]').wait();
    // The one person to decide, 1 sur 1, is taken in as a new patient. Space selects the radio
    // button that has the focus.
    await page.focus('main input[type=radio][value=new]');
    await page.keyboard.press('Space');
    await page.locator('::-p-text(Tout est décidé)').wait();
    await click(page, 'Importer');
    await confirm(page, 'Importer');
    await page.locator('main ::-p-text(Nouveaux patients)').wait();
    await page.locator('main ::-p-text(Annuler l’import)').wait();
    // Read after the page has shown the outcome, as an earlier read could miss rows that are still
    // to be written.
    const after = contentsOf(application);
    expect(after.patients).toContain('Steinmetz');

    await click(page, 'Terminer');
    await click(page, 'Vérifier l’import');
    await page.locator('::-p-text(Chaque personne a été reconnue)').wait();
    await click(page, 'Importer');
    await confirm(page, 'Importer');
    await page.locator('main ::-p-text(Éléments déjà importés avant)').wait();
    // Whole rows are compared, so the second run may not even alter a column of a row that it
    // finds again.
    expect(contentsOf(application)).toEqual(after);

    // Both runs stay in the list when one of them is undone, so each round waits for two buttons.
    // Index 1 is undone first, then index 0.
    for (const index of [1, 0]) {
      await click(page, 'Terminer');
      await page.waitForFunction(() => document.querySelectorAll('main tbody button').length === 2);
      // The function runs in the browser, where the loop's variable doesn't exist, so the index
      // goes along as an argument.
      await page.evaluate(
        (at) => document.querySelectorAll<HTMLElement>('main tbody button')[at]!.click(),
        index,
      );
      await click(page, 'Annuler l’import');
      await confirm(page, 'Annuler l’import');
      await page.locator('main ::-p-text(Annulé)').wait();
    }
    expect(contentsOf(application)).toEqual(before);
    // Undoing takes the rows back out of the tables but leaves staged.db in the imports folder.
    expect(readdirSync(join(application.data, 'imports'))).toContain('staged.db');
  } finally {
    await application.stop();
  }
});

test('whoever has filled in the server of Gecamed moves in without an export', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-gecamed-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const postgres = await startPostgres('très secret');
  // Vitest runs these hooks in reverse order, after the finally below: the application stops
  // first, then Postgres, then the folder is removed.
  onTestFinished(postgres.close);
  const card = { surname: 'Ackermann', name: 'Zénobie', birthDate: '1950-03-10' };
  await fillGecamedDatabase(postgres, folder, [{ card, doctor: 0 }]);
  const application = await startApplication(undefined, ['--demo']);
  try {
    const page = await application.openPage('/settings/system', 'Dr Kestra Dolvan');
    await page.locator('main input[placeholder="Aucun"]').click();
    await page.locator('[role=option] ::-p-text(Gecamed)').click();
    const { host, port, user, password } = postgres.server;
    // The keys are the accessible names by which the fields are found. The port becomes a string
    // because fill takes text.
    const settings = { Serveur: host, Port: String(port), Utilisateur: user, 'Mot de passe': password };
    for (const [label, text] of Object.entries(settings))
      await page.locator(`main ::-p-aria(${label})`).fill(text);
    await click(page, 'Enregistrer');
    await page.locator('::-p-text(Réglages enregistrés)').wait();
    // Once saved, the password must not stand in the markup of the page.
    expect((await page.content()).includes(password)).toBe(false);

    const imports = await application.openPage('/misc/import', 'Dr Kestra Dolvan');
    await imports.locator('main button ::-p-text(Lire la base de données)').wait();
    await click(imports, 'Lire la base de données');
    // The source is named by the host and port that were saved in the other page.
    await imports.locator(`main ::-p-text(${host}:${port}/geca)`).wait();
    await click(imports, 'Vérifier l’import');
    // No choice is made in this test: the person must be ready for import as soon as the check is
    // done.
    await imports.locator('main button ::-p-text(Modifier les choix)').wait();
    await click(imports, 'Importer');
    await confirm(imports, 'Importer');
    await imports.locator('main ::-p-text(Annuler l’import)').wait();
    expect(contentsOf(application).patients).toContain('Zénobie');
  } finally {
    await application.stop();
  }
});
