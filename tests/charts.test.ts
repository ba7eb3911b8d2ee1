/*
 * Drives one running application through a browser page to test growth curves, follow-up charts
 * and periodontal charting. The tests share the page, a test printer and a read-only connection to
 * the application's database, and they depend on their order: the first starts on the settings
 * page opened during setup, and the last continues with the record that the third left open. Input
 * goes in through dialogs and the keyboard, while results are read from the page, the printed
 * sheets and the stored exams.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { strToU8, zipSync } from 'fflate';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { type Application, startApplication } from './application.ts';
import { loseAnswerTo } from './lose-answer.ts';
import { testPrinter } from './printer.ts';

let application: Application;
let page: Page;
let db: Database;
const printer = testPrinter();
beforeAll(async () => {
  printer.works();
  application = await startApplication(undefined, ['--demo']);
  // The path depends on the data folder of the started application, so this can't move above the
  // start. Being read-only, the connection can check rows but not alter them; the test that plays
  // a colleague opens a writable one of its own.
  db = new Database(join(application.data, 'multi-corvan-tide', '99000001', 'db.db'), { readonly: true });
  page = await application.openPage('/settings/patient-layout/growth-percentiles', 'Dr Kestra Dolvan');
});
afterAll(async () => {
  db.close();
  printer.remove();
  await application.stop();
});

/**
 * Searches by keyboard as a user would. Typing waits until the dialog's input has the focus,
 * because earlier keys would go to the page behind it. Nothing here checks which patient Enter
 * chose, so callers go on to wait for something in the record.
 */
async function openRecord(name: string): Promise<void> {
  await page.locator('button ::-p-text(Rechercher un patient)').click();
  await page.waitForSelector('[role=dialog] input:focus');
  await page.keyboard.type(name);
  await page.keyboard.press('Enter');
  await page.waitForSelector('[role=dialog]', { hidden: true });
}

/** Writes the least that is a workbook. */
function workbook(name: string, rows: (string | number)[][]): string {
  // Text is stored inline in its cell, which spares the workbook a separate part for shared
  // strings. Values go into the XML unescaped, so they must not contain characters such as & or <.
  const cell = (value: string | number, at: string) =>
    typeof value === 'number'
      ? `<c r="${at}"><v>${value}</v></c>`
      : `<c r="${at}" t="inlineStr"><is><t>${value}</t></is></c>`;
  // Indexes start at 0 but cell references at A1, so x = 1 and y = 0 give B1. Six letters allow
  // six columns; a seventh value would get the reference "undefined1".
  const lines = rows.map(
    (row, y) =>
      `<row r="${y + 1}">${row.map((value, x) => cell(value, 'ABCDEF'[x]! + (y + 1))).join('')}</row>`,
  );
  // Serves both as the namespace of the r: prefix and as the start of the worksheet's relationship
  // type. The id r1 ties the sheet entry to its file, so it must be the same in both parts.
  const types = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
  const parts = {
    'xl/workbook.xml': `<workbook xmlns:r="${types}"><sheets><sheet name="A" sheetId="1" r:id="r1"/></sheets></workbook>`,
    'xl/_rels/workbook.xml.rels': `<Relationships><Relationship Id="r1" Type="${types}/worksheet" Target="worksheets/sheet1.xml"/></Relationships>`,
    'xl/worksheets/sheet1.xml': `<worksheet><sheetData>${lines.join('')}</sheetData></worksheet>`,
  };
  const file = join(application.data, name);
  writeFileSync(
    file,
    zipSync(Object.fromEntries(Object.entries(parts).map(([path, xml]) => [path, strToU8(xml)]))),
  );
  return file;
}

