/*
 * Lets two people work on the same data at once, one at the server and one at a workstation
 * connected to it, and checks that neither overwrites the other unseen. Changes to different parts
 * are merged, while different changes to the same part lead to a question or a notice. Both
 * applications run for the whole file on data that is seeded once, so what one test stores is
 * still in the record for the next.
 */
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { DoctorCode } from '#backend/core/data/doctor-code.ts';
import { closeAllDatabases, openDoctorDatabase } from '#backend/db/doctor-databases.ts';
import { insertMedicationsList } from '#backend/prescriptions/prescriptions.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import type { Application } from './application.ts';
import { loseAnswerTo } from './lose-answer.ts';
import { served, startServer, startWorkstation } from './practice.ts';

let server: Application;
let workstation: Application;

beforeAll(async () => {
  // The port is settled before either side starts, because the server listens on it and the
  // workstation has to know where to connect.
  const port = await freePort();
  server = await startServer(port, async (data) => {
    const db = openDoctorDatabase(served.code, join(data, 'multi-corvan-tide', served.code));
    // The entries are dated 4, 5 and 6 March. The tests find the visit and the prescription by
    // their day, and the imaging request by its kind.
    db.run`INSERT INTO consultation_data (patient_id, data, created_at)
      VALUES (1, ${JSON.stringify({ 1: 'Toux\nFièvre' })}, '2026-03-04 10:00:00')`;
    db.run`INSERT INTO imagerie_medicale (patient_id, examen, information, created_at)
      VALUES (1, 'Radio du genou', '{}', '2026-03-05 10:00:00')`;
    const medicationBlocks = [
      { line1: 'Sirop de lierre', line2: '3 par jour' },
      { line1: 'Miel de thym', line2: '1 le soir' },
    ];
    insertMedicationsList({ db, doctor: served.code as DoctorCode }, 1, {
      created_at: '2026-03-06 10:00:00',
      medicationBlocks,
    });
    db.script(`INSERT INTO files (name, type, source) VALUES ('lettre.pdf', 'pdf', 'scan');
      INSERT INTO notifications (file_id) SELECT id FROM files`);
    closeAllDatabases();
  });
  workstation = await startWorkstation(port);
});
afterAll(async () => {
  // When the setup fails halfway, one or both variables are still unset, hence the optional calls.
  // The workstation goes first, while its server is still there.
  await workstation?.stop();
  await server?.stop();
});

/** The same record at the server and at a workstation. */
const openRecords = () =>
  Promise.all(
    [server, workstation].map(async (computer) => {
      const page = await computer.openPage('/patients/patient-search');
      // Only one window can really have the focus, yet both people type at the same time. With the
      // emulation each page behaves as if it were in front, so the waits for :focus succeed in
      // both.
      await page.emulateFocusedPage(true);
      await page.keyboard.type('muller');
      await page.keyboard.press('Enter');
      await page.waitForSelector('textarea:focus');
      return page;
    }),
  ) as Promise<[Page, Page]>;

const visitField = '[role=dialog] textarea';

async function editVisit(page: Page): Promise<void> {
  await page.locator('button[aria-label$="04/03/2026"]').click();
  await page.locator('[role=menuitem] ::-p-text(Modifier)').click();
  await page.waitForSelector(visitField);
}

async function save(page: Page, text: string): Promise<void> {
  // Replaces the whole text, so callers pass the visit in full, as this person would leave it.
  await page.locator(visitField).fill(text);
  await page.keyboard.down('Control');
  await page.keyboard.press('Enter');
  await page.keyboard.up('Control');
}

const closed = (page: Page) => page.waitForSelector('[role=dialog]', { hidden: true });

