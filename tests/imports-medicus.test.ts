/*
 * Runs two imports in a row on one application and one data folder, each in a page of its own. The
 * first takes in patients from a sample export; the second assigns X-ray files to those same
 * patients, so it depends on the first. Along the way the owner of an image is chosen, dropped,
 * chosen again and nearly lost by leaving the page, before the images are imported and that import
 * is undone.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { expect, test } from 'vitest';
import { dbswinImage } from '#backend/imaging/testing.ts';
import { writeMedicusSample } from '#backend/imports/sample/medicus.ts';
import { addDoctor, startApplication } from './application.ts';

/**
 * The text matches as a part of the label. Importer stands on the page and again in the dialog
 * that confirms it, which is why buttons in dialogs get selectors of their own.
 */
const click = (page: Page, label: string) => page.locator(`main button ::-p-text(${label})`).click();
const shows = (page: Page, text: string) => page.locator(`main ::-p-text(${text})`).wait();

test('by keyboard, a doctor moves in from SIMS Medicus, then brings the images of his dental program', async () => {
  const application = await startApplication((data) => addDoctor(data, '99000001'));
  try {
    const folder = join(application.data, 'medicus');
    await writeMedicusSample(folder, {
      doctors: [{ firstName: 'Anna', lastName: 'Weber', providerCode: '99000001' }],
      people: [
        {
          card: { surname: 'Zinnen', name: 'Zoé', matricule: '1985071412345', phone: '621 900 900' },
          doctor: 0,
        },
        { card: { surname: 'Zinnen', name: 'Théo', matricule: '2015031012345' }, doctor: 0 },
      ],
    });
    const page = await application.openPage('/settings/data-medicus-import');
    await page.locator('main input').wait();
    // The keys go to whatever has the focus, so the field must take it by itself; the wait above
    // proves only that it is there.
    await page.keyboard.type(folder);
    await page.keyboard.press('Enter');
    // Accents of a DOS program.
    await shows(page, 'Zoé');
    await click(page, 'Vérifier l’import');
    await shows(page, 'Chaque personne a été reconnue');
    await click(page, 'Importer');
    await page.locator('[role=dialog] button ::-p-text(Importer)').click();
    await shows(page, 'Annuler l’import');

    const images = join(application.data, 'pr1', 'XrayImg');
    mkdirSync(images, { recursive: true });
    // X1 fits Zoé's card in full, as the matricule 19850714… gives 14.07.1985. X2 has just an
    // initial, but 20150310… gives Théo's 10.03.2015, so he is left for the user to choose.
    const owners = { X1: ['Zinnen', 'Zoé', '14.07.1985'], X2: ['Zinnen', 'T.', '10.03.2015'] };
    // An owner gets one file for each ending that dbswinImage returns, all named after the key,
    // such as X1.
    for (const [name, [PatNName, PatVName, PatBDateString]] of Object.entries(owners))
      for (const [ending, bytes] of Object.entries(
        dbswinImage({ PatNName: PatNName!, PatVName: PatVName!, PatBDateString: PatBDateString! }),
      ))
        writeFileSync(join(images, name + ending), bytes);
    const xrays = await application.openPage('/settings/data-dbswin-import');
    await xrays.locator('main input').wait();
    await xrays.keyboard.type(join(application.data, 'pr1'));
    await xrays.keyboard.press('Enter');
    await shows(xrays, 'Zinnen T.');
    // He is proposed by his date of birth.
    const choose = async () => {
      // Nothing is typed: the focus alone must bring up the option. Enter before it is there would
      // have nothing to take.
      await xrays.focus('main table input');
      await xrays.locator('[role=option] ::-p-text(Zinnen Théo)').wait();
      await xrays.keyboard.press('Enter');
    };
    await choose();
    // Left out and taken back in, he is chosen anew.
    await click(xrays, 'Laisser de côté');
    await xrays.locator('main button[aria-pressed=true]').click();
    await xrays.locator('main button[aria-pressed=false]').wait();
    expect(await xrays.$eval('main table input', (input) => (input as HTMLInputElement).value)).toBe('');
    await choose();
    await click(xrays, 'Analyser de nouveau');
    // The choice must outlast a new analysis. The field is polled, since the click returns before
    // the answer has come.
    await xrays.waitForFunction(() =>
      document.querySelector<HTMLInputElement>('main table input')?.value.startsWith('Zinnen Théo'),
    );
    // Who leaves now would have to choose him again.
    await xrays.locator('nav a[href="/calendar"]').click();
    await xrays.locator('[role=dialog] ::-p-text(Abandonner ce que vous avez saisi)').wait();
    // Escape declines to leave. The import below needs this page with its choice intact, and the
    // dialog out of the way.
    await xrays.keyboard.press('Escape');
    await xrays.waitForFunction(() => !document.querySelector('[role=dialog]'));
    await click(xrays, 'Importer les images');
    await shows(xrays, 'Chez leur patient');
    await xrays.locator('main a ::-p-text(annuler cet import)').click();
    await click(xrays, 'Annuler l’import');
    await xrays.locator('[role=dialog] button ::-p-text(Annuler l’import)').click();
    await shows(xrays, 'Annulé');
    expect(await xrays.$eval('main', (main) => main.textContent)).toContain('DS-Win');
  } finally {
    await application.stop();
  }
});
