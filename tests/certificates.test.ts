/*
 * Works through a certificate mainly by keyboard, from the menu to the printed sheets and the
 * stored row, then reprints, edits and copies it from the history. A later test tries the form
 * layout on a small screen, and the last one the form as a dialog. All tests share one page and
 * one patient and build on the rows and the closed forms that earlier ones leave. Results are read
 * from the screen, the test printer and the database file.
 */
import { join } from 'node:path';
import type { KeyInput, Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { localDay, printedDay } from '#shared/dates.ts';
import { type Application, startApplication } from './application.ts';
import { addPractice } from './practice.ts';
import { testPrinter } from './printer.ts';

const printer = testPrinter();
let application: Application;
let page: Page;

beforeAll(async () => {
  application = await startApplication(addPractice);
  page = await application.openPage('/patients/patient-search');
  // A browser dialog, such as the question before leaving a page, blocks the page until it is
  // answered. The reloads below would hang on it.
  page.on('dialog', (leave) => leave.accept());
  await page.keyboard.type('thill\n');
  await page.waitForSelector('textarea:focus');
  await page.waitForSelector('[aria-keyshortcuts=F3]');
});
afterAll(async () => {
  await application.stop();
  printer.remove();
});

const press = async (...keys: KeyInput[]) => {
  for (const key of keys) await page.keyboard.press(key);
};
/** Types a text in which a tab is the Tab key. */
async function type(text: string): Promise<void> {
  // The capturing group keeps the tabs in the split: a tab followed by 8/3/25 gives an empty part,
  // the tab and the date. Typing the empty part does nothing.
  for (const part of text.split(/(\t)/)) await (part === '\t' ? press('Tab') : page.keyboard.type(part));
}
const focusIn = (field: string) => page.waitForSelector(`[data-field=${field}]:focus`);
const pressPrint = async () => {
  // Enter acts on whatever has the focus, so it must wait until that is the print button.
  await page.waitForFunction(() => document.querySelector('button:focus')?.textContent === 'Imprimer');
  await press('Enter');
};
const formIsClosed = () => page.waitForSelector('[data-field=dateDebutIncap]', { hidden: true });
async function fromRowMenu(entry: string): Promise<void> {
  await page.locator('ol[aria-label=Historique] li button').click();
  await page.locator(`[role=menuitem] ::-p-text(${entry})`).click();
}

function stored() {
  const db = new Database(join(application.data, 'multi-corvan-tide', '90000001', 'db.db'), {
    readonly: true,
  });
  try {
    return db.all`SELECT patient_id AS patient, end_date_of_work_incapacity AS until, icd10_code AS code
      FROM certificates_travail WHERE deleted_at IS NULL ORDER BY id`;
  } finally {
    db.close();
  }
}

test('a work incapacity is printed by keyboard, and stored once although the printer refused it first', async () => {
  await press('F3');
  await page.waitForSelector('[role=menuitem]:focus');
  // The space belongs to the searched name here and must not choose the focused entry. After Home,
  // below, Space does choose.
  await type('attestation de');
  expect(await page.$eval('[role=menuitem]:focus', (entry) => entry.textContent)).toBe(
    'Attestation de Présence',
  );
  await press('Home', 'Space');
  await focusIn('dateDebutIncap');
  // The end lies one day before the start, so Enter must be refused and the cursor put in the end
  // date.
  await type('4/3/25\t3/3/25\n');
  await page.waitForSelector('::-p-text(Avant le début)');
  await focusIn('dateFinIncap');
  // The urinary one may be meant.
  await type('7/3/25\tinfection\t');
  await page.waitForSelector('::-p-text(Choisissez dans la liste)');
  // The unfinished form, including the code that was not accepted, must survive a reload.
  await page.reload();
  await page.waitForSelector('[data-field=codeIcd10][value="infection"]');
  await page.click('[data-field=codeIcd10]');
  await page.waitForSelector('[role=listbox] ::-p-text(Tout autre code peut être saisi)');
  await page.locator('[role=option]').click();
  const chosen = await page.$eval('[data-field=codeIcd10]', (field) => (field as HTMLInputElement).value);
  // The chosen suggestion fills in a code with a digit in it, then a space and further text.
  expect(chosen).toMatch(/^\S*\d\S* /);
  await type('j069\n');
  await page.waitForFunction(() => (document.activeElement as HTMLInputElement).value.startsWith('J06.9'));

  await page.reload();
  // Back at the record, the cursor is in the visit.
  await page.waitForSelector('textarea:focus');
  await page.click('[data-field=dateDebutIncap]');
  // Set before the first attempt, so that storing succeeds and printing fails.
  printer.fails('out of paper');
  await press('Enter');
  await pressPrint();
  await page.waitForSelector('::-p-text(out of paper)');
  await page.waitForSelector('[role=dialog] ::-p-text(Le document est enregistré)');
  printer.works();
  // The second attempt starts from the same dialog, after the document is already stored.
  await pressPrint();
  await formIsClosed();

  // One row after two attempts shows that the retry printed without storing again.
  expect(stored()).toEqual([{ patient: 2, until: '2025-03-07', code: 'J06.9' }]);
  const sheets = await printer.sheets();
  // Every sheet names the patient, but the diagnosis code may stand on the first only.
  expect(sheets.map((sheet) => [/thill/i.test(sheet), sheet.includes('J06.9')])).toEqual([
    [true, true],
    [true, false],
    [true, false],
  ]);
});

test('it shows in the history, where it is reprinted, edited and copied', async () => {
  const row = await page.waitForSelector('ol[aria-label=Historique] li ::-p-text(07/03/2025)');
  expect(await row!.evaluate((text) => text.closest('li')!.textContent)).toContain(printedDay(localDay()));

  await fromRowMenu('Imprimer');
  // Clears the first of the three sheets, so two are left to print.
  await page.locator('::-p-aria(Volet 1)').click();
  await page.locator('[role=dialog] button ::-p-text(Imprimer)').click();
  await page.waitForSelector('[role=dialog]', { hidden: true });
  expect(await printer.sheets()).toHaveLength(2);

  for (const [entry, changes] of [
    ['Modifier', '8/3/25'],
    ['Copier', '14/3/25\tm545'],
  ] as const) {
    await fromRowMenu(entry);
    await focusIn('dateDebutIncap');
    // The leading tab skips the start date. The edit changes only the end, while the copy also
    // gets another code.
    await type(`\t${changes}`);
    await page.locator('button ::-p-text(Aperçu)').click();
    await page.locator('button ::-p-text(Enregistrer sans imprimer)').click();
    await formIsClosed();
  }
  // The edit has changed the existing row from 7 to 8 March, and the copy has added a second one.
  // Sorting by id puts the copy last.
  expect(stored()).toEqual([
    { patient: 2, until: '2025-03-08', code: 'J06.9' },
    { patient: 2, until: '2025-03-14', code: 'M54.5' },
  ]);
});

test('on a small screen, a growing text stands above the buttons of its form', async () => {
  await page.setViewport({ width: 1366, height: 690 });
  await press('F3');
  await page.locator('[role=menuitem] ::-p-text(Kinésithérapie)').click();
  await focusIn('typeOrdonnance');
  // Tabs on until a text area has the focus, so the test doesn't depend on how many fields come
  // before it.
  while (!(await page.$('form textarea:focus'))) await press('Tab');
  await type('Un\nDeux\nTrois\nQuatre\nCinq\nSix');
  const remarks = await page.$('form textarea:focus');
  const isInSight = (text: Element) =>
    text.getBoundingClientRect().bottom <=
    text.closest('form')!.querySelector('[data-form-buttons]')!.getBoundingClientRect().top;
  // Polled, because the layout may settle only after the last key.
  await expect.poll(() => remarks!.evaluate(isInSight)).toBe(true);
  await page.locator('button ::-p-text(Annuler)').click();
  // Cancelling a form with typed text asks first. Confirming leaves it closed for the next test.
  await page.locator('[role=dialog] button ::-p-text(Abandonner)').click();
  await page.waitForSelector('[data-field=typeOrdonnance]', { hidden: true });
});

test('as a dialog it starts in the first field, and Escape leaves only the print step', async () => {
  await fromRowMenu('Copier');
  await page.locator('[data-form-display=panel]').click();
  await page.waitForSelector('[role=dialog] iframe');
  await focusIn('dateDebutIncap');
  // Enter in the first field is enough to reach the print step, as the copy is already filled in.
  await press('Enter');
  await page.waitForSelector('[role=dialog] button ::-p-text(Imprimer)');
  await press('Escape');
  await page.waitForSelector('[role=dialog] button ::-p-text(Imprimer)', { hidden: true });
  // The form is still open behind the print step and gets its cursor back in the first field.
  await focusIn('dateDebutIncap');
});