test('two people correct one visit: both texts are there, or the second one sees both', async () => {
  const [here, there] = await openRecords();

  // Both forms open on the same text before anyone saves. That makes the second save start from an
  // outdated version, which is the case to be tested.
  await Promise.all([editVisit(here), editVisit(there)]);
  await save(here, 'Toux grasse\nFièvre');
  await closed(here);
  // The merge goes by lines. From "Toux" and "Fièvre", one person has changed the first line to
  // "Toux grasse" and the other the second to "Fièvre 39". No line was changed by both, so the
  // form closes without a question and each window shows the other's words.
  await save(there, 'Toux\nFièvre 39');
  await closed(there);
  await here.waitForSelector('ol[aria-label=Historique] ::-p-text(Fièvre 39)');
  await there.waitForSelector('ol[aria-label=Historique] ::-p-text(Toux grasse)');

  await Promise.all([editVisit(here), editVisit(there)]);
  await save(here, 'Toux grasse\nFièvre 40');
  await closed(here);
  // Now both have changed the same line, "Fièvre 39", into "Fièvre 40" and "Plus de fièvre", so
  // the form has to stay open and show the two versions.
  await save(there, 'Toux grasse\nPlus de fièvre');
  await there.waitForSelector('::-p-text(Modifié entre-temps)');
  const versions = await there.$eval('[role=radiogroup]', (group) => group.textContent);
  for (const text of ['Toux grasse\nFièvre 40', 'Toux grasse\nPlus de fièvre'])
    expect(versions).toContain(text);
  // Enter takes the answer that is already selected. It keeps both texts, as the search in the
  // history then shows.
  await there.keyboard.press('Enter');
  await closed(there);
  for (const text of ['Fièvre 40', 'Plus de fièvre'])
    await here.waitForSelector(`ol[aria-label=Historique] ::-p-text(${text})`);
});

test('two people edit one imaging request: the form follows, and asks only about what both changed', async () => {
  const [here, there] = await openRecords();
  const examination = '[data-field=examen]';
  const open = async (page: Page) => {
    await page.locator('button[aria-label$="Imagerie médicale"]').click();
    await page.locator('[role=menuitem] ::-p-text(Modifier)').click();
    await page.waitForSelector(`${examination}:focus`);
  };
  const store = (page: Page) =>
    page.locator('[role=dialog] button ::-p-text(Enregistrer sans imprimer)').click();
  const formIsClosed = (page: Page) => page.waitForSelector(examination, { hidden: true });
  // The preview is a document of its own inside a frame, so its source is searched instead of the
  // page. The text is handed over as an argument because the function runs in the browser, where
  // the test's variables don't exist.
  const sheet = (page: Page, text: string) =>
    page.waitForFunction(
      (text) => document.querySelector<HTMLIFrameElement>('[role=dialog] iframe')?.srcdoc.includes(text),
      {},
      text,
    );

  await Promise.all([open(here), open(there)]);
  await there.locator(examination).fill('IRM du genou');
  // Nothing has been stored yet, so the new text outlives the reload only if the form keeps a
  // draft.
  await there.reload();
  await here.locator('[data-field=isPregnant]').click();
  await here.locator('button ::-p-text(Aperçu)').click();
  await store(here);
  await formIsClosed(here);
  // The open form takes over the box that the other person has stored, while the examination,
  // changed only here, stays as it was typed.
  await there.waitForSelector('[data-field=isPregnant]:checked');
  await there.waitForFunction(
    (field) => document.querySelector<HTMLTextAreaElement>(field)?.value === 'IRM du genou',
    {},
    examination,
  );
  // Opened before the other form is stored, so both start from "Radio du genou" and change it to
  // different things.
  await open(here);
  await here.locator(examination).fill('Scanner du genou');
  await there.locator('button ::-p-text(Aperçu)').click();
  await sheet(there, 'IRM du genou');
  // What is found in the record after a lost answer is one's own.
  await loseAnswerTo(there, 'update-imagerie-medicale');
  await store(there);
  await there.waitForSelector('[role=dialog] [role=alert] ::-p-text(ne répond pas)');
  await there.waitForSelector('::-p-text(Si cela dure)', { hidden: true });
  // The first attempt has already written the request. The second has to close the form without
  // asking, although the record no longer is what the form started from.
  await store(there);
  await formIsClosed(there);

  await here.locator('button ::-p-text(Aperçu)').click();
  await store(here);
  await here.waitForSelector('::-p-text(Modifié entre-temps)');
  await here.locator('::-p-text(Garder l’autre version)').click();
  await here.locator('[role=dialog] button ::-p-text(Enregistrer)').click();
  // Taking the other version changes what would be printed. The form therefore asks for another
  // look and shows the new sheet, and only the next click stores it.
  await here.waitForSelector('[role=alert] ::-p-text(relisez)');
  await sheet(here, 'IRM du genou');
  await store(here);
  await formIsClosed(here);
  await here.waitForSelector('ol[aria-label=Historique] ::-p-text(IRM du genou)');
});

