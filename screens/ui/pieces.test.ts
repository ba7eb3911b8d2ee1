/*
 * Checks the shared widgets in a real browser, with real key presses and clicks. The fixture page
 * is bundled once in memory, and its script and styles are then put into a new page before each
 * test, so no test sees the state of another. A test acts on the page and reads the result from
 * the JSON that the page prints. Where a widget answers late, it polls; where the result has to be
 * there already, it reads once, so the two ways aren't interchangeable.
 */
import { join } from 'node:path';
import puppeteer, { type Browser, type KeyInput, type Page } from 'puppeteer-core';
import { build, type Rolldown } from 'vite';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { findBrowser, sandboxArguments } from '#desktop/browser.ts';

let browser: Browser;
let page: Page;
let script = '';
let style = '';

beforeAll(async () => {
  // Nothing is written to disk: the output stays in memory, and the project's own Vite
  // configuration is ignored, so whatever the bundle needs has to be set here.
  const built = (await build({
    configFile: false,
    logLevel: 'error',
    build: {
      write: false,
      rolldownOptions: { input: join(import.meta.dirname, 'pieces.fixture.tsx'), external: /^virtual:texts/ },
    },
  })) as Rolldown.RolldownOutput;
  script = built.output.flatMap((file) => (file.type === 'chunk' && file.isEntry ? file.code : [])).join();
  style = built.output.flatMap((file) => (file.type === 'asset' ? String(file.source) : [])).join('');
  // puppeteer-core brings no browser of its own, so the path of an installed one has to be given.
  browser = await puppeteer.launch({ executablePath: findBrowser(), args: sandboxArguments });
});
afterAll(() => browser.close());

beforeEach(async () => {
  page = await browser.newPage();
  await page.setContent('<div id="root"></div>');
  await page.addStyleTag({ content: style });
  await page.addScriptTag({ content: script, type: 'module' });
  // A cell in the table means that React has rendered and the list has its rows. Keys pressed
  // earlier could go nowhere.
  await page.waitForSelector('tbody td');
});

/**
 * JSON leaves out undefined values, so `person` and `diagnosis` are missing until somebody is
 * chosen, while an untouched day is null.
 */
const state = async () => JSON.parse(await page.$eval('output', ({ textContent }) => textContent ?? ''));
const press = async (...keys: Parameters<Page['keyboard']['press']>[0][]) => {
  for (const key of keys) await page.keyboard.press(key);
};
async function chord(key: KeyInput): Promise<void> {
  await page.keyboard.down('Control');
  await press(key);
  await page.keyboard.up('Control');
}

test('somebody is found by typing: at once with Enter, further down with the arrows, and left alone by Escape', async () => {
  await page.focus('::-p-aria(Patient)');
  await page.keyboard.type('mul');
  // Enter comes before the answer, which takes 150 ms, so the field has to remember it and choose
  // the first match later.
  await press('Enter');
  await page.waitForFunction(() => document.querySelector('output')?.textContent?.includes('Muller 1'));

  await page.keyboard.type('mul');
  await page.waitForSelector('[role=option][data-combobox-selected]');
  // The matches begin with Muller 1 and Mulheims 2, so one step down reaches the second. The empty
  // `opened` shows that Enter chose a person and didn't submit the form.
  await press('ArrowDown', 'Enter');
  expect(await state()).toMatchObject({ person: 'Mulheims 2', opened: '' });

  await page.keyboard.type('web');
  await page.waitForSelector('[role=option][data-combobox-selected]');
  await press('Escape', 'Tab');
  expect((await state()).person).toBe('Mulheims 2');

  // Pasted, and known from before: the answer is there with the text.
  await page.focus('::-p-aria(Patient)');
  // The text arrives in one piece, without a key press for each letter.
  await page.keyboard.sendCharacter('mul');
  await press('Enter');
  expect(await state()).toMatchObject({ person: 'Muller 1', opened: '' });

  await page.focus('::-p-aria(Patient)');
  await page.keyboard.type('panne');
  await page.waitForSelector('[role=alert]');
});

test('leaving a diagnosis takes what was typed in full, and any other text holds its form back', async () => {
  await page.focus('::-p-aria(Diagnostic)');
  // Muller 11 and Muller 16 begin with this text too. It is taken because it equals one name in
  // full.
  await page.keyboard.type('muller 1');
  await press('Tab');
  await expect.poll(state).toMatchObject({ diagnosis: 'Muller 1' });
  for (const [typed, problem] of [
    ['rhume', 'Introuvable'],
    ['mulh', 'Choisissez dans la liste'],
  ] as const) {
    await page.focus('::-p-aria(Diagnostic)');
    await page.keyboard.type(typed);
    await press('Tab');
    await page.waitForSelector(`::-p-text(${problem})`);
    // It waits until the closing list has uncovered the button.
    await page.locator('[type=submit]').click();
    // The refused submit leaves the earlier diagnosis in the state and puts the focus back into
    // the field, with the typed text still there to correct.
    expect(await state()).toMatchObject({ diagnosis: 'Muller 1', opened: '' });
    expect(await page.$eval(':focus', (input) => (input as HTMLInputElement).value)).toBe(typed);
  }
  // The list is open again, with its first match highlighted.
  await page.waitForSelector('[data-combobox-selected]::-p-text(Mulheims)');
  // The first Enter takes the highlighted match, and the second submits the form.
  await press('Enter', 'Enter');
  await expect.poll(state).toMatchObject({ diagnosis: 'Mulheims 2', opened: 'submitted' });
});