test('a broken sheet names its missing column, and a sound one puts curves behind a child’s growth', async () => {
  // The wait for the file chooser starts before the click, since a chooser that opened before
  // anyone listened would be missed.
  const choose = async (file: string) => {
    const [chooser] = await Promise.all([
      page.waitForFileChooser(),
      page.locator('[data-dataset=length-for-age-boys] button').click(),
    ]);
    await chooser.accept([file]);
  };
  // P75 and P97 are absent as well, but the wait below asks only that P25 be named.
  await choose(
    workbook('broken.xlsx', [
      ['Month', 'P3', 'P50'],
      [0, 1, 2],
    ]),
  );
  await page.waitForSelector('[data-dataset] ::-p-text(P25)');
  // Made-up figures.
  const rows = Array.from({ length: 120 }, (_, month) => [
    month,
    ...[0.93, 0.97, 1, 1.03, 1.07].map((share) => (50 + 7.7 * month ** 0.5) * share),
  ]);
  // Month 0 gives 46.5, 48.5, 50, 51.5 and 53.5, rising from P3 to P97 as percentiles must. Months
  // 0 to 119 make the 120 lines reported after saving; the header isn't counted.
  await choose(workbook('sound.xlsx', [['Month', 'P3', 'P25', 'P50', 'P75', 'P97'], ...rows]));
  await page.locator('button ::-p-text(Enregistrer)').click();
  await page.waitForSelector('::-p-text(Garçons • 120 lignes)');

  await openRecord('Bianchi Matteo');
  await page.locator('[data-chart=height]').click();
  // A P97 label inside the drawing shows that the imported curves are there, not just the child's
  // own measurements.
  await page.waitForSelector('[role=dialog] svg ::-p-text(P97)');
  const born = db.value<string>`SELECT birth_date FROM patients WHERE surname = 'Bianchi' AND name = 'Matteo'`!;
  // The callback runs in the browser and can't see variables of the test, so the birth date is
  // passed in as three numbers: year, month and day.
  const ages = await page.$$eval(
    '[role=dialog] tbody tr',
    (rows, [bornIn = 0, bornMonth = 0, bornDay = 0]) =>
      rows.map((row) => {
        const [date = '', , age = ''] = [...row.querySelectorAll('td')].map((cell) => cell.textContent);
        const [day = 0, month = 0, year = 0] = date.split('/').map(Number);
        // A month counts once its day is reached. Born on 2020-03-15 and measured on 10/05/2022:
        // 24 + 5 - 3 - 1 = 25 months.
        const months = (year - bornIn) * 12 + month - bornMonth - (day < bornDay ? 1 : 0);
        // Gives the shown age minus the computed one, in months where the text says "mois" and
        // otherwise in whole years. Zero means that they agree.
        return Number.parseInt(age, 10) - (age.includes('mois') ? months : Math.floor(months / 12));
      }),
    born.split('-').map(Number),
  );
  // Rows that all agree collapse into a single 0. A table without rows gives an empty set and
  // fails too, as does an age that can't be read, which gives NaN.
  expect(new Set(ages)).toEqual(new Set([0]));
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=dialog]', { hidden: true });
});

test('a diabetic’s HbA1c and blood pressure show over the years', async () => {
  await openRecord('Becker René');
  await page.waitForSelector('[data-chart=bloodPressure] polyline');
  await page.locator('[data-chart=hba1c]').click();
  await page.waitForSelector('[role=dialog] tbody tr');
  const count = () => page.$$eval('[role=dialog] tbody tr', (rows) => rows.length);
  const all = await count();
  await page.locator('[role=dialog] label ::-p-text(3 ans)').click();
  // The table may redraw after the click, so the count is polled. The check needs more than half
  // of the rows to be older than three years, and it can't pass on an empty table.
  await expect.poll(count).toBeLessThan(all / 2);
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=dialog]', { hidden: true });
});

