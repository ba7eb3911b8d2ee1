/*
 * Fills, prints, edits and copies a document of each kind that has a screen, and compares what the
 * form shows at every stage with what was typed. The further tests check that forms load late,
 * that one document is stored once however it leaves the form, and that cards of acts survive a
 * step back. One application, one page and one open patient serve them all, and the order counts:
 * the first test needs a page that has opened no form, and the dietetic copies need a document
 * that the table of kinds has stored.
 */
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { closeAllDatabases, openDoctorDatabase } from '#backend/db/doctor-databases.ts';
import type { Field } from '#shared/documents/forms/form-def.ts';
import { loadForm } from '#shared/documents/forms/load-form.ts';
import { typesOf } from '#shared/documents/kinds/kinds.ts';
import { numberPrefixOf } from '#shared/documents/pages/render.ts';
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
    // Puts each action into the menu, since the tests reach the forms from there. Of the CNS
    // protocols only the first type is added, the one that the test of all kinds takes.
    const everyAction = JSON.stringify({
      ...defaultHistoryActions,
      showInMenu: [...historyActionKeys, `protocoleCns-${typesOf('demandesProtocolesCns')!.keys[0]}`],
    });
    const db = openDoctorDatabase(doctor, join(data, 'multi-corvan-tide', doctor));
    db.run`INSERT OR REPLACE INTO settings (key, value) VALUES ('patientHistoryActionsConfig', ${everyAction})`;
    // Ends the test's own connection; the application opens the same file for itself.
    closeAllDatabases();
  });
  page = await application.openPage('/patients/patient-search');
  await page.emulateMediaFeatures([{ name: 'prefers-reduced-motion', value: 'reduce' }]);
  // By default the browser lists only the first 250 requests.
  await page.evaluateOnNewDocument(() => performance.setResourceTimingBufferSize(100_000));
  await page.reload({ waitUntil: 'networkidle0' });
  // The line break is pressed as Enter and opens the patient. The focused textarea tells that the
  // record is ready.
  await page.keyboard.type('thill\n');
  await page.waitForSelector('textarea:focus');
  // Painting would cost more than all else, and nobody looks.
  await page.evaluate(() => {
    // With opacity 0 the elements keep their layout, focus and text, so the tests can still find
    // and click them. The sheet belongs to this document: a reload or a change of address would
    // drop it.
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(
      'body { opacity: 0 } *, ::after { animation: none !important; transition: none !important }',
    );
    document.adoptedStyleSheets = [sheet];
  });
  printer.works();
});
afterAll(async () => {
  await application.stop();
  printer.remove();
});

const DAY = '04/03/2025';
/**
 * An accent and an opening bracket: the text comes back whole only if it is encoded rightly and
 * never read as markup.
 */
const TEXT = 'Zoé<b';

/** What the fields take that accept no free text. */
const formats: [field: RegExp, typed: string][] = [
  [/accidentNumber/, 'U202512345'],
  [/Matricule$/, '1893120105732'],
  [/Hour$|heure/i, '09:15'],
  [/dureePrescription/, '7'],
];

/**
 * Candidates for the kinds that begin with a choice of acts; the first one that the form's own
 * pattern accepts is typed.
 */
const actCodes = ['VSF1', 'Y11', 'Q11', 'ZD11', 'SP1'];

/**
 * The type of a field decides first, then whether it cleans or formats its input, and only then
 * its name. So a plain field whose name ends in Matricule gets 1893120105732, and one that no
 * pattern knows gets TEXT.
 */
function typedInto({ name, type, clean, format }: Field): string {
  if (type === 'day' || type === 'issued') return DAY;
  if (type === 'icd10' || type === 'diagnosis') return 'J45.9';
  if (clean || format) return '12';
  return formats.find(([pattern]) => pattern.test(name))?.[1] ?? TEXT;
}

/**
 * Lists the fields with the names they bear in the page. A repeated group adds those of its first
 * card: actes with an inner field nombre gives "actes" and "actes.0.nombre".
 */
const everyField = (fields: readonly Field[], path = ''): [string, Field][] =>
  fields.flatMap((field) => [
    [path + field.name, field],
    ...everyField(field.item?.fields ?? [], `${field.name}.0.`),
  ]);

