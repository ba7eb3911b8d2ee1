/*
 * Answers the questions of a first start in a real browser with the arrow and Enter keys, then
 * visits the settings and leaves the account. The steps build on each other: the language picked
 * first is why the later headings are awaited in German.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Application, addDoctor, startApplication } from './application.ts';

let application: Application;
beforeAll(async () => {
  application = await startApplication((data) => {
    addDoctor(data);
    // These files must exist by now, since rmSync without force throws on a missing one; so
    // addDoctor runs first.
    for (const choice of ['lang.json', 'isClient.json', 'isMulti.json']) rmSync(join(data, choice));
  });
});
afterAll(() => application.stop());

test('a new user answers three questions by keyboard and is at work', async () => {
  const page = await application.open();
  const heading = (text: string) => page.waitForSelector(`h1 ::-p-text(${text})`);
  await heading('Which language do you speak?');
  await page.keyboard.press('ArrowUp');
  await heading('Welche Sprache sprechen Sie?');
  await page.keyboard.press('Enter');
  await heading('Wo liegen die Daten der Praxis?');
  await page.keyboard.press('Enter');
  await heading('Welches Konto öffnen?');
  await page.keyboard.press('Enter');
  await page.waitForSelector('nav [aria-current=page]');

  await page.locator('nav a[href="/misc"]').click();
  await page.locator('main a ::-p-text(Sprache und Darstellung)').click();
  await page.waitForSelector('::-p-aria(Darstellung)');
  await page.reload();
  await heading('Sprache und Darstellung');

  await page.locator('nav a[href="/leave"]').click();
  await heading('Welches Konto öffnen?');
  // The browser's history must not lead back into the account that was left.
  await page.goBack();
  await heading('Welches Konto öffnen?');
  expect(await page.$('nav a[href="/leave"]')).toBe(null);
});