test('a full mouth is charted by keyboard without a dropped key, printed and saved', async () => {
  await openRecord('Ries Joëlle');
  await page.locator('button ::-p-text(Comparer)').click();
  await page.waitForSelector('[data-change=decrease]');
  await page.locator('[role=dialog] button ::-p-text(Imprimer)').click();
  await page.waitForSelector('::-p-text(envoyé à l’imprimante)');
  // The list must hold exactly one sheet, so a second printout would fail here as well.
  expect(await printer.sheets()).toEqual([expect.stringMatching(/Ries Joëlle.*27\/32 \(\+1i\)/)]);
  await page.locator('[role=dialog] button ::-p-text(Fermer)').click();
  await page.waitForSelector('[role=dialog]', { hidden: true });

  await page.keyboard.press('F3');
  await page.locator('[role=menu] ::-p-text(Charting parodontal)').click();
  await page.waitForSelector('[role=application]:focus');
  // The four missing wisdom teeth carry over, which leaves 28 teeth of six sites.
  await page.keyboard.type('b23+0'.repeat(56));
  await page.keyboard.press('Escape');
  await page.keyboard.press('Enter');
  // Each run of five keys fills three sites, the last with +0 for 10, and marks one bleeding. So
  // 56 runs cover 28 × 6 = 168 sites, and only the 56 tens reach 5 or more.
  await page.waitForSelector('::-p-text(PPD≥5: 56)');
  const stored = db.value<string>`SELECT data_json FROM perio_exams ORDER BY id DESC`!;
  // The word boundary keeps a depth of 2 from matching 20 or more. Without a match the length is
  // undefined, which fails the comparison instead of throwing.
  expect([/"ppd":2\b/g, /"ppd":10\b/g, /"bop":true/g].map((each) => stored.match(each)?.length)).toEqual([
    56, 56, 56,
  ]);

  // The answer to a correction is lost, and a colleague measures another tooth.
  await page.locator('ol[aria-label=Historique] button ::-p-text(Ouvrir)').click();
  await page.waitForSelector('[role=application]:focus');
  // Control has to be released again, or the digits typed later would arrive as shortcuts.
  const save = async () => {
    await page.keyboard.down('Control');
    await page.keyboard.press('s');
    await page.keyboard.up('Control');
  };
  await loseAnswerTo(page, 'update-perio-exam');
  await page.keyboard.type('7');
  await save();
  await page.waitForSelector('[role=alert] ::-p-text(Vuzo ne répond pas)');
  const colleague = new Database(join(application.data, 'multi-corvan-tide', '99000001', 'db.db'));
  // Changes one depth inside the stored JSON and leaves the rest as it was, so the later save has
  // a foreign change to keep.
  colleague.run`UPDATE perio_exams SET data_json = json_set(data_json, '$.teeth."26".sites.b.ppd', 9)
    WHERE id = (SELECT max(id) FROM perio_exams)`;
  colleague.close();
  await page.keyboard.type('8');
  await save();
  await page.waitForSelector('[role=dialog]', { hidden: true });
  const merged = db.value<string>`SELECT data_json FROM perio_exams ORDER BY id DESC`!;
  // One match each means that both corrections and the colleague's value survive together. The
  // boundaries around 7 and 8 keep tooth numbers such as 17 or 28 from counting.
  expect([/\b7\b/g, /\b8\b/g, /"ppd":9\b/g].map((each) => merged.match(each)?.length)).toEqual([1, 1, 1]);
});

test('a tooth that a screening notes as missing stays so in the next chart, which is still empty', async () => {
  const missing = () => page.$$eval('[role=application] button[data-missing]', (teeth) => teeth.length);
  const openChart = async () => {
    await page.keyboard.press('F3');
    await page.locator('[role=menu] ::-p-text(Charting parodontal)').click();
    await page.waitForSelector('[role=application]:focus');
  };
  await openChart();
  // Counted before x marks a tooth, because the record already has missing teeth and only the
  // increase matters.
  const before = await missing();
  await page.keyboard.type('x');
  await page.locator('[role=dialog] label ::-p-text(Dépistage)').click();
  await page.locator('[role=group][aria-label="18–14"] label ::-p-text(2)').click();
  await page.locator('[role=dialog] button ::-p-text(Enregistrer)').click();
  await page.waitForSelector('[role=dialog]', { hidden: true });
  expect(db.value`SELECT exam_type FROM perio_exams ORDER BY id DESC`).toBe('bpe');

  await openChart();
  expect(await missing()).toBe(before + 1);
  // The grey values still come from the last full chart.
  await page.waitForSelector('[role=application] [data-hint] ::-p-text(2)');
  // Teeth carried over as missing and grey values don't count as findings, so saving now is
  // answered with a message that nothing has been recorded.
  await page.locator('[role=dialog] button ::-p-text(Enregistrer)').click();
  await page.waitForSelector('::-p-text(Rien n’a encore été relevé)');
});