test('a form waits for a choice that takes a moment, and isn’t sent with the one before', async () => {
  await page.focus('::-p-aria(Patient)');
  await page.keyboard.type('mul');
  await press('Enter');
  await expect.poll(state).toMatchObject({ person: 'Muller 1' });
  await page.keyboard.type('schm');
  await page.waitForSelector('[data-combobox-selected]::-p-text(Schmit)');
  // Choosing a Schmit takes effect only after 300 ms, so the second Enter falls into the wait.
  // Sending the form then would send Muller 1.
  await press('Enter', 'Enter');
  expect(await state()).toMatchObject({ person: 'Muller 1', opened: '' });
  // The Enter that was held back isn't made up for afterwards: the choice has arrived, but the
  // form needs another Enter.
  await expect.poll(state).toMatchObject({ person: 'Schmit 4', opened: '' });
  await press('Enter');
  await expect.poll(state).toMatchObject({ opened: 'submitted' });
});

test.each(['no-preference', 'reduce'])(
  'a click elsewhere leaves a search field as Tab does, with “prefers-reduced-motion: %s”',
  async (value) => {
    await page.emulateMediaFeatures([{ name: 'prefers-reduced-motion', value }]);
    await page.setViewport({ width: 800, height: 900 });
    const clickBelow = () => page.mouse.click(10, 890);
    const type = async (text: string) => {
      // Three clicks select the whole text, so that typing replaces the choice before.
      await page.click('::-p-aria(Diagnostic)', { count: 3 });
      await page.keyboard.type(text);
      await page.waitForSelector('[role=option][data-combobox-selected]');
    };
    await type('mulh');
    await page.click('[data-combobox-selected]');
    expect((await state()).diagnosis).toBe('Mulheims 2');
    await type('weber 0');
    await clickBelow();
    // Read once, without polling: the choice has to be made by the time the click is over.
    expect((await state()).diagnosis).toBe('Weber 0');
    await page.click('::-p-aria(Patient)');
    await page.waitForSelector('[data-expanded]');
    await clickBelow();
    expect(await page.$('[data-expanded]')).toBe(null);
  },
);

test('a day is taken as typed, and one that doesn’t exist holds its form back until it is corrected', async () => {
  await page.focus('::-p-aria(Date)');
  // Eight digits without separators are read as day, month, year: 03 04 2026 is 3 April.
  await page.keyboard.type('03042026');
  await press('Tab');
  expect((await state()).day).toBe('2026-04-03');
  await page.focus('::-p-aria(Date)');
  await page.$eval('::-p-aria(Date)', (input) => (input as HTMLInputElement).select());
  await page.keyboard.type('31/2/26');
  await press('Enter');
  await page.click('[type=submit]');
  // 31 February isn't turned into a day in March: the state keeps the last valid day, and the form
  // isn't sent.
  expect(await state()).toMatchObject({ day: '2026-04-03', opened: '' });
  expect(await page.$eval(':focus', (input) => (input as HTMLInputElement).value)).toBe('31/2/26');
  // Nothing is selected first, so this also needs the returned focus to let new text replace the
  // old. The line break is an Enter, which submits.
  await page.keyboard.type('28/2/26\n');
  expect(await state()).toMatchObject({ day: '2026-02-28', opened: 'submitted' });
});

test('a long list moves with the keys, opens with Enter and sorts by a column', async () => {
  await page.focus('table');
  // The first arrow enters the list at Weber 0, and the second moves on to Muller 1.
  await press('ArrowDown', 'ArrowDown', 'Enter');
  expect((await state()).opened).toBe('Muller 1');
  await press('End', 'Enter');
  expect((await state()).opened).toBe('Schmit 1999');
  await page.click('::-p-text(Nom)');
  await page.focus('table');
  await press('Home', 'Enter');
  // This needs an order that reads accents and numbers as people do. By character codes É would
  // come after W, and "Éclair 1003" before "Éclair 3".
  expect((await state()).opened).toBe('Éclair 3');
  // Of 2000 rows only those near the visible part may stand in the document, even after the jumps
  // to both ends.
  expect(await page.$$eval('tbody tr', (rows) => rows.length)).toBeLessThan(60);
});

