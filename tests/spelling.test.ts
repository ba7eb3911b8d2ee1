/*
 * Drives the spell checker in a real browser: what gets underlined, how F7 steps through mistakes,
 * and how a correction is applied and undone. The tests share one page and run in order. The first
 * leaves the consultation open for the second, and the third switches the language of texts to
 * German. Underlines are read from the CSS highlight registry, since they add no elements to the
 * page.
 */
import type { KeyInput, Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Application, startApplication } from './application.ts';
import { addPractice } from './practice.ts';

let application: Application;
let page: Page;

beforeAll(async () => {
  application = await startApplication(addPractice);
  page = await application.openPage('/settings/interface');
  page.on('dialog', (leave) => leave.accept());
  await page.locator('::-p-text(Souligner les fautes dans les textes)').click();
  await page.waitForSelector('::-p-text(Langue des textes)');
});
afterAll(() => application.stop());

const goTo = (path: string) => page.goto(new URL(path, page.url()).href, { waitUntil: 'networkidle0' });

async function press(...keys: KeyInput[]): Promise<void> {
  for (const key of keys) await page.keyboard.press(key);
}

async function undo(): Promise<void> {
  await page.keyboard.down('Control');
  await press('z');
  await page.keyboard.up('Control');
}

/** The text of the field that has the focus. */
const typed = () =>
  page.evaluate(() => {
    const field = document.activeElement as HTMLTextAreaElement;
    // A text area has a value; a contenteditable element has none, so its textContent is taken
    // instead.
    return field.value ?? field.textContent;
  });
/**
 * Sorted by character code, so capitals come first and the order in which ranges were added
 * doesn't matter.
 */
const underlined = () => page.evaluate(() => [...CSS.highlights.get('misspelt')!].map(String).sort());
const suggested = (text: string) =>
  page.waitForSelector(`[role=option][aria-selected=true]::-p-text(${text})`);
const popup = () => page.$('[role=listbox]');

test('a consultation is corrected by keyboard, and a correction can be undone', async () => {
  await goTo('/patients/patient-search');
  await page.keyboard.type('thill\n');
  await page.waitForSelector('textarea:focus');
  const text = 'Le patiant va mieux. Voir Grisemont. Pas de fièvr';
  await page.keyboard.type(text);
  // The last word isn't finished.
  await expect.poll(underlined).toEqual(['Grisemont', 'patiant']);

  await press('F7');
  await suggested('fièvre');
  // The caret is at the end, so the first F7 offered the last word, and this one wraps round to
  // the first mistake.
  await press('F7');
  await suggested('patient');
  await press('Enter');
  await expect.poll(typed).toBe(text.replace('patiant', 'patient'));
  // A single undo has to bring back the whole word, not part of the replacement.
  await undo();
  await expect.poll(typed).toBe(text);

  // A name joins the doctor's words, and isn't underlined any more.
  await press('F7', 'Escape');
  expect(await popup()).toBeNull();
  // A highlighted word has no element of its own to click, so the middle of its range's rectangle
  // is used.
  const [word] = await page.evaluate(() =>
    [...CSS.highlights.get('misspelt')!]
      .filter((range) => String(range) === 'Grisemont')
      .map((range) => (range as Range).getBoundingClientRect().toJSON()),
  );
  await page.mouse.click(word.x + word.width / 2, word.y + word.height / 2);
  await page.locator('[role=option]::-p-text(Ajouter au dictionnaire)').click();
  // The correction was undone, so patiant is back, and fièvr counts as a mistake now that the
  // caret has left it.
  await expect.poll(underlined).toEqual(['fièvr', 'patiant']);
  expect(await typed()).toBe(text);
});

test('whoever types on while the next mistake is searched keeps his place in the text', async () => {
  await page.focus('main [data-first-field] textarea');
  // Each of the ten letters becomes twenty unknown words, such as "motax " for a, which makes 200
  // mistakes and keeps the search busy.
  const text = `Le patiant va mieux. ${'abcdefghij'.replace(/./g, 'mot$&x '.repeat(20))}`;
  // All of this runs in one task of the page, so "fi" is in the text before any later answer to F7
  // can arrive.
  await page.evaluate((text) => {
    document.execCommand('selectAll');
    document.execCommand('insertText', false, text);
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key: 'F7', bubbles: true }));
    document.execCommand('insertText', false, 'fi');
  }, text);
  await expect.poll(async () => (await underlined()).length).toBeGreaterThan(100);
  await page.keyboard.type('n ');
  // Had the search moved the caret or the selection, "n " would have landed elsewhere and the word
  // would not read "fin".
  expect(await typed()).toBe(`${text}fin `);
});

test('a formatted text in German is corrected in place', async () => {
  await goTo('/settings/interface');
  await page.locator('::-p-aria([name="Langue des textes"][role="combobox"])').click();
  // The predicate clicks as well as looks: it returns undefined until the option is visible, and
  // the element it returns then ends the polling.
  await page.waitForFunction(() => {
    // The lists of the other choices are there too, but hidden.
    const options = [...document.querySelectorAll<HTMLElement>('[role=option]')];
    const german = options.find((each) => each.textContent === 'Deutsch' && each.checkVisibility());
    german?.click();
    return german;
  });
  await page.waitForFunction(() =>
    [...document.querySelectorAll('input')].some(({ value }) => value === 'Deutsch'),
  );
  await goTo('/settings/invoice');
  await page.locator('[contenteditable=true]').click();
  await page.keyboard.down('Control');
  await press('a');
  await page.keyboard.up('Control');
  await page.keyboard.type('Starke Schmertzen im Krankenhaus');
  await press('F7');
  await suggested('Schmerzen');
  await press('Enter');
  await expect.poll(typed).toBe('Starke Schmerzen im Krankenhaus');
  await undo();
  await expect.poll(typed).toBe('Starke Schmertzen im Krankenhaus');

  // The menu’s undo in the patient search leaves it alone.
  await page.locator('header button ::-p-text(Rechercher un patient)').click();
  await page.waitForSelector('[role=dialog] input:focus');
  // The browser's own Undo command is sent while the focus is in the dialog, so it must not reach
  // back into the text behind it.
  await page.keyboard.press('F13', { commands: ['Undo'] });
  // Read by its selector, because typed() would look at the focused search field.
  const text = await page.$eval('[contenteditable=true]', ({ textContent }) => textContent);
  expect(text).toBe('Starke Schmertzen im Krankenhaus');
});
