/*
 * Drives the history and the notes of a patient's record in a real browser, with one window or
 * with two that work on the same patient. One application and its seeded databases serve all the
 * tests, so a later test starts from what an earlier one stored. Pages are opened through
 * openRecord, and most expectations poll, because rows and notes arrive some time after the action
 * that caused them. Lost and delayed answers are arranged on a page before the request they
 * concern is sent.
 */
import { join } from 'node:path';
import type { KeyInput, Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeAllDatabases, ensureDoctorDatabase } from '#backend/db/doctor-databases.ts';
import { testMigrationContext } from '#backend/db/testing.ts';
import { writeCard } from '#backend/patients/cards/card.ts';
import { withCheckDigits } from '#shared/patients/matricule.ts';
import { type Application, addDoctor, startApplication } from './application.ts';
import { delayAnswersTo, loseAnswerTo } from './lose-answer.ts';

let application: Application;
beforeAll(async () => {
  application = await startApplication((data) => {
    // Both doctors are added at once, but map returns functions, so each database is opened and
    // filled with its two patients only when its script is about to run.
    const [own, colleague] = [addDoctor(data), addDoctor(data, '90000002', 'Dr Paul Kremer')].map((code) => {
      return () => {
        const db = ensureDoctorDatabase(code, join(data, 'multi-corvan-tide', code), testMigrationContext);
        writeCard(db, null, { surname: 'Müller', name: 'Jean', matricule: '1893120105732' });
        writeCard(db, null, { surname: 'Faber', name: 'Anne', matricule: withCheckDigits('19850714123') });
        return db;
      };
    });
    // Müller is patient 1 and Faber patient 2. Of the thirty generated visits, days 1 to 3 go to
    // Roth and days 4 to 30 to Weis, which makes 3 and 27, and Faber gets a copy of the 27. The
    // row counts expected further down rest on these numbers. Section 3 is switched off and
    // section 999 has no type, so that both cases occur in one visit.
    own!().script(`
      UPDATE consultation_data_types SET is_active = 0 WHERE id = 3;
      INSERT INTO consultation_data (patient_id, data, created_at) VALUES
        (1, '{"1":"Entorse de la cheville","3":"Rubrique éteinte","999":"Rubrique inconnue"}', '2025-03-04 10:00:00'),
        (1, '{"1":"Vaccin"}', '2025-09-01 09:00:00');
      INSERT INTO patient_memos (patient_id, text, created_at, updated_at) VALUES
        (1, 'Première', '2025-01-02 09:00:00', '2025-01-02 09:00:00'),
        (1, 'Seconde', '2025-01-01 09:00:00', '2025-01-01 09:00:00');
      INSERT INTO patients (id, title, surname, name, matricule, address) VALUES
        (50, '', 'Weis', 'Lou', '', ''), (51, '', 'Roth', 'Zoé', '1', '');
      WITH RECURSIVE visits(day) AS (SELECT 1 UNION SELECT day + 1 FROM visits WHERE day < 30)
        INSERT INTO consultation_data (patient_id, data, created_at)
        SELECT CASE WHEN day < 4 THEN 51 ELSE 50 END, json_object('1', 'Visite ' || day),
          datetime('now', -day || ' days') FROM visits;
      INSERT INTO consultation_data (patient_id, data, created_at)
        SELECT 2, data, created_at FROM consultation_data WHERE patient_id = 50;`);
    // Müller's visit here falls between his two own ones. Faber's is dated now and so is newer
    // than her 27 others.
    colleague!().script(`INSERT INTO consultation_data (patient_id, data, created_at)
      VALUES (1, '{"1":"Otite"}', '2025-06-01 09:00:00'), (2, '{"1":"Otite"}', datetime('now'))`);
    closeAllDatabases();
  });
});
afterAll(() => application.stop());

/**
 * All keys go down before the first is released, so several keys act as one shortcut, such as
 * Control and Enter.
 */