/** Runs in the page: ticks every box and fills every field, including those that a tick or an act reveals. */
async function fillEveryField(typed: Record<string, string>): Promise<void> {
  // Unlike nested timers, a message is not held back.
  const rendered = () =>
    new Promise((resolve) => {
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = resolve;
      port2.postMessage(null);
    });
  for (;;) {
    // Searched anew in each round, because filling one field can reveal or enable others. The loop
    // ends when no enabled field is without its mark.
    const field = document.querySelector<HTMLInputElement>('[data-field]:enabled:not([data-filled])');
    if (!field) return;
    // The mark sits on the element itself, so a field that React creates anew is filled anew.
    field.dataset.filled = '';
    // Radio buttons are clicked one after another, so the last one with a value stays chosen.
    if (field.type === 'checkbox' || field.type === 'radio') {
      // The empty option takes an answer back.
      if (!field.checked && field.value) field.click();
      // React renders a click in a microtask, so hundreds of ticks need no layout between them.
      await Promise.resolve();
      continue;
    }
    field.focus({ preventScroll: true });
    if (field instanceof HTMLSelectElement) {
      field.selectedIndex = field.length - 1;
      // A change made by script fires no event of its own, and React would not learn of it.
      field.dispatchEvent(new Event('change', { bubbles: true }));
    } else if (field.type === 'button') {
      field.click();
    } else if (field.closest('[data-type=choices]')) {
      field.click();
      const option = () =>
        document.querySelector<HTMLElement>(`[id="${field.getAttribute('aria-controls')}"] [role=option]`);
      // The options are rendered after the click, so the page must get its turn between two looks.
      // The first option is taken.
      while (!option()) await rendered();
      option()!.click();
    } else {
      field.select();
      // Replaces the selection as typing would, with the input event that React listens for. Later
      // cards take the text of the first: actes.2.nombre looks up actes.0.nombre.
      document.execCommand('insertText', false, typed[field.dataset.field!.replace(/\.\d+\./, '.0.')]);
    }
    // One wait lets the new value arrive before the field is left, the other lets whatever leaving
    // it changes appear before the next search.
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
      // Chosen codes and options stand beside the input and not in its value, so a lost one would
      // go unseen if values alone were compared.
      const chosen = field.closest('[data-type]')!.querySelectorAll('[data-code] b, .mantine-Pill-label');
      return { name: dataset.field!, value, checked, chosen: [...chosen].map((each) => each.textContent) };
    }),
  );

/** Waits inside the page, and may click there: a mouse and Puppeteer's selectors take many frames for each step. */
const until = (selector: string, how: { is?: 'gone' | 'clicked'; words?: string } = {}) =>
  page.waitForFunction(
    (selector, { is, words = '' }) => {
      // Inside a list item the words may stand anywhere in the item, so a button in the history is
      // found by the name shown beside it.
      const found = [...document.querySelectorAll<HTMLElement>(selector)].find((element) =>
        // French texts are shown with a no-break space before a colon.
        (element.closest('li') ?? element).textContent.replace(/\s/g, ' ').includes(words),
      );
      // Found and clicked in the same step, so no render can replace the element in between.
      // Finding it also ends the polling, which leaves it at one click.
      if (is === 'clicked') found?.click();
      return is === 'gone' ? !found : !!found;
    },
    { polling: 25 },
    selector,
    how,
  );
const click = (selector: string, words?: string) => until(selector, { is: 'clicked', words });
/**
 * A form counts as open once one of its fields has the focus, so that typing can start at once,
 * and as closed when none of its fields is left.
 */
const formIsOpen = () => until('[data-field]:focus');
const formIsClosed = () => until('[data-field]', { is: 'gone' });
const menuItem = (name: string) => click('[role=menuitem]', name);

/** Goes from the form to the print step, and leaves both by one of its buttons. */
async function finishWith(button: string): Promise<void> {
  // Asking for an enabled button makes the step wait while it is still busy.
  await click('button[type=submit]:enabled', 'Aperçu');
  await click('[role=dialog] button:enabled', button);
  await formIsClosed();
}

async function reopen(name: string, action: string): Promise<void> {
  // Takes the first entry that fits. Newer documents stand higher, so of several with one name
  // this is the latest.
  await click('ol[aria-label=Historique] > li button', name);
  await menuItem(action);
  await formIsOpen();
}

/**
 * The old text is selected first, so the new one replaces it. Leaving the field at the end lets it
 * take over the value, as it would for a person.
 */