test('of two dialogs Escape closes the upper one, and the focus goes back to where each was opened', async () => {
  const isAt = (id: string) => page.waitForSelector(`#${id}:focus`);
  await page.focus('#opener-2');
  await press('Enter');
  await page.waitForSelector('[role=dialog] #opener-1');
  await page.focus('#opener-1');
  await press('Enter');
  await page.waitForSelector('::-p-text(Dialog 1)');
  // The inner dialog holds inputs and a button without text, so its title is its entire text. The
  // exact comparison tells it from the outer dialog and proves that the focus has moved in.
  await page.waitForFunction(
    () => document.activeElement?.closest('[role=dialog]')?.textContent === 'Dialog 1',
  );
  await press('Escape');
  await isAt('opener-1');
  await press('Escape');
  await isAt('opener-2');
  expect(await page.$('[role=dialog]')).toBe(null);
});

test('a dialog asks about a text that stands in no form while its field holds it, and never about a search', async () => {
  const open = async () => {
    await page.focus('#opener-1');
    await press('Enter');
    await page.waitForSelector('[role=dialog] ::-p-aria(Adresse)');
  };
  const typeInto = async (name: string) => {
    await page.focus(`[role=dialog] ::-p-aria(${name})`);
    await page.keyboard.type('1, rue du Test');
  };
  const isBack = () => page.waitForSelector('#opener-1:focus');
  await page.click('#opener-2');
  await page.waitForSelector('[role=dialog] #opener-1');
  await open();
  await typeInto('Chercher');
  // The search field still holds its text, yet the dialog closes without a question.
  await press('Escape');
  await isBack();

  await open();
  await typeInto('Adresse');
  await press('Escape');
  const question = '::-p-text(Abandonner ce que vous avez saisi)';
  await page.waitForSelector(question);
  // Enter presses the button that has the focus, which must be the one that goes on editing: the
  // dialog stays, and the focus returns to the address.
  await press('Enter');
  await page.waitForFunction(() => document.activeElement?.getAttribute('aria-label') === 'Adresse');
  await page.waitForSelector(question, { hidden: true });
  // This empties the field, so there is nothing left to lose and the next Escape closes the dialog
  // at once.
  await page.click('::-p-aria(Ajouter)');
  await press('Escape');
  await isBack();
  // The dialog below has seen none of it.
  await press('Escape');
  await page.waitForSelector('#opener-2:focus');
});

test('a failure stays while it is asked again, and a second failure returns the focus to its button', async () => {
  const retry = await page.waitForSelector('[role=alert] button');
  await retry!.focus();
  // Not awaited here, because the observer has to be in place before Enter: the button is disabled
  // for only about 150 ms. The change to disabled doesn't match, so the promise settles on the
  // change back.
  const asked = retry!.evaluate(
    (button) =>
      new Promise<void>((done) => {
        new MutationObserver(() => button.matches(':enabled') && done()).observe(button, {
          attributeFilter: ['disabled'],
        });
      }),
  );
  await press('Enter');
  await asked;
  // Compares with the very element found at the start, so it fails if the alert was replaced by
  // another one during the retry.
  await page.waitForFunction((button) => button === document.activeElement, {}, retry);
});

test('a field that asks for the focus under a dialog gets it when the dialog closes', async () => {
  const isInDialog = () =>
    page.waitForFunction(() => document.activeElement?.closest('[role=dialog]') !== null);
  await page.$eval('#opener-2', (opener) => (opener as HTMLElement).click());
  await isInDialog();
  await page.$eval('::-p-aria(Date)', (input) => (input as HTMLElement).focus());
  // The field under the dialog may not take the focus while the dialog is open.
  await isInDialog();
  await press('Escape');
  // The dialog was opened by a button, so an input with the focus means that the earlier request
  // was honoured instead of the usual return to the opener.
  await page.waitForFunction(() => document.activeElement?.matches('#root input'));
  expect(await page.$('[role=dialog]')).toBe(null);
});

// Each row gives the typed text, the payer afterwards, and whether the click submitted the form.
// "zeni" is found without its accents and in the middle of a name; "mamer" also occurs in "Commune
// de Mamer", but the full name wins.
test.for([
  ['zeni', 'École Zénith', 'submitted'],
  ['mamer', 'Mamer', 'submitted'],
  // Two are called so: the first may be the wrong one.
  ['commune', 'Commune de Steinfort', ''],
  ['xyzzy', 'Commune de Steinfort', ''],
  // Only the school has one, but it may be a slip.
  ['z', 'Commune de Steinfort', ''],
  [' ', 'Commune de Steinfort', 'submitted'],
  ['Commune de Steinfort', 'Commune de Steinfort', 'submitted'],
])('"%s" is typed over a choice, and a click goes on', async ([typed, payer, opened]) => {
  await page.focus('::-p-aria([name="Destinataire"][role="combobox"])');
  await page.keyboard.type(typed!);
  // The delay separates pressing from releasing the mouse, so the field loses the focus and
  // settles its text before the click is complete.
  await page.click('[type=submit]', { delay: 50 });
  await expect.poll(state).toMatchObject({ payer, opened });
  if (opened) return;
  // Escape drops the unclear text, after which the form goes out with the choice it had.
  await press('Escape', 'Enter');
  await expect.poll(state).toMatchObject({ payer, opened: 'submitted' });
});