async function press(page: Page, ...keys: KeyInput[]): Promise<void> {
  for (const key of keys) await page.keyboard.down(key);
  for (const key of keys) await page.keyboard.up(key);
}

const rowsOf = (page: Page) =>
  page.$$eval('ol[aria-label=Historique] li', (rows) => rows.map((row) => row.textContent));
/**
 * The number and the order of the rows count as well, while each text has to be just a part of its
 * row.
 */
const expectRows = (page: Page, ...texts: string[]) =>
  expect.poll(() => rowsOf(page)).toEqual(texts.map((text) => expect.stringContaining(text)));
const choose = (page: Page, entry: string) => page.locator(`[role=menuitem] ::-p-text(${entry})`).click();

/**
 * The name is typed into whatever has the focus when the search page opens. prepare runs before
 * that, early enough to delay requests that the record will send.
 */
async function openRecord(name = 'müller', prepare?: (page: Page) => unknown): Promise<Page> {
  const page = await application.openPage('/patients/patient-search');
  await prepare?.(page);
  await page.keyboard.type(name);
  await page.keyboard.press('Enter');
  await page.waitForSelector('textarea:focus');
  return page;
}

test('a past visit is found by a word, corrected and deleted, and a colleague’s is read-only', async () => {
  const page = await openRecord();
  await expectRows(page, 'Vaccin', 'Dr Paul Kremer', 'Rubrique éteinte');
  await page.locator('[data-colleague] button').click();
  await page.waitForSelector('[role=menuitem]');
  // The menu of an own visit offers both Modifier and Supprimer, as used below.
  expect(await page.$$eval('[role=menuitem]', (entries) => entries.length)).toBe(1);
  await press(page, 'Escape');

  await page.select('[aria-label=Catégorie]', 'consultation:3');
  // The category narrows the row as well as the list: the same visit's 'Entorse de la cheville'
  // belongs to another section and isn't shown.
  await expect.poll(() => rowsOf(page)).toEqual(['04/03/2025Diagnostic\u00a0: Rubrique éteinte']);
  await page.select('[aria-label=Catégorie]', 'Tout');

  await press(page, 'Control', 'f');
  await page.keyboard.type('CHEVILLE');
  await expectRows(page, 'Entorse');
  expect(await page.$eval('mark', (mark) => mark.textContent)).toBe('cheville');
  // The keyboard leads from the search field to the menu of the visit that was found.
  for (const key of ['Tab', 'Tab', 'Enter'] as const) await press(page, key);
  await choose(page, 'Modifier');
  await page.locator('[role=dialog] ::-p-text(Entorse de la cheville)').fill('Fracture de la cheville');
  await press(page, 'Control', 'Enter');
  await expectRows(page, 'Fracture');
  const db = ensureDoctorDatabase(
    '90000001',
    join(application.data, 'multi-corvan-tide', '90000001'),
    testMigrationContext,
  );
  // The correction went through a form that replaced one section. The section without a type and
  // the date of the visit must survive it.
  expect(db.get`SELECT data ->> '999' AS unknown, created_at FROM consultation_data WHERE id = 1`).toEqual({
    unknown: 'Rubrique inconnue',
    created_at: '2025-03-04 10:00:00',
  });
  closeAllDatabases();

  await page.waitForSelector('[role=dialog]', { hidden: true });
  // The visit of 01/09/2025 doesn't contain the word, so it can't be reached until the search is
  // closed.
  await page.locator('::-p-aria(Fermer la recherche)').click();
  await page.locator('button[aria-label$="01/09/2025"]').click();
  await choose(page, 'Supprimer');
  await page.locator('[role=dialog] button ::-p-text(Supprimer)').click();
  await expectRows(page, 'Otite', 'Fracture');
  await page.close();
});