test('two people correct one prescription: both changes are there, and a dose that both changed is asked', async () => {
  const [here, there] = await openRecords();
  const edit = async (page: Page) => {
    await page.locator('button[aria-label*="06/03/2026"]').click();
    await page.locator('[role=menuitem] ::-p-text(Modifier)').click();
    await page.waitForSelector('[role=dialog] [aria-label="Ajouter un médicament"]');
  };
  // Names and doses come in page order as one flat list, name, dose, name, dose, with an empty
  // string for a missing dose.
  const fields = (page: Page) =>
    page.$$eval('[role=dialog] [aria-label=Médicament], [role=dialog] [aria-label=Posologie]', (all) =>
      all.map((field) => (field as HTMLInputElement).value),
    );
  const press = (page: Page, button: string) =>
    page.locator(`[role=dialog] button ::-p-text(${button})`).click();
  // The first line break leads from the name to the dose, and the second one ends the line.
  const add = async (page: Page, name: string, dose: string) => {
    await page.focus('[role=dialog] [aria-label="Ajouter un médicament"]');
    await page.keyboard.type(`${name}\n${dose}\n`);
  };
  const inHistory = (page: Page, text: string) =>
    page.waitForSelector(`ol[aria-label=Historique] ::-p-text(${text})`);
  // The first match gets the focus, so this is the dose of "Sirop de lierre". It is selected as a
  // whole, so that typing replaces it.
  const changeDose = async (page: Page, dose: string) => {
    await page.focus('[role=dialog] [aria-label=Posologie]');
    await page.keyboard.down('Control');
    await page.keyboard.press('a');
    await page.keyboard.up('Control');
    await page.keyboard.type(dose);
  };

  await Promise.all([edit(here), edit(there)]);
  await changeDose(here, '2 par jour');
  await add(here, 'Tisane de tilleul', '1 tasse');
  await press(here, 'Enregistrer');
  await closed(here);
  await add(there, 'Tisane de tilleul', '2 tasses');
  await press(there, 'Enregistrer');
  // Nobody has read the whole list yet.
  await there.waitForSelector('[role=alert] ::-p-text(Prescrit deux fois)');
  const both = [
    ...['Sirop de lierre', '2 par jour'],
    ...['Miel de thym', '1 le soir'],
    ...['Tisane de tilleul', '1 tasse'],
  ];
  // The new dose and the first "Tisane de tilleul" have come from the other window. The same
  // medicine with another dose isn't taken for the same line, so this person's own entry follows
  // as the fourth.
  expect(await fields(there)).toEqual([...both, 'Tisane de tilleul', '2 tasses']);
  await there.focus('[role=dialog] :nth-child(4) > [aria-label=Posologie]');
  await there.locator('[role=dialog] :nth-child(4) > [aria-label="Retirer cette ligne"]').click();
  await add(there, 'Huile de pin', '');
  await loseAnswerTo(there, 'update-medications-list');
  await press(there, 'Enregistrer');
  await there.waitForSelector('[role=alert] ::-p-text(ne répond pas)');
  await press(there, 'Enregistrer');
  await closed(there);
  await inHistory(here, 'Huile de pin');

  await Promise.all([edit(here), edit(there)]);
  // A single "Huile de pin" proves that saving again after the lost answer hasn't added it twice.
  expect(await fields(here)).toEqual([...both, 'Huile de pin', '']);
  await changeDose(here, '4 par jour');
  await press(here, 'Enregistrer');
  await closed(here);
  await changeDose(there, '1 par jour');
  await press(there, 'Enregistrer');
  await there.waitForSelector('[role=radiogroup]');
  // Both started from "2 par jour", and one wrote 4, the other 1. There are two versions to choose
  // from.
  expect(await there.$$eval('[role=radiogroup] input[type=radio]', ({ length }) => length)).toBe(2);
  await there.locator('::-p-text(Garder l’autre version)').click();
  // The prescription form is a dialog as well, so the one with the question is picked by its
  // content.
  await there.locator('[role=dialog]:has([role=radiogroup]) button[type=submit]').click();
  await there.waitForSelector('[role=radiogroup]', { hidden: true });
  await there.waitForSelector('[role=alert] ::-p-text(relisez)');
  await press(there, 'Enregistrer');
  await closed(there);
  await inHistory(there, '4 par jour');
});

