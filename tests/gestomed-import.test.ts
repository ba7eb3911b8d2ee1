/*
 * Takes a doctor through an import from Gestomed: he looks at the tables, has the import checked,
 * completes a number, imports and undoes it. A generated folder in the temporary directory feeds
 * both the viewer and the import page. What the pages claim is checked against the doctor's
 * database, once after the import and once after the undoing.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { expect, onTestFinished, test } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { writeGestomedSample } from '#backend/imports/sample/gestomed.ts';
import { withCheckDigits } from '#shared/patients/matricule.ts';
import { type Application, startApplication } from './application.ts';

/**
 * Index 0 gives Ackermann, born 1950-03-10, with a text where the number belongs; the other two
 * have an empty one. His is the number completed during the review.
 */
const people = ['Ackermann', 'Becker', 'Conter'].map((surname, index) => ({
  doctor: 0,
  card: {
    surname,
    name: 'Zénobie',
    matricule: index ? '' : 'en cours',
    birthDate: `195${index}-03-1${index}`,
  },
}));

/**
 * Opens its own read-only connection for each look, so the check can't change the data. The first
 * name Zénobie, shared by the sample's people, keeps other patients out. The cast makes the number
 * comparable with the string that was typed.
 */
function patientsOf({ data }: Application) {
  const db = new Database(join(data, 'multi-corvan-tide', '99000001', 'db.db'), { readonly: true });
  try {
    return db.all`SELECT surname, CAST(matricule AS TEXT) AS matricule FROM patients WHERE name = 'Zénobie' ORDER BY surname`;
  } finally {
    db.close();
  }
}

const click = (page: Page, label: string) => page.locator(`main button ::-p-text(${label})`).click();

test('a doctor looks at the tables of Gestomed, moves in with a number that was missing, and takes it back', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-gestomed-'));
  // Runs after the finally block below, so the application has stopped by the time its source
  // folder goes.
  onTestFinished(() => rmSync(folder, { recursive: true }));
  await writeGestomedSample(folder, people);
  const application = await startApplication(undefined, ['--demo']);
  try {
    const page = await application.openPage('/misc/gestomed-tools', 'Dr Kestra Dolvan');
    await page.locator('main input').wait();
    await page.focus('main input');
    await page.keyboard.type(folder);
    await page.keyboard.press('Enter');
    await page.locator('main ::-p-text(clients.DBF)').click();
    await page.locator('main ::-p-text(Ackermann)').wait();

    const other = await application.openPage('/settings/data-gestomed-import', 'Dr Kestra Dolvan');
    // The page puts a value into this field by itself. Filling it before that could let the late
    // value overwrite the folder.
    await other.waitForFunction(() => document.querySelector<HTMLInputElement>('main input')?.value);
    await other.locator('main input').fill(folder);
    await other.keyboard.press('Enter');
    await click(other, 'Vérifier l’import');
    await other.locator('main button ::-p-text(Modifier les choix)').wait();
    // A colleague makes choices of his own: this review is about another doctor's patients.
    const colleague = await application.openPage('/misc/import', 'Dr Joris Vantell');
    await colleague.locator('main button ::-p-text(Vérifier l’import)').wait();
    await colleague.close();
    await other.locator('main button[aria-label^="Matricule à compléter"]').click();
    await other.locator('[role=dialog] button ::-p-text(Ackermann)').click();
    // The eleven digits are Ackermann's birth date, 19500310, followed by 123; withCheckDigits
    // completes them.
    const number = withCheckDigits('19500310123');
    await other.locator('[role=dialog] input[placeholder="1234567890123"]').fill(number);
    await other.keyboard.press('Enter');
    await other.locator('::-p-text(Matricule noté)').wait();
    await other.keyboard.press('Escape');
    await other.keyboard.press('Escape');
    await click(other, 'Importer');
    // The dialog's button bears the same label as the one in main, which is why the helper click,
    // limited to main, can't be used here.
    await other.locator('[role=dialog] button ::-p-text(Importer)').click();
    await other.locator('main ::-p-text(Annuler l’import)').wait();
    expect(patientsOf(application)).toMatchObject([
      { surname: 'Ackermann', matricule: number },
      { surname: 'Becker' },
      { surname: 'Conter' },
    ]);
    await click(other, 'Annuler l’import');
    await other.locator('[role=dialog] button ::-p-text(Annuler l’import)').click();
    await other.locator('main ::-p-text(Annulé)').wait();
    expect(patientsOf(application)).toEqual([]);
  } finally {
    await application.stop();
  }
});
