import { afterAll, beforeAll, expect, test } from 'vitest';
import { writeJson } from '#backend/core/files.ts';
import { type Application, startApplication } from './application.ts';

let application: Application;
beforeAll(async () => {
  application = await startApplication((data) => {
    for (const [name, value] of Object.entries({ lang: 'fr', isClient: false, isMulti: true }))
      writeJson(`${data}/${name}.json`, { [name]: value });
  });
});
afterAll(() => application.stop());

test('a new practice adds its first doctor by keyboard and is in his account', async () => {
  const page = await application.open();
  const type = async (...fields: string[]) => {
    for (const text of fields) {
      await page.keyboard.type(text);
      await page.keyboard.press('Tab');
    }
  };
  await page.keyboard.press('Enter');
  await page.waitForSelector('::-p-aria(Code prestataire)');
  await type('0000034', 'Dr', 'Anna', 'Weber');
  await page.keyboard.type('medecine gen');
  await page.waitForSelector('[role=option] ::-p-text(Médecine générale)');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Tab');
  expect(await page.evaluate(() => (document.activeElement as HTMLInputElement).value)).toBe(
    'Médecine générale',
  );
  await page.keyboard.press('Enter');
  await page.waitForSelector('nav ::-p-text(Weber)');
});