test('two people write today’s visit and a prescription at once, and no word of either is lost', async () => {
  const [here, there] = await openRecords();
  // Asks by timer, because the default of once per animation frame can stall in a window that
  // isn't being painted.
  const says = (page: Page, field: string, text: string) =>
    page.waitForFunction(
      (selector, wanted) => document.querySelector<HTMLTextAreaElement>(selector)?.value === wanted,
      { polling: 100 },
      field,
      text,
    );
  const visit = 'textarea:focus';
  await here.keyboard.type('Toux');
  // The draft has to be stored before the other person begins, so that "Fièvre" joins it as a
  // second line instead of racing with it.
  await here.waitForSelector('::-p-text(Brouillon conservé)');
  await there.keyboard.type('Fièvre');
  await says(there, visit, 'Toux\nFièvre');
  await there.keyboard.type(' 39');
  await here.keyboard.type(' grasse');
  await says(here, visit, 'Toux grasse\nFièvre 39');
  // The caret has to stay behind this person's own words when the other's arrive. If it moved to
  // the end of the field, "depuis hier" would land after "Fièvre 39".
  await here.keyboard.type(' depuis hier');
  await says(here, visit, 'Toux grasse depuis hier\nFièvre 39');

  // The empty field for the next medicine is left out.
  const medicines = (page: Page) =>
    page.$$eval(
      '[data-current] :is([aria-label=Médicament], [aria-label="Ajouter un médicament"])',
      (names) => names.map((name) => (name as HTMLTextAreaElement).value).filter(Boolean),
    );
  for (const [page, name] of [
    [here, 'Tisane de thym'],
    [there, 'Miel de forêt'],
  ] as const) {
    await page.locator('[aria-label="Ajouter un médicament"]').click();
    await page.keyboard.type(name);
    // Gives each name time to be stored and to reach the other window before the next one is typed
    // there.
    await new Promise((resolve) => setTimeout(resolve, 1000));
  }
  expect(await medicines(there)).toEqual(['Tisane de thym', 'Miel de forêt']);

  // The other window reads the drafts again once the record has changed.
  for (const key of ['Control', 's'] as const) await here.keyboard.down(key);
  for (const key of ['s', 'Control'] as const) await here.keyboard.up(key);
  await there.waitForSelector('ol[aria-label=Historique] ::-p-text(depuis hier)');
  await there.waitForFunction(() =>
    [...document.querySelectorAll<HTMLTextAreaElement>('[data-first-field] textarea')].every(
      ({ value }) => !value,
    ),
  );
  // Saving the visit has emptied its field, but the medicines are a separate draft and have to
  // stay.
  await expect.poll(() => medicines(here)).toEqual(['Tisane de thym', 'Miel de forêt']);

  // What one window prescribes leaves the other's composer, except a line that was changed there since.
  await here.locator('button[title="Ctrl+P"]').click();
  await here.waitForSelector('[role=dialog] iframe');
  await there.locator('[aria-label="Ajouter un médicament"]').click();
  await there.keyboard.type(' et thym');
  await expect.poll(() => medicines(there)).toEqual(['Tisane de thym', 'Miel de forêt et thym']);
  // Typing announces nothing: the printing window only sees the line if its draft is stored by then.
  await new Promise((resolve) => setTimeout(resolve, 1000));
  await here.locator('[role=dialog] ::-p-text(Enregistrer sans imprimer)').click();
  await here.waitForSelector('[role=dialog]', { hidden: true });
  // The sheet was made with "Tisane de thym" and "Miel de forêt". The first leaves both windows,
  // but the second has become "Miel de forêt et thym" since, so it is no longer the line that was
  // prescribed and stays.
  await expect.poll(() => medicines(there)).toEqual(['Miel de forêt et thym']);
  await expect.poll(() => medicines(here)).toEqual(['Miel de forêt et thym']);
});

test('two people file one new document with different patients: the second one hears of it', async () => {
  const [quick, slow] = (await Promise.all(
    [server, workstation].map(async (computer) => {
      const page = await computer.openPage('/notifications');
      await page.emulateFocusedPage(true);
      return page;
    }),
  )) as [Page, Page];
  // Both get as far as the open suggestion and neither confirms yet, so the slower person has
  // chosen while the document was still unfiled.
  for (const [page, name] of [
    [slow, 'Thill'],
    [quick, 'Muller'],
  ] as const) {
    await page.locator('button[aria-label="Choisir le patient"]').click();
    await page.waitForSelector('input[aria-label="Choisir le patient"]:focus');
    await page.keyboard.type(name);
    await page.waitForSelector(`[role=option] ::-p-text(${name})`);
  }
  await quick.keyboard.press('Enter');
  // The slower window already shows the document as filed while its own suggestion is still open.
  // Enter must then bring the notice instead of moving the document to Thill, and the row has to
  // go on showing Muller.
  await slow.waitForSelector('button[aria-label="Ouvrir le dossier"]');
  await slow.keyboard.press('Enter');
  await slow.waitForSelector('::-p-text(Quelqu’un vient de classer ce document)');
  await slow.waitForSelector('td ::-p-text(Muller)');
});