async function retype(selector: string, typed: string): Promise<void> {
  await page.$eval(selector, (field) => {
    (field as HTMLInputElement).focus();
    (field as HTMLInputElement).select();
  });
  await page.keyboard.sendCharacter(typed);
  await page.$eval(selector, (field) => (field as HTMLInputElement).blur());
}

// Has to run before a form is opened: from then on its field list would be among the loaded
// scripts.
test('the history loads no form', async () => {
  const isLoaded = (text: string) =>
    page.evaluate(async (text) => {
      // What is fetched here is listed in its turn.
      const files = new Set(performance.getEntriesByType('resource').map(({ name }) => name));
      const scripts = [...files].filter((name) => name.endsWith('.js'));
      const code = await Promise.all(scripts.map(async (name) => (await fetch(name)).text()));
      return code.some((script) => script.includes(text));
    }, text);
  // This text must be found first. It proves that the search does see the code of loaded scripts,
  // without which the "not found" below would mean nothing.
  await expect
    .poll(() => isLoaded('certificateCureMondorfModal.cureRhumatismes'), { interval: 1000 })
    .toBe(true);
  // Only a field list describes its fields in English.
  expect(await isLoaded('Date of the accident')).toBe(false);
});

test.each(documentScreens)(
  '$kind is filled, printed, edited and copied',
  async ({ kind, label, titleOf, actionPrefix }) => {
    // Of a kind with several types, the first.
    const name = titleOf?.(typesOf(kind)!.keys[0]!) ?? label.french;
    const form = await loadForm(kind);
    const fields = everyField(form.fields);
    const acts = form.fields.find(({ item }) => item?.acts)?.item?.acts;
    await click('[aria-keyshortcuts=F3]');
    // A submenu opens only under the mouse.
    if (titleOf && !actionPrefix)
      await page.locator(`xpath///*[@role="menuitem"][contains(., "${label.french}")]`).click();
    await menuItem(name);
    await formIsOpen();
    if (acts) {
      // Enter ticks the act, and the button leads on to its card, whose fields are awaited before
      // the filling starts.
      await page.keyboard.type(`${actCodes.find((code) => acts.code.test(code))}\n`);
      await click('button[type=submit]:enabled', 'Suivant');
      await until('fieldset [data-field]');
    }
    // The function is sent to the page as text and can use nothing from this module, so the texts
    // to type go along as an argument.
    await page.evaluate(
      fillEveryField,
      Object.fromEntries(fields.map(([name, field]) => [name, typedInto(field)])),
    );
    const filled = await shownValues();
    const prefix = numberPrefixOf(kind);
    async function print(id: number) {
      await finishWith('Imprimer');
      const paper = (await printer.sheets()).join(' ').toLowerCase();
      // The space after the number keeps document 1 from passing for 12. Case is dropped on both
      // sides, so capitals on the paper make no difference.
      if (prefix) expect(paper).toContain(`0${prefix}${id} `.toLowerCase());
      return paper;
    }
    const paper = await print(1);
    // Looked for only when a field has kept the text as typed.
    if (filled.some(({ value }) => value === TEXT)) expect(paper).toContain(TEXT.toLowerCase());
    // The request for stimulants prints no date.
    if (kind !== 'demandesRitalinInitiale' && fields.some(([, { type }]) => type === 'issued'))
      expect(paper.replace(/\W/g, '')).toContain(DAY.replace(/\W/g, ''));

    await reopen(name, 'Modifier');
    expect(await shownValues()).toEqual(filled);
    const edited = filled.find(({ value }) => value === TEXT);
    if (edited) {
      // This changes the entry within filled itself, so the copy further down is expected to show
      // the edited text.
      edited.value = 'Revu';
      await retype(`[data-field="${edited.name}"]`, edited.value);
    }
    await finishWith('Enregistrer sans imprimer');

    await reopen(name, 'Copier');
    // Fields marked as fresh start anew in a copy and are left out on both sides. Those in a
    // repeated group are matched by the name of the first card.
    const fresh = fields.filter(([, { isFresh }]) => isFresh).map(([name]) => name);
    const kept = (values: typeof filled) =>
      values.filter(({ name }) => !fresh.includes(name.replace(/\.\d+\./, '.0.')));
    expect(kept(await shownValues())).toEqual(kept(filled));
    if (['certDriving', 'certMaternite'].includes(kind))
      await until('form p', { words: `Repris du document du ${DAY}` });
    // An edit added no row, so the copy is the second.
    if (prefix) {
      await retype('[data-issued]', DAY);
      await print(2);
    } else {
      await page.keyboard.press('Escape');
      await formIsClosed();
    }
  },
);