test('typing the present choice’s name again and Enter keeps it', async () => {
  await page.focus('::-p-aria([name="Destinataire"][role="combobox"])');
  await page.keyboard.type('Commune de Steinfort');
  await press('Enter', 'Enter');
  await expect.poll(state).toMatchObject({ payer: 'Commune de Steinfort', opened: 'submitted' });
});

test('an amount is what was typed, also in haste, and no arrow key changes it', async () => {
  const shown = () => page.$eval('::-p-aria(Montant)', (input) => (input as HTMLInputElement).value);
  await page.focus('::-p-aria(Montant)');
  await chord('a');
  // A busy page comes to its timers one key late.
  await page.evaluate(() => {
    // Replaces the page's timers by two queues and ignores their delays. A callback set while the
    // first key is handled moves to `due` at the second key and runs at the third, so a field that
    // relies on a timer lags behind the typing.
    let [due, waiting]: (() => void)[][] = [[], []];
    window.setTimeout = ((run: () => void) => waiting!.push(run)) as typeof setTimeout;
    const runDue = () => {
      for (const run of due!) run();
      [due, waiting] = [waiting, []];
    };
    addEventListener('keydown', runDue, { capture: true });
  });
  // Its first digit is the present amount.
  await page.keyboard.type('5,36');
  await press('ArrowDown', 'PageDown', 'ArrowUp');
  expect(await state()).toMatchObject({ amount: 5.36 });
  await chord('a');
  await page.keyboard.type('7');
  await press('Tab');
  await expect.poll(shown).toBe('7,00');
  // One Backspace more than needed.
  await page.focus('::-p-aria(Montant)');
  await chord('a');
  await press('Backspace', 'Backspace');
  await page.keyboard.type('12,5');
  expect(await state()).toMatchObject({ amount: 12.5 });
  // Corrected before its comma.
  await page.keyboard.press('Home');
  // Removes the 12 from "12,5". The 35 then goes in front of the comma that is left, which makes
  // 35,5.
  await press('Delete', 'Delete');
  await page.keyboard.type('35');
  expect(await state()).toMatchObject({ amount: 35.5 });
  await press('Tab');
  await page.focus('::-p-aria(Montant)');
  // Corrected behind the 35, once with a key too many.
  for (const [typed, amount] of [
    [',75', 35.75],
    ['.80', 35.8],
    ['a6', 356.8],
  ] as const) {
    // Puts the caret behind the 35. A new comma or point there replaces the old decimals, whereas
    // in "a6" the letter is dropped and the 6 joins the whole part: 35,80 becomes 356,80.
    await press('Home', 'ArrowRight', 'ArrowRight');
    await page.keyboard.type(typed);
    expect(await state()).toMatchObject({ amount });
  }
  // The third value is what the field shows once it is left. A lone point counts as the decimal
  // sign, but in "1.234,50" the comma does, and the point merely groups digits.
  for (const [typed, amount, left] of [
    ['12.50', 12.5, '12,50'],
    [',50', 0.5, '0,50'],
    ['1.234,50', 1234.5, '1234,50'],
  ] as const) {
    await chord('a');
    await page.keyboard.type(typed);
    expect(await state()).toMatchObject({ amount });
    await press('Tab');
    await expect.poll(shown).toBe(left);
    await page.focus('::-p-aria(Montant)');
  }
  await chord('a');
  await page.keyboard.sendCharacter('1 234,56 €');
  expect(await state()).toMatchObject({ amount: 1234.56 });
});

test('Backspace held to erase a word leaves the choices before it, and one press removes one', async () => {
  await page.focus('::-p-aria([name="Assurances"][role="combobox"])');
  await page.keyboard.type('mam');
  // Pressing a key again without releasing it counts as a repeat. Of the 13 presses, one for each
  // character of the string, three erase "mam", and the other ten must not touch the choices.
  for (const _ of 'held for long') await page.keyboard.down('Backspace');
  await page.keyboard.up('Backspace');
  expect((await state()).insurers).toHaveLength(3);
  // After the release this is a fresh press in an empty field, so it removes the last of the three
  // choices.
  await press('Backspace');
  expect((await state()).insurers).toHaveLength(2);
});
