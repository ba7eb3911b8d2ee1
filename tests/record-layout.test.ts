import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterEach, expect, test } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { readJsonSetting } from '#backend/db/settings.ts';
import { normalizePatientLayout } from '#shared/records/layout/layout.ts';
import { layoutTemplates } from '#shared/records/layout/templates.ts';
import { type Application, addDoctor, startApplication } from './application.ts';
import { addPractice } from './practice.ts';

let application: Application;
afterEach(() => application.stop());

function inDatabase<Result>(work: (db: Database) => Result): Result {
  const db = new Database(join(application.data, 'multi-corvan-tide', '90000001', 'db.db'));
  try {
    return work(db);
  } finally {
    db.close();
  }
}
const storedLayout = () =>
  inDatabase((db) => normalizePatientLayout(readJsonSetting(db, 'patientLayoutConfig')));
const stored = <Value>(read: () => Value) => expect.poll(read);
const blocksOf = (column: number) =>
  storedLayout()?.columns[column]?.items.map((item) => item.type ?? item.component);
const press = (page: Page, within: string, label: string) =>
  page.locator(`${within} button[aria-label="${label}"]`).click();

test('the builder changes a layout and takes the change back', async () => {
  application = await startApplication(addDoctor);
  const before = storedLayout();
  const page = await application.openPage('/settings/patient-layout/layout');

  await press(page, '[aria-label="Diagnostic"]', 'Supprimer le bloc');
  await press(page, '[aria-label="Allergies"]', 'Monter');
  await stored(() => blocksOf(2)).toEqual([1, 3, 2, 4]);
  // The notes block is kept, whether or not a feature draws it.
  expect(blocksOf(1)).toEqual(['consultationNotes', 1, 2, 5]);

  // An empty column isn't saved until it has a block.
  await page.locator('button ::-p-text(Ajouter une colonne)').click();
  await page.waitForSelector('::-p-text(La colonne 4 n’a aucun bloc.)');
  await page.locator('[role=dialog] label ::-p-text(Mesures)').click();
  await page.locator('[role=dialog] button[type=submit]').click();
  await stored(() => blocksOf(3)).toEqual(['health_parameters']);
  const changed = storedLayout();

  await page.locator('main button ::-p-text(Modèles)').click();
  await page.locator('[role=dialog] button ::-p-text(Pediatric)').click();
  await stored(storedLayout).toEqual(layoutTemplates[2]?.layout);

  // Restoring puts the present layout on top of the history, so the first one moves down to the third place.
  for (const [place, layout] of [
    [1, changed],
    [3, before],
  ] as const) {
    await page.waitForSelector('[role=dialog]', { hidden: true });
    await page.locator('button ::-p-text(Versions précédentes)').click();
    await page.locator(`[role=dialog] .mantine-SimpleGrid-root > button:nth-of-type(${place})`).click();
    await stored(storedLayout).toEqual(layout);
  }
});

test('the first record offers the templates, and its borders can be dragged', async () => {
  application = await startApplication(addPractice);
  inDatabase((db) => db.run`DELETE FROM settings WHERE key = 'layout-template-selected'`);
  const page = await application.openPage('/patients/patient-search');
  await page.locator('main input').fill('Muller');
  await page.locator('[role=option] ::-p-text(Élise)').click();
  await page.locator('[role=dialog] button ::-p-text(Dentists)').click();
  // The choice of the history's actions follows, and leads back to the record.
  await page.waitForFunction(() => location.pathname.endsWith('/prescription-actions'));
  await page.locator('main ::-p-text(OK)').click();
  await page.waitForSelector('[data-layout-column="3"]');

  async function drag(handle: string, x: number, y: number) {
    await page.locator(handle).hover();
    const box = (await (await page.$(handle))!.boundingBox())!;
    await page.mouse.down();
    await page.mouse.move(box.x + box.width / 2 + x, box.y + box.height / 2 + y, { steps: 4 });
    await page.mouse.up();
  }
  await drag('[data-layout-column="1"] [data-axis=x]', 40, 0);
  await stored(() => storedLayout()?.columns[1]?.width).toBeGreaterThan(29);
  await drag('[data-layout-column="2"] [data-axis=y]', 0, 40);
  await stored(() => storedLayout()?.columns[2]?.items[0]?.height).toBeGreaterThan(28);
  const [, visit, fixed] = storedLayout()!.columns;
  expect(visit!.width + fixed!.width).toBeCloseTo(56);
  expect(fixed!.items.reduce((sum, { height }) => sum + height, 0)).toBeCloseTo(100);
});
