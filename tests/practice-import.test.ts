/*
 * Writes a sample of another program's data with two doctors and one patient for each, then
 * imports it through the first-start pages of an empty application. The import is checked by a
 * doctor's name on the page and then undone, after which the choice of what to import must be
 * offered again.
 */
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { test } from 'vitest';
import { writeMedicusSample } from '#backend/imports/sample/medicus.ts';
import { startApplication } from './application.ts';

/**
 * The same label stands on the page and in the dialog that confirms it, so the place tells the two
 * buttons apart.
 */
const click = (page: Page, label: string, where = 'main') =>
  page.locator(`${where} button ::-p-text(${label})`).click();

test('on a new computer, a whole practice moves in with its doctors, and out again', async () => {
  const application = await startApplication();
  try {
    const folder = join(application.data, 'medicus');
    // The index gives codes 90000130 and 90000131 and birth years 1950 and 1951, and assigns each
    // patient to a doctor.
    await writeMedicusSample(folder, {
      doctors: ['Thill', 'Faber'].map((lastName, index) => ({
        ...{ firstName: 'Anne', lastName, providerCode: `9000013${index}` },
      })),
      people: ['Ackermann', 'Becker'].map((surname, index) => ({
        card: { surname, name: 'Zoé', matricule: '', birthDate: `195${index}-03-10` },
        doctor: index,
      })),
    });
    const page = await application.open();
    await page.locator('::-p-text(Français)').click();
    await page.locator('::-p-text(Sur cet ordinateur)').click();
    await page.locator('::-p-text(Importer depuis un autre programme)').click();
    await page.locator('main input').fill(folder);
    await page.keyboard.press('Enter');
    await click(page, 'Vérifier l’import');
    await click(page, 'Importer');
    await click(page, 'Importer', '[role=dialog]');
    await page.locator('main ::-p-text(Dr Anne FABER)').wait();

    await click(page, 'Annuler l’import');
    await click(page, 'Annuler l’import', '[role=dialog]');
    // The doctors are gone, and everything can be chosen anew.
    await page.locator('main button ::-p-text(Vérifier l’import)').wait();
  } finally {
    // Runs after a failed step too, so no application is left running.
    await application.stop();
  }
});
