/*
 * Changes the layout of the patient's record in the browser and compares it with what the
 * application stores, then checks that a small window keeps the important fields visible. Each
 * test starts an application of its own, and the helpers read or write the database of the one
 * that runs at the moment. Changes made in the page are awaited by polling the stored layout.
 * Changes made directly in the database show after the page has been loaded again.
 */
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterEach, expect, test } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { readJsonSetting } from '#backend/db/settings.ts';
import { type LayoutItem, normalizePatientLayout } from '#shared/records/layout/layout.ts';
import { classicTemplate, layoutTemplates } from '#shared/records/layout/templates.ts';
import { type Application, addDoctor, startApplication } from './application.ts';
import { addPractice } from './practice.ts';

let application: Application;
afterEach(() => application.stop());

/**
 * Opens a connection of its own beside the application's and closes it even if work throws. work
 * has to be synchronous, because the connection is gone once it returns.
 */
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
/**
 * Blocks with a type appear as its number and the others as the name of their component, so a
 * column can read ['consultationNotes', 1, 2, 5].
 */
const blocksOf = (column: number) =>
  storedLayout()?.columns[column]?.items.map((item) => item.type ?? item.component);
/**
 * The same label occurs on many blocks, so within picks the block first.
 */
const press = (page: Page, within: string, label: string) =>
  page.locator(`${within} button[aria-label="${label}"]`).click();

test('the builder changes a layout and takes the change back', async () => {
  application = await startApplication(addDoctor);
  const before = storedLayout();
  const page = await application.openPage('/settings/patient-layout/layout');

  await press(page, '[aria-label="Diagnostic"]', 'Supprimer le bloc');
  await press(page, '[aria-label="Allergies"]', 'Monter');
  // Moving the allergies up by one place turns 1, 2, 3, 4 into 1, 3, 2, 4.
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
    // The dialog of the step before has to be gone, or the selector below could find its buttons.
    await page.waitForSelector('[role=dialog]', { hidden: true });
    await page.locator('button ::-p-text(Versions précédentes)').click();
    await page.locator(`[role=dialog] .mantine-SimpleGrid-root > button:nth-of-type(${place})`).click();
    await stored(storedLayout).toEqual(layout);
  }
});

test('the first record offers the templates, and its borders can be dragged', async () => {
  application = await startApplication(addPractice);
  // Without this setting, the application asks for a template when a record is opened.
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
    // Measured after hovering, which may have scrolled the handle into view. The pointer then
    // rests on its centre, from where the distance is counted.
    const box = (await (await page.$(handle))!.boundingBox())!;
    await page.mouse.down();
    await page.mouse.move(box.x + box.width / 2 + x, box.y + box.height / 2 + y, { steps: 4 });
    await page.mouse.up();
  }
  await drag('[data-layout-column="1"] [data-axis=x]', 40, 0);
  await stored(() => storedLayout()?.columns[1]?.width).toBeGreaterThan(29);
  await drag('[data-layout-column="2"] [data-axis=y]', 0, 40);
  await stored(() => storedLayout()?.columns[2]?.items[0]?.height).toBeGreaterThan(28);
  // The allergies lie above the handles.
  await drag('[data-layout-column="2"] [data-axis=y]:nth-child(2)', 0, 40);
  // Pulling the second handle down takes height from the third block.
  await stored(() => storedLayout()?.columns[2]?.items[2]?.height).toBeLessThan(24);
  const [, visit, fixed] = storedLayout()!.columns;
  // A border gives one neighbour what it takes from the other, so the two widths keep their sum,
  // and the heights in the column still make 100.
  expect(visit!.width + fixed!.width).toBeCloseTo(56);
  expect(fixed!.items.reduce((sum, { height }) => sum + height, 0)).toBeCloseTo(100);
});