test('saving one note keeps what was typed in another', async () => {
  const page = await openRecord();
  await page.locator('::-p-aria([name="Notes"][role="button"])').click();
  await page.locator('[role=dialog] textarea::-p-text(Seconde)').fill('Seconde, en cours');
  await page.locator('[role=dialog] textarea::-p-text(Première)').fill('Première, corrigée');
  await page.locator('[role=dialog] button ::-p-text(Enregistrer)').click();
  await page.waitForSelector('::-p-text(Aujourd’hui)');
  const texts = await page.$$eval('[role=dialog] textarea', (fields) => fields.map(({ value }) => value));
  // The empty field is the place for a new note. The second text was never saved and has to
  // outlast the refresh that follows the save of the other.
  expect(texts).toEqual(['', 'Première, corrigée', 'Seconde, en cours']);
});

test('two windows change one note: both changes stay, and where they differ the second person chooses', async () => {
  const [one, other] = [await openRecord(), await openRecord()];
  const noteOf = (page: Page) =>
    page.$$eval('[role=dialog] textarea[aria-label="Texte de la note"]', ([note]) => note!.value);
  const type = async (page: Page, text: string) =>
    page.locator('[role=dialog] textarea[aria-label="Texte de la note"]').fill(text);
  const saveButton = '[role=dialog] button ::-p-text(Enregistrer)';
  const save = (page: Page) => page.locator(saveButton).click();
  // The button goes away once nothing is left to save, which serves as the sign that the server
  // has answered.
  const isSaved = (page: Page) => page.waitForSelector(saveButton, { hidden: true });
  for (const page of [one, other]) {
    await page.bringToFront();
    await page.locator('::-p-aria([name="Notes"][role="button"])').click();
  }
  // Read from the page and not written out, because the test before has changed this note.
  const start = await noteOf(other);
  await type(other, `${start}\nAppeler son fils`);
  await one.bringToFront();
  await type(one, 'Allergie');
  await save(one);
  await isSaved(one);
  await other.bringToFront();
  await save(other);
  // Both windows began with the same text. One replaced it by 'Allergie', the other added a line
  // below, so the changes don't touch and are merged without a question.
  await expect.poll(() => noteOf(one)).toBe('Allergie\nAppeler son fils');
  expect(await noteOf(other)).toBe('Allergie\nAppeler son fils');

  // Now both windows change the first line, 'Allergie', in different ways, which can't be merged.
  await type(other, 'Allergie au latex\nAppeler son fils');
  await one.bringToFront();
  await type(one, 'Allergie aux noix\nAppeler son fils');
  await save(one);
  await isSaved(one);
  await other.bringToFront();
  // Her version doesn't come under the hands of who types the former text on the way to another one.
  await type(other, 'Allergie\nAppeler son fils');
  // For a moment the field equals the text that both windows started from, although 'Allergie aux
  // noix' is already stored.
  expect(await noteOf(other)).toBe('Allergie\nAppeler son fils');
  await type(other, 'Allergie au latex\nAppeler son fils');
  await save(other);
  await other.locator('[role=dialog] ::-p-text(Garder ma version)').click();
  await other.locator('[role=dialog] form button[type=submit] ::-p-text(Enregistrer)').click();
  await expect.poll(() => noteOf(one)).toBe('Allergie au latex\nAppeler son fils');

  // The chosen version stays when the save is repeated after a lost answer.
  await type(other, 'Allergie au soja');
  await one.bringToFront();
  await type(one, 'Allergie au lait');
  await save(one);
  await isSaved(one);
  await other.bringToFront();
  await save(other);
  await other.locator('[role=dialog] ::-p-text(Garder l’autre version)').click();
  // Has to be in place before the form is submitted, as it concerns the answer to that request.
  await loseAnswerTo(other, 'update-memo');
  await other.locator('[role=dialog] form button[type=submit] ::-p-text(Enregistrer)').click();
  await other.waitForSelector('[role=alert] ::-p-text(ne répond pas)');
  // The repeat must keep the decision: starting again from 'Allergie au soja' would ask once more
  // or store the wrong text.
  await save(other);
  await isSaved(other);
  expect(await noteOf(one)).toBe('Allergie au lait');

  // So does what was merged without a question.
  await type(other, 'Allergie au lait\nAppeler sa fille');
  await one.bringToFront();
  await type(one, 'Allergie aux œufs');
  await save(one);
  await isSaved(one);
  await other.bringToFront();
  await loseAnswerTo(other, 'update-memo');
  await save(other);
  await other.waitForSelector('[role=alert] ::-p-text(ne répond pas)');
  await save(other);
  await isSaved(other);
  // The first line comes from one window and the second from the other, and the repeated save
  // hasn't added the line twice.
  expect(await noteOf(one)).toBe('Allergie aux œufs\nAppeler sa fille');

  // What is typed in a note that somebody deletes stays, and can be stored as a new one.
  await type(other, 'Rappeler mardi');
  await one.bringToFront();
  await one.locator('[role=dialog] ::-p-aria(Supprimer la note)').click();
  // The confirmation opens on top of the notes, so it is the last dialog.
  await one.locator('[role=dialog]:last-of-type button ::-p-text(Supprimer la note)').click();
  await expect.poll(() => noteOf(one)).not.toContain('Allergie');
  await other.bringToFront();
  await save(other);
  await expect.poll(() => noteOf(one)).toBe('Rappeler mardi');
});

