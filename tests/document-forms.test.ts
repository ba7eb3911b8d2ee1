import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeAllDatabases, openDoctorDatabase } from '#backend/db/doctor-databases.ts';
import type { Field } from '#shared/documents/forms/form-def.ts';
import { loadForm } from '#shared/documents/forms/load-form.ts';
import { typesOf } from '#shared/documents/kinds/kinds.ts';
import { numberPrefixOf } from '#shared/documents/records/render.ts';
import { defaultHistoryActions, historyActionKeys } from '#shared/records/layout/history-actions.ts';
import { documentScreens } from '../screens/documents/kinds.ts';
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
    const everyAction = JSON.stringify({
      ...defaultHistoryActions,
      showInMenu: [...historyActionKeys, `protocoleCns-${typesOf('demandesProtocolesCns')!.keys[0]}`],
    });
    const db = openDoctorDatabase(doctor, join(data, 'multi-corvan-tide', doctor));
    db.run`INSERT OR REPLACE INTO settings (key, value) VALUES ('patientHistoryActionsConfig', ${everyAction})`;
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
const TEXT = 'Zoé<b';

/** What the fields take that accept no free text. */
const formats: [field: RegExp, typed: string][] = [
  [/accidentNumber/, 'U202512345'],
  [/Matricule$/, '1893120105732'],
  [/Hour$|heure/i, '09:15'],
  [/dureePrescription/, '7'],
];

function typedInto({ name, type, item, clean }: Field): string {
  const acts = item?.acts;
  if (acts) return ['VSF1', 'Y11', 'Q11', 'ZD11', 'SP1'].find((code) => acts.code.test(code))!;
  if (type === 'day' || type === 'issued') return DAY;
  if (type === 'icd10' || type === 'diagnosis') return 'J45.9';
  return formats.find(([pattern]) => pattern.test(name))?.[1] ?? (clean ? '12' : TEXT);
}

const everyField = (fields: readonly Field[], path = ''): [string, Field][] =>
  fields.flatMap((field) => [
    [path + field.name, field],
    ...everyField(field.item?.fields ?? [], `${field.name}.0.`),
  ]);

/** Runs in the page: ticks every box and fills every field, including those that a tick or an act reveals. */
async function fillEveryField(typed: Record<string, string>): Promise<void> {
  const rendered = () => new Promise((resolve) => setTimeout(resolve));
  for (;;) {
    const field = document.querySelector<HTMLInputElement>('[data-field]:enabled:not([data-filled])');
    if (!field) return;
    field.dataset.filled = '';
    field.focus();
    if (field instanceof HTMLSelectElement) {
      field.selectedIndex = field.length - 1;
      field.dispatchEvent(new Event('change', { bubbles: true }));
    } else if (field.type === 'checkbox' || field.type === 'radio') {
      // The empty option takes an answer back.
      if (!field.checked && field.value) field.click();
    } else if (field.type === 'button') {
      field.click();
    } else if (field.closest('[data-type=choices]')) {
      field.click();
      const option = () =>
        document.querySelector<HTMLElement>(`[id="${field.getAttribute('aria-controls')}"] [role=option]`);
      while (!option()) await rendered();
      option()!.click();
    } else {
      field.select();
      document.execCommand('insertText', false, typed[field.dataset.field!.replace(/\.\d+\./, '.0.')]);
    }
    await rendered();
    field.blur();
    await rendered();
  }
}

/** What each field shows, with the codes and options that stand beside it. */
const shownValues = () =>
  page.$$eval('[data-field]', (fields) =>
    (fields as HTMLInputElement[]).map((field) => {
      const { dataset, value, checked } = field;
      const chosen = field.closest('[data-type]')!.querySelectorAll('[data-code] b, .mantine-Pill-label');
      return { name: dataset.field!, value, checked, chosen: [...chosen].map((each) => each.textContent) };
    }),
  );
const formIsClosed = () => page.waitForSelector('[data-field]', { hidden: true });
const button = (name: string) => page.locator(`[role=dialog] button ::-p-text(${name})`);
const preview = () => page.locator('button[type=submit] ::-p-text(Aperçu)').click();
/** French texts are shown with a no-break space before a colon. */
const holding = (name: string) => `[contains(translate(., "\u00a0\u202f", "  "), "${name}")]`;
const menuItem = (name: string) => page.locator(`xpath///*[@role="menuitem"]${holding(name)}`);

async function reopen(name: string, action: string): Promise<void> {
  await page.locator(`xpath///ol[@aria-label="Historique"]/li${holding(name)}//button`).click();
  await menuItem(action).click();
  await page.waitForSelector('[data-field]:focus');
}

test('the history loads no form', async () => {
  const scripts = await page.evaluate(() => performance.getEntriesByType('resource').map(({ name }) => name));
  const code = await page.evaluate(
    (names) => Promise.all(names.map(async (name) => (await fetch(name)).text())),
    scripts.filter((name) => name.endsWith('.js')),
  );
  // Only a field list describes its fields in English.
  expect(code.join().includes('Date of the accident')).toBe(false);
  expect(code.join()).toContain('certificateCureMondorfModal.cureRhumatismes');
});

test.each(documentScreens)(
  '$kind is filled, printed, edited and copied',
  async ({ kind, label, titleOf, actionPrefix }) => {
    // Of a kind with several types, the first.
    const name = titleOf?.(typesOf(kind)!.keys[0]!) ?? label.french;
    const fields = everyField((await loadForm(kind)).fields);
    await page.locator('[aria-keyshortcuts=F3]').click();
    if (titleOf && !actionPrefix) await menuItem(label.french).click();
    await menuItem(name).click();
    await page.waitForSelector('[data-field]:focus');
    await page.evaluate(
      fillEveryField,
      Object.fromEntries(fields.map(([name, field]) => [name, typedInto(field)])),
    );
    const filled = await shownValues();
    const prefix = numberPrefixOf(kind);
    async function print(id: number) {
      await preview();
      await button('Imprimer').click();
      await formIsClosed();
      const paper = (await printer.sheets()).join(' ').toLowerCase();
      if (prefix) expect(paper).toContain(`0${prefix}${id} `.toLowerCase());
      return paper;
    }
    const paper = await print(1);
    if (filled.some(({ value }) => value === TEXT)) expect(paper).toContain(TEXT.toLowerCase());
    // The request for stimulants prints no date.
    if (kind !== 'demandesRitalinInitiale' && fields.some(([, { type }]) => type === 'issued'))
      expect(paper.replace(/\W/g, '')).toContain(DAY.replace(/\W/g, ''));

    await reopen(name, 'Modifier');
    expect(await shownValues()).toEqual(filled);
    const edited = filled.find(({ value }) => value === TEXT);
    if (edited) {
      edited.value = 'Revu';
      await page.locator(`[data-field="${edited.name}"]`).fill(edited.value);
    }
    await preview();
    await button('Enregistrer sans imprimer').click();
    await formIsClosed();

    await reopen(name, 'Copier');
    const fresh = fields.filter(([, { isFresh }]) => isFresh).map(([name]) => name);
    const kept = (values: typeof filled) => values.filter(({ name }) => !fresh.includes(name));
    expect(kept(await shownValues())).toEqual(kept(filled));
    // An edit added no row, so the copy is the second.
    if (prefix) {
      await page.locator('[data-issued]').fill(DAY);
      await print(2);
    } else {
      await page.keyboard.press('Escape');
      await formIsClosed();
    }
  },
);
