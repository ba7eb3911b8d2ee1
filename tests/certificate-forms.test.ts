/*
 * Runs each certificate form through its whole life in one browser page: open from the menu, fill,
 * print, find in the history, reopen and compare. The cases share the page and the patient chosen
 * at the start, so each must close its form before the next begins. What is typed depends on the
 * field's placeholder and name, and the same constants are then looked for on the paper.
 */
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeAllDatabases, openDoctorDatabase } from '#backend/db/doctor-databases.ts';
import type { DocumentKind } from '#shared/documents/kinds/kinds.ts';
import { defaultHistoryActions, historyActionKeys } from '#shared/records/layout/history-actions.ts';
import { type Application, addDoctor, startApplication } from './application.ts';
import { addPractice } from './practice.ts';
import { testPrinter } from './printer.ts';

const printer = testPrinter();
let application: Application;
let page: Page;

beforeAll(async () => {
  application = await startApplication((data) => {
    addPractice(data);
    const doctor = addDoctor(data);
    // The spread keeps the other defaults and replaces only showInMenu, so that every form in the
    // cases can be reached from the menu.
    const everyAction = JSON.stringify({ ...defaultHistoryActions, showInMenu: historyActionKeys });
    const db = openDoctorDatabase(doctor, join(data, 'multi-corvan-tide', doctor));
    db.run`INSERT OR REPLACE INTO settings (key, value) VALUES ('patientHistoryActionsConfig', ${everyAction})`;
    // Closes the handle opened above once the setting is written, before the test goes on to use
    // the application.
    closeAllDatabases();
  });
  page = await application.openPage('/patients/patient-search');
  await page.keyboard.type('thill\n');
  await page.waitForSelector('textarea:focus');
  printer.works();
});
afterAll(async () => {
  await application.stop();
  printer.remove();
});

const DAY = '04/03/2025';
/**
 * The accent and the angle bracket must reach the paper as typed, so a text that is read as markup
 * on the way fails the case.
 */
const TEXT = 'Zoé<b';

/** A word of each form's name, its number of sheets, and something typed that must be on them. */
const cases: Partial<Record<DocumentKind, [name: string, sheets: number, printed: string]>> = {
  certTravail: ['travail', 3, 'U202512345'],
  certFamiliales: ['famili', 3, TEXT],
  certMaternite: ['maternité', 3, 'accouchement : 04 03 2025'],
  certScolaire: ['scolaire', 1, TEXT],
  certPresence: ['Présence', 1, TEXT],
  certDriving: ['conduire', 2, TEXT],
  certForeigner: ['étranger', 2, TEXT],
  certArmee: ['armée', 1, DAY],
  certCureMondorf: ['Mondorf', 1, TEXT],
  certSchengen: ['Schengen', 1, TEXT],
};

/** What the fields take that accept no free text. */
const formats: [field: RegExp, typed: string][] = [
  [/accidentNumber/, 'U202512345'],
  [/codeIcd10/, ''],
  [/Matricule$/, '1893120105732'],
  [/Hour$/, '09:15'],
  [/dureePrescription/, '7'],
];

/** Ticks every box and types into every field, including those that a tick reveals. */
async function fillEveryField(): Promise<void> {
  for (;;) {
    // Searched afresh on each round, because a tick can reveal or enable fields that an earlier
    // list would lack. The loop ends when no enabled field is unmarked.
    const field = await page.$('[data-field]:enabled:not([data-filled])');
    if (!field) return;
    const { name, type, isDay, isTicked } = await field.evaluate((element) => {
      const input = element as HTMLInputElement;
      // Marked before anything is typed, so that the next search passes over this element, also
      // when nothing gets typed into it.
      input.dataset.filled = '';
      input.focus();
      // With the old content selected, the typed text replaces a prefilled value and isn't
      // appended to it.
      input.select();
      const isDay = input.placeholder === 'JJ/MM/AAAA';
      return { name: input.dataset.field!, type: input.type, isDay, isTicked: input.checked };
    });
    if (type === 'checkbox' || type === 'radio') {
      // Space on a box that is already ticked would clear it.
      if (!isTicked) await page.keyboard.press('Space');
      continue;
    }
    // A day field takes DAY whatever its name. Otherwise the first matching pattern decides:
    // accidentNumber gives U202512345, and an unmatched name gives TEXT. The empty string for
    // codeIcd10 survives the ?? and skips the typing below.
    const typed = isDay ? DAY : (formats.find(([pattern]) => pattern.test(name))?.[1] ?? TEXT);
    if (typed) await page.keyboard.sendCharacter(typed);
    await field.evaluate((input) => (input as HTMLElement).blur());
  }
}

const shownValues = () =>
  page.$$eval('[data-field]', (fields) =>
    (fields as HTMLInputElement[]).map(({ dataset, value, checked }) => [dataset.field, value, checked]),
  );
/**
 * A hidden wait also succeeds when the element has left the page altogether.
 */
const formIsClosed = () => page.waitForSelector('[data-field]', { hidden: true });

test.each(Object.entries(cases))(
  '%s is filled, stored and printed, and opens again with the same values',
  async (_, [name, sheets, printed]) => {
    await page.locator('[aria-keyshortcuts=F3]').click();
    await page.locator(`[role=menuitem] ::-p-text(${name})`).click();
    await page.waitForSelector('[data-field]:focus');
    await fillEveryField();
    // Taken before the preview, to be compared with the reopened form at the end.
    const filled = await shownValues();

    await page.locator('button[type=submit] ::-p-text(Aperçu)').click();
    await page.locator('[role=dialog] button ::-p-text(Imprimer)').click();
    await formIsClosed();
    const paper = await printer.sheets();
    // The number is for this form alone, so the check relies on sheets() leaving out those of
    // earlier cases.
    expect(paper).toHaveLength(sheets);
    // The sheets are joined because the text may stand on any of them, and case is ignored.
    expect(paper.join(' ').toLowerCase()).toContain(printed.toLowerCase());

    // All are dated the same day, so the newest comes first.
    await page.waitForSelector(`ol[aria-label=Historique] li:first-of-type ::-p-text(${name})`);
    // The click takes the first row, which the wait above has made sure is the new one.
    await page.locator('ol[aria-label=Historique] li button').click();
    await page.locator('[role=menuitem] ::-p-text(Modifier)').click();
    await page.waitForSelector('[data-field]:focus');
    expect(await shownValues()).toEqual(filled);
    await page.keyboard.press('Escape');
    await formIsClosed();
  },
);