// The counts include the visit that comes in: 27 and 1 for Weis, 3 and 1 for Roth.
test.each([
  ['long', 'weis', 28],
  ['short', 'roth', 4],
])('a visit that comes in pushes no row of a %s history away under the pointer', async (_, name, count) => {
  const other = await openRecord(name);
  // Also while the colleagues are awaited.
  const page = await openRecord(name, (page) => delayAnswersTo(page, 'get-colleagues-history'));
  const aimed = await page.waitForSelector('ol[aria-label=Historique] li[data-index="2"]');
  const top = () => aimed!.evaluate((row) => row.getBoundingClientRect().top);
  const before = await top();
  await aimed!.hover();
  await other.bringToFront();
  await other.keyboard.type('Toux');
  await press(other, 'Control', 's');
  await page.bringToFront();
  // The size of the list tells that the visit has arrived, even while the rows under the pointer
  // are held in place.
  await page.waitForSelector(`ol[aria-label=Historique] li[aria-setsize="${count}"]`);
  expect(await top()).toBe(before);
  // Leaving the list with the pointer lets the new row in, which pushes the others down.
  await page.mouse.move(5, 5);
  await page.waitForSelector('ol[aria-label=Historique] ::-p-text(Toux)');
  expect(await top()).toBeGreaterThan(before);
});

test.each([
  ['moves down with the others', false],
  ['stays if somebody has clicked there', true],
])('when a colleague’s newest visit comes late, the row under the pointer %s', async (_, isClicked) => {
  // Does nothing until the page is prepared, then lets the delayed answer through.
  let release = async () => {};
  const page = await openRecord('faber', async (page) => {
    release = await delayAnswersTo(page, 'get-colleagues-history');
  });
  const aimed = await page.waitForSelector('ol[aria-label=Historique] li[data-index="2"]');
  const top = () => aimed!.evaluate((row) => row.getBoundingClientRect().top);
  const before = await top();
  await aimed!.hover();
  // The button is pressed where the pointer already rests, without looking for the row again.
  if (isClicked) await page.mouse.down();
  if (isClicked) await page.mouse.up();
  await release();
  await page.waitForSelector('ol[aria-label=Historique] li[aria-setsize="28"]');
  // Here hovering alone doesn't hold the rows, unlike with a visit that comes in later; it takes a
  // click.
  if (isClicked) expect(await top()).toBe(before);
  else {
    expect(await top()).toBeGreaterThan(before);
    expect((await rowsOf(page))[0]).toContain('Otite');
  }
});