test('a document that is saved as a PDF and printed at the same moment is stored once', async () => {
  // Saving as a PDF would start a download; the browser is told to refuse it.
  await (await page.createCDPSession()).send('Page.setDownloadBehavior', { behavior: 'deny' });
  // Only the rows near the view are drawn, and newer documents stand before this one.
  await page.setViewport({ width: 1280, height: 3000 });
  const db = new Database(join(application.data, 'multi-corvan-tide', '90000001', 'db.db'));
  // Counts in the doctor's database itself, since the history could hide a second row.
  const count = () => db.get<{ count: number }>`SELECT count(*) count FROM ordonnance_dietetique`!.count;
  const before = count();
  await reopen('Diététique', 'Copier');
  await click('button[type=submit]:enabled', 'Aperçu');
  await until('[role=dialog] button:enabled', { words: 'Enregistrer en PDF' });
  // Both clicks fall into one task of the page, so the second comes before the first can have
  // stored anything.
  await page.$$eval('[role=dialog] button', (buttons) => {
    for (const button of buttons) if (/Imprimer|en PDF/.test(button.textContent)) button.click();
  });
  await formIsClosed();
  expect(count()).toBe(before + 1);

  // A PDF alone stores it too. Closing the print step then ends the form, without a question.
  await reopen('Diététique', 'Copier');
  // Makes the copy differ from its source, so that a form not yet stored would have something to
  // lose on closing.
  await retype('[data-field=remarques]', 'Pour la patiente');
  await click('button[type=submit]:enabled', 'Aperçu');
  await click('[role=dialog] button:enabled', 'Enregistrer en PDF');
  await until('[role=dialog] [role=status]', { words: 'enregistré dans le dossier' });
  // The button must have finished its work before Escape is pressed.
  await until('[role=dialog] button:not([data-loading])', { words: 'Enregistrer en PDF' });
  await page.keyboard.press('Escape');
  await formIsClosed();
  expect(count()).toBe(before + 2);

  // Whoever cancels the system's own dialog still needs the paper, and prints it again without a second document.
  const choosePrinter = async (shown: string, wanted: string) => {
    await click(`[role=dialog] input[value="${shown}"]`);
    await click('[role=option]', wanted);
    await until(`[role=dialog] input[value="${wanted}"]`);
  };
  const [usual, system] = ['Imprimante par défaut', 'Choisir à l’impression'] as const;
  await reopen('Diététique', 'Copier');
  await click('button[type=submit]:enabled', 'Aperçu');
  await choosePrinter(usual, system);
  await click('[role=dialog] button:enabled', 'Imprimer');
  await until('[role=dialog] button:focus', { words: 'Terminé' });
  await click('[role=dialog] button:enabled', 'Imprimer de nouveau');
  await until('[role=dialog] button:focus', { words: 'Terminé' });
  await choosePrinter(system, usual);
  await click('[role=dialog] button:enabled', 'Terminé');
  await formIsClosed();
  // Two printings, but one document more.
  expect(count()).toBe(before + 3);
  db.close();
});

test('going back to the list of acts keeps the filled cards, and adds those of newly ticked acts', async () => {
  await click('[aria-keyshortcuts=F3]');
  await menuItem('Diététique');
  await formIsOpen();
  // The first Enter ticks the act found, the second goes on to the cards.
  await page.keyboard.type('zd13\n\n');
  await until('fieldset [data-field]');
  // Any number but the 1 that a new card shows, so that a card made anew would be noticed.
  await retype('[data-field="actes.0.nombre"]', '4');
  await click('button', 'Retour');
  await until('[data-field=actes]:focus');
  await page.keyboard.type('bilan\n\n');
  await until('fieldset [data-field]');
  const cards = await page.$$eval('fieldset', (cards) =>
    cards.map((card) => [card.querySelector('legend')!.textContent, card.querySelector('input')!.value]),
  );
  // ZD11 was ticked later but stands first, so the 4 had to move with its act from the first card
  // to the second.
  expect(cards).toEqual([
    ['Acte 1 — ZD11', '1'],
    ['Acte 2 — ZD13', '4'],
  ]);
});