test('on a small screen, the allergies and what is being typed stay in sight', async () => {
  application = await startApplication(addPractice);
  // This is an UPDATE, so the practice must already have a stored layout; without the row nothing
  // would change.
  const takeLayout = (columns = classicTemplate.layout.columns) =>
    inDatabase(
      (db) =>
        db.run`UPDATE settings SET value = ${JSON.stringify({ columns })} WHERE key = 'patientLayoutConfig'`,
    );
  takeLayout();
  // Five problems and fourteen medicines make the column far longer than the window, so something
  // has to scroll while the allergies stay.
  inDatabase((db) =>
    db.script(`
      INSERT INTO fixed_data (patient_id, fixed_data_type_id, text) VALUES
        (2, 1, 'Hypertension\nDiabète\nGoutte\nAsthme\nArthrose'), (2, 3, 'Pénicilline : choc');
      INSERT INTO chronic_treatment_lists (id, patient_id) VALUES (1, 2);
      WITH RECURSIVE lines(line) AS (SELECT 1 UNION SELECT line + 1 FROM lines WHERE line < 14)
        INSERT INTO chronic_treatment_lines (list_id, position, text)
        SELECT 1, line, 'Médicament ' || line FROM lines;
      INSERT INTO consultation_data (patient_id, data) VALUES (2, '{"1":"Otite"}')`),
  );
  const page = await application.openPage('/patients/patient-search');
  // Reloading after something was typed can raise the browser's question about leaving the page,
  // which would block the test if nobody answered.
  page.on('dialog', (leave) => leave.accept());
  await page.setViewport({ width: 1280, height: 650 });
  await page.keyboard.type('thill\n');
  const allergies = 'textarea::-p-aria(Allergies)';
  await page.waitForSelector(allergies);
  // Tests what is on top at two points, halfway across and 2 pixels inside the upper and lower
  // edges. A field from 100 to 140 is probed at 102 and 138. Outside the window no element is
  // found, so a field that is cut off or covered counts as not seen.
  const isSeen = (selector: string) =>
    page.$eval(selector, (element) => {
      const { x, top, bottom, width } = element.getBoundingClientRect();
      return [top + 2, bottom - 2].every((y) => {
        // The handle of a border may lie over its last line.
        const found = document.elementsFromPoint(x + width / 2, y).find((one) => !one.matches('[data-axis]'));
        return !!found && element.contains(found);
      });
    });
  await expect.poll(() => isSeen(allergies)).toBe(true);

  // Tab reaches nothing that lies behind them.
  const medicine = (line: number) => `input[aria-label="Médicament ${line}"]`;
  // Walks from one medicine to the next with Tab, or backwards with Shift held down throughout. At
  // each stop, both the focused field and the allergies must be visible.
  async function tabThroughMedicines(from: number, step: 1 | -1) {
    await page.focus(medicine(from));
    if (step < 0) await page.keyboard.down('Shift');
    for (let line = from; line >= 1 && line <= 14; line += step) {
      const seen = [await isSeen(`${medicine(line)}:focus`), await isSeen(allergies)];
      // The line is part of the comparison so that a failure tells at which medicine it happened.
      expect([line, ...seen]).toEqual([line, true, true]);
      await page.keyboard.press('Tab');
    }
    await page.keyboard.up('Shift');
  }
  await tabThroughMedicines(1, 1);

  // They stay where they are while somebody types in their column: a click would meet something else.
  await page.focus('textarea::-p-aria(Problèmes en cours)');
  // The pause between the keys gives the page time to lay itself out while the field grows.
  await page.keyboard.type('\nAnémie', { delay: 100 });
  expect(await isSeen(allergies)).toBe(true);

  // Above the medicines, they stay at the top of the column.
  async function arrangeFixedData(change: (items: LayoutItem[]) => LayoutItem[]) {
    // Only the third column is changed, and always from the template, so one arrangement doesn't
    // build on another.
    takeLayout(
      classicTemplate.layout.columns.map((column, at) =>
        at === 2 ? { ...column, items: change(column.items) } : column,
      ),
    );
    await page.reload({ waitUntil: 'networkidle0' });
    await page.waitForSelector(allergies);
  }
  // The parameters follow the template's order. Inside this function, allergies is the block and
  // not the selector above.
  await arrangeFixedData(([problems, treatments, allergies, history]) => [
    allergies!,
    problems!,
    treatments!,
    history!,
  ]);
  // Backwards this time: going up, a medicine would slip under the allergies at the top if the
  // column didn't scroll far enough.
  await tabThroughMedicines(14, -1);

  // This layout gives fixed heights to the fields around the prescription.
  await page.setViewport({ width: 1366, height: 690 });
  takeLayout(layoutTemplates[2]!.layout.columns);
  await page.reload({ waitUntil: 'networkidle0' });
  await page.waitForSelector('[data-layout-column="2"] ol[aria-label=Historique] li');
  await page.keyboard.press('F8');
  await page.keyboard.type('Sirop A\n5 ml\nSirop B\n7 ml\nSirop C\n9 ml');
  const composer = '[data-demo=historyComposer] [data-current]';
  // The six typed lines are read in pairs, a medicine and its dose, which gives three dose fields.
  await page.waitForFunction(
    (within) => document.querySelectorAll(`${within} [aria-label=Posologie]`).length === 3,
    {},
    composer,
  );
  // All of these must be visible at the same time, without scrolling in between.
  for (const selector of [
    `${composer} [aria-label="Ajouter un médicament"]`,
    `${composer} [aria-label=Posologie]:focus`,
    allergies,
    '[data-layout-column="2"] ol[aria-label=Historique] li time',
    'label::-p-text(Traitements chroniques)',
  ])
    expect([selector, await isSeen(selector)]).toEqual([selector, true]);

  // Heights that were set on a large screen leave every allergy in sight.
  inDatabase(
    (db) => db.run`UPDATE fixed_data SET text = ${'Pénicilline\nLatex\nIode\nArachide\nAspirine'}
      WHERE patient_id = 2 AND fixed_data_type_id = 3`,
  );
  // At 260 pixels each, the four blocks take 1040, more than the 690 of the window.
  await arrangeFixedData((items) => items.map((item) => ({ ...item, height: 260, unit: 'px' })));
  expect(await isSeen(allergies)).toBe(true);
});
