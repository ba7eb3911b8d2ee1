/*
 * Drives the patient record in real browser pages against one application, whose database is
 * filled once before the tests and not reset between them. What a test saves or leaves as a draft
 * is therefore still there for the ones after it, and a new test must allow for that. The helpers
 * send real key presses and then wait for a text, a focus or a field value, so a wait that times
 * out is itself the failed check. Some tests open the same patient in several pages to stand for
 * several workstations, and one kills and restarts the application to see what survived.
 */
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { KeyInput, Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeAllDatabases, ensureDoctorDatabase } from '#backend/db/doctor-databases.ts';
import { testMigrationContext } from '#backend/db/testing.ts';
import { writeCard } from '#backend/patients/cards/card.ts';
import { classicTemplate } from '#shared/records/layout/templates.ts';
import { type Application, addDoctor, startApplication } from './application.ts';

/**
 * The order matters: the cards get the ids 1 to 4 in turn, and the tests rely on them, as in
 * [data-patient-header="4"] for the last one. A card put in between would shift the ids after it,
 * and the visits that are inserted below for patient 1 could land elsewhere.
 */
const patients = [
  { title: 'Monsieur', surname: 'Müller', name: 'Jean', matricule: '1985071412341' },
  { title: 'Madame', surname: 'Reuter', name: 'Ana', matricule: '1990010112385' },
  { title: 'Monsieur', surname: 'Weis', name: 'Luc', matricule: '1978031212341' },
  { title: 'Madame', surname: 'Zeimes', name: 'Pia', matricule: '1982060612341' },
];

let application: Application;
beforeAll(async () => {
  application = await startApplication((data) => {
    const code = addDoctor(data);
    const db = ensureDoctorDatabase(code, join(data, 'multi-corvan-tide', code), testMigrationContext);
    for (const card of patients) writeCard(db, null, card);
    // A deep copy, because the push below would otherwise change the template object that every
    // importer shares.
    const layout = structuredClone(classicTemplate.layout);
    layout.columns[1]!.items.push({ component: 'consultationData', type: 11, height: 20, unit: '%' });
    // An UPDATE changes only a row that exists, so the new doctor database must already hold this
    // setting. Without the row the statement would do nothing, and the added field would be
    // missing from the page.
    db.run`UPDATE settings SET value = ${JSON.stringify(layout)} WHERE key = 'patientLayoutConfig'`;
    // Both names begin with “Au”, so “au” leaves a choice between two templates, while “ausc” fits
    // only the first. The tests use both cases.
    db.run`INSERT INTO consultation_data_templates (consultation_data_type_id, name, text)
      VALUES (2, 'Auscultation', 'Murmure vésiculaire normal'), (2, 'Audition', 'Tympans normaux')`;
    // Only the older visit contains “cheville”, so a search for that word must keep one and hide
    // the other.
    db.run`INSERT INTO consultation_data (patient_id, data, created_at)
      VALUES (1, '{"1":"Entorse de la cheville"}', '2025-03-04 10:00:00'), (1, '{"1":"Vaccin"}', '2025-09-01 09:00:00')`;
    // Closes the connections that the set-up opened in this process, as soon as the last row is
    // written.
    closeAllDatabases();
  });
});
afterAll(() => application.stop());

/**
 * Control is let go at the end, so that what is typed next arrives as plain text and not as
 * further shortcuts.
 */
async function chord(page: Page, key: KeyInput): Promise<void> {
  await page.keyboard.down('Control');
  await page.keyboard.press(key);
  await page.keyboard.up('Control');
}
/**
 * Rejects if the text doesn't become visible in time, so awaiting it is already an assertion.
 */
const see = (page: Page, text: string) => page.waitForSelector(`::-p-text(${text})`, { visible: true });
/**
 * Finds a field by its accessible name and role, which keeps the tests independent of the markup.
 */
const field = (name: string) => `::-p-aria([name="${name}"][role="textbox"])`;
/**
 * Waits for the field to exist, but not for a certain value: it returns what stands there at that
 * moment. Where a value is still on its way, use shows instead.
 */
const textOf = (page: Page, name: string) =>
  page
    .locator(field(name))
    .map((input) => (input as HTMLTextAreaElement).value)
    .wait();
/**
 * Compares the whole value of each textarea and is content with any one that matches. It doesn't
 * tell which field has the text; textOf does that.
 */
const shows = (page: Page, text: string) =>
  page.waitForFunction(
    (wanted) => [...document.querySelectorAll('textarea')].some(({ value }) => value === wanted),
    {},
    text,
  );

/**
 * Typing waits until the dialog's input has the focus, since earlier keys would go into the record
 * behind it. Enter follows at once, without waiting for a result to be listed.
 */
async function search(page: Page, name: string): Promise<void> {
  await chord(page, 'k');
  await page.waitForSelector('[role=dialog] input:focus');
  await page.keyboard.type(name);
  await page.keyboard.press('Enter');
}

/**
 * Returns only once a textarea has the focus, so the caller can type straight away. Each call
 * opens a page of its own, which the caller has to close.
 */
async function openRecord(name: string): Promise<Page> {
  const page = await application.openPage('/misc');
  await search(page, name);
  await page.waitForSelector('textarea:focus');
  return page;
}

/** Presses Tab until the focus is in the field of that name. */
async function tabTo(page: Page, name: string): Promise<void> {
  // Fields are named either by aria-label or by a label element, so both are tried, in that order.
  // If the element has neither, the result is undefined and matches no name.
  const focused = () =>
    page.evaluate(() => {
      const input = document.activeElement as HTMLInputElement;
      return input.ariaLabel ?? input.labels?.[0]?.textContent;
    });
  // The name is compared before each press, so a field that has the focus already costs no Tab. If
  // the name is still not found after 60 presses, the expectation fails with a clear message
  // instead of the loop going on for ever.
  for (let presses = 0; (await focused()) !== name; presses++) {
    expect(presses, `Tab never reaches ${name}`).toBeLessThan(60);
    await page.keyboard.press('Tab');
  }
}

async function write(page: Page, name: string, text: string): Promise<void> {
  await tabTo(page, name);
  await page.keyboard.type(text);
}

test('a visit is written, saved and billed by keyboard alone', async () => {
  const page = await openRecord('müller');
  // “au” fits both templates, so Control+Space offers a list, from which the arrow key and Enter
  // choose.
  await write(page, 'Examen clinique', 'au');
  await chord(page, 'Space');
  await see(page, 'Auscultation');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await shows(page, 'Murmure vésiculaire normal');
  await write(page, 'Motif de la consultation', 'Toux depuis trois jours');
  for (const [name, pasted] of Object.entries({ Taille: '1,80 m', Poids: '81 kg' })) {
    await tabTo(page, name);
    // sendCharacter inserts the whole string without key events, as a paste does. The fields must
    // cope with the comma and the unit.
    await page.keyboard.sendCharacter(pasted);
  }
  // 81 kg divided by 1.80 m squared is 81 / 3.24 = 25, shown with two decimals.
  expect(await page.$eval('input[name=imc]', ({ value }) => value)).toBe('25,00');
  await write(page, 'CIM-10', 'bronch');
  await see(page, 'J20.9');
  await page.keyboard.press('Enter');
  await page.keyboard.type('an');
  // The loop runs once per letter of “held”, so four times. Without a key up in between, the later
  // presses count as repeats of a held key. Two of them delete “an”, and the others meet an empty
  // input: they must not remove the code J20.9 chosen before, which is looked for again after the
  // reload.
  for (const _ of 'held') await page.keyboard.down('Backspace');
  await page.keyboard.up('Backspace');
  await page.keyboard.type('angine blanche');
  await write(page, 'Allergies', 'Pénicilline');
  // This code is not confirmed with Enter: saving has to take it from the input, and it comes back
  // as R05.
  await write(page, 'CIM-10', 'r05');
  await chord(page, 's');
  await see(page, 'Consultation enregistrée');
  // Saving ends the visit, so its fields are empty again. After the reload the allergies still
  // stand in their field, while the visit's own texts are found among the saved ones.
  expect(await textOf(page, 'Motif de la consultation')).toBe('');

  await page.reload();
  await shows(page, 'Pénicilline');
  expect(await textOf(page, 'Examen clinique')).toBe('');
  for (const saved of ['Toux depuis trois jours', 'J20.9', 'R05', 'angine blanche', 'Vaccin'])
    await see(page, saved);

  await chord(page, 'f');
  await page.waitForSelector('input:focus');
  await page.keyboard.type('cheville');
  // Waits for the other visit to disappear, which shows that the filter has been applied. The
  // check for the remaining one would pass even without a filter.
  await page.waitForSelector('::-p-text(Vaccin)', { hidden: true });
  await see(page, 'Entorse de la');
  await page.keyboard.press('F2');
  await page.waitForSelector('h1::-p-text(Nouvelle facture)');
  await page.waitForSelector('[data-patient-header="1"]');
  await page.waitForSelector('input:focus');
  await page.close();
});

test('undo and redo change the field in use, and no other one', async () => {
  const page = await openRecord('zeimes');
  const exam = () => textOf(page, 'Examen clinique');
  // As the mouse’s menu does.
  const choose = (command: string) => page.keyboard.press('F13', { commands: [command] });
  // Opens the search and chooses nobody, so the focus is in the dialog while the record stays
  // behind it.
  const findAnother = async () => {
    await chord(page, 'k');
    await page.waitForSelector('[role=dialog] input:focus');
  };
  // “ausc” fits a single template, so Control+Space inserts it without a list.
  await write(page, 'Examen clinique', 'ausc');
  await chord(page, 'Space');
  await shows(page, 'Murmure vésiculaire normal');
  await findAnother();
  await chord(page, 'z');
  await choose('Undo');
  await page.keyboard.type('m');
  // Four more undos for a single typed letter: the surplus ones find nothing left in the search
  // input, and must not reach through to the record behind it.
  for (const _ of 'held') await chord(page, 'z');
  expect(await page.$eval('[role=dialog] input', ({ value }) => value)).toBe('');
  expect(await exam()).toBe('Murmure vésiculaire normal');
  await page.keyboard.press('Escape');
  await page.waitForSelector('textarea:focus');
  await chord(page, 'z');
  // One undo takes back the template as a whole, down to the “ausc” that was typed before it.
  expect(await exam()).toBe('ausc');

  await findAnother();
  await chord(page, 'y');
  expect(await exam()).toBe('ausc');
  await page.keyboard.press('Escape');
  await page.waitForSelector('textarea:focus');
  await choose('Redo');
  expect(await exam()).toBe('Murmure vésiculaire normal');
  await chord(page, 's');
  await see(page, 'Consultation enregistrée');
  await page.close();
});

test('the second of two workstations gets the conflict dialog and loses nothing', async () => {
  const first = await openRecord('reuter');
  const second = await openRecord('reuter');
  // Each has the focus, as on two computers.
  for (const page of [first, second]) await page.emulateFocusedPage(true);
  // Both pages now hold different text for one field, typed from the same starting point. The
  // first one leaves the field and its save is awaited, so it is certain which of the two meets
  // the conflict.
  await write(second, 'Allergies', 'Latex');
  await write(first, 'Allergies', 'Arachide');
  await first.keyboard.press('Tab');
  await first.waitForSelector('[aria-label=Enregistré]');

  await second.keyboard.press('Tab');
  await see(second, 'Fusionner les deux');
  // Enter is pressed only when a control in the dialog has the focus. The merged text has the
  // saved line first and the second workstation's below, and reaches both pages.
  await second.waitForSelector('[role=dialog] :focus');
  await second.keyboard.press('Enter');
  for (const page of [first, second]) await shows(page, 'Arachide\nLatex');

  await second.locator('::-p-aria(Historique — Allergies)').click();
  // The history marks Latex as inserted by the merge. Restoring from there must bring the earlier
  // text to the first page too, without a reload.
  await second.waitForSelector('ins ::-p-text(Latex)');
  await second.locator('::-p-aria(Restaurer)').click();
  await shows(first, 'Arachide');
  for (const page of [first, second]) await page.close();
});

test('a colleague who looks in, or saves the measures, leaves the text that is being written alone', async () => {
  const assistant = await openRecord('reuter');
  const doctor = await openRecord('reuter');
  for (const page of [assistant, doctor]) await page.emulateFocusedPage(true);
  await write(doctor, 'Diagnostic', 'Otite');
  await see(doctor, 'Brouillon conservé');
  await write(assistant, 'Poids', '62');
  await chord(assistant, 's');
  await doctor.waitForSelector('li ::-p-text(Poids)');
  await write(doctor, 'Problèmes en cours', 'Asthme');
  await doctor.keyboard.press('Tab');
  await shows(assistant, 'Asthme');
  // Gives a late update from the colleague's save time to arrive, since the check below would
  // otherwise pass too early.
  await wait(1000);
  expect(await textOf(doctor, 'Diagnostic')).toBe('Otite');

  const visitor = await openRecord('reuter');
  await shows(visitor, 'Otite');
  await search(visitor, 'müller');
  await visitor.waitForSelector('[data-patient-header="1"]');
  await visitor.close();

  // The visitor saw the draft and went on to another patient. That it is found again here shows
  // that looking in did not discard it. Saving it from this page then has to empty the doctor's
  // field.
  const nextRoom = await openRecord('reuter');
  await shows(nextRoom, 'Otite');
  await chord(nextRoom, 's');
  // Checks by a timer every 100 ms, because the default polling uses animation frames, which a
  // page in the background may not get.
  await doctor.waitForFunction(
    () => [...document.querySelectorAll('textarea')].every(({ value }) => value !== 'Otite'),
    { polling: 100 },
  );
  for (const page of [assistant, doctor, nextRoom]) await page.close();
});

test('a text stays with its patient, and a killed back end loses at most the last second', async () => {
  const page = await openRecord('müller');
  await write(page, 'Diagnostic', 'Angine');
  await search(page, 'reuter');
  await page.locator('button ::-p-text(Je sauvegarderai plus tard)').click();
  await page.waitForSelector('[data-patient-header="2"]');
  expect(await textOf(page, 'Diagnostic')).toBe('');
  // His tab stays, says that something is left to do, and asks before it closes.
  await page.waitForSelector('nav [title*=Müller] [aria-label="Saisie en cours"]');
  await page.locator('nav button[aria-label="Fermer Müller Jean"]').click();
  await see(page, 'gardé dans le dossier');
  await page.locator('button ::-p-text(Continuer la saisie)').click();

  await page.focus(field('Traitement'));
  // Neither a pause nor a blur comes before the end.
  await page.keyboard.type('Repos et boissons chaudes', { delay: 100 });
  await application.kill();
  await page.close();

  await application.start();
  const reopened = await openRecord('reuter');
  // The text has 25 letters at 100 ms each, and the pattern asks for the first 15. The 10 that may
  // be missing are what is typed in one second.
  expect(await textOf(reopened, 'Traitement')).toMatch(/^Repos et boisso/);
  await reopened.focus(field('Antécédents'));
  await reopened.keyboard.type('Appendicectomie');
  await wait(1000);
  await application.kill();
  await reopened.close();

  await application.start();
  const again = await openRecord('reuter');
  // Here the text isn't put back by itself: the field stays as it was saved, and the unsaved text
  // returns only when it is asked for.
  expect(await textOf(again, 'Antécédents')).toBe('');
  await again.locator('::-p-aria(Reprendre)').click();
  await shows(again, 'Appendicectomie');
  await shows(await openRecord('müller'), 'Angine');
});

async function choose(page: Page, surname: string, name: string): Promise<void> {
  await chord(page, 'k');
  await page.waitForSelector('[role=dialog] input:focus');
  await page.keyboard.type(surname);
  // The surname alone would also be that of a new patient.
  await page.waitForSelector(`[role=option] ::-p-text(${name})`);
  await page.keyboard.press('Enter');
}
/** As fast as people type. */
const typeOn = (page: Page, text: string) => page.keyboard.type(text, { delay: 70 });

test('who types on while the next record opens writes into that one', async () => {
  const page = await openRecord('weis');
  // Starts in a field of the record on screen, so keys that are not kept for the next record would
  // end up in this one.
  const openNext = async (surname: string, name: string) => {
    await page.focus(field('Allergies'));
    await choose(page, surname, name);
  };
  await openNext('Zeimes', 'Pia');
  await page.keyboard.type('Toux');
  await page.waitForSelector('[data-patient-header="4"]');
  await shows(page, 'Toux');

  await openNext('Weis', 'Luc');
  await page.waitForSelector('[role=dialog] button:focus');
  await page.keyboard.press('Enter');
  await page.keyboard.type('Otite');
  await page.waitForSelector('[data-patient-header="3"]');
  await shows(page, 'Otite');

  // His record is open already, so nothing is asked, and no other page takes the keys.
  await openNext('Weis', 'Luc');
  await typeOn(page, 'Soja');
  // Control+2 comes between the two halves of the text while the record is opening. The halves
  // must still join up.
  await chord(page, 'Digit2');
  await typeOn(page, ' et lait');
  await expect.poll(() => textOf(page, 'Allergies')).toContain('Soja et lait');

  // Typed blind, a text is no answer to the question.
  await openNext('Zeimes', 'Pia');
  await typeOn(page, ' depuis');
  await page.waitForSelector('[role=dialog] button:focus');
  // This text has spaces in it, and a space presses a button that has the focus. The question must
  // stay open all the same until Enter, and both halves must reach the next record.
  await typeOn(page, ' trois jours');
  await page.keyboard.press('Enter');
  await page.waitForSelector('[data-patient-header="4"]');
  await shows(page, 'Toux depuis trois jours');
});

test('what is typed for somebody who doesn’t come is named, and stands in no other record', async () => {
  const page = await openRecord('reuter');
  const question = () => page.waitForSelector('[role=dialog] button:focus');
  await typeOn(page, 'Mal');
  await choose(page, 'müller', 'Jean');
  await typeOn(page, 'Pas de');
  await question();
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=alert] ::-p-text(Pas de)');
  await page.waitForSelector('textarea:focus');
  await typeOn(page, ' de gorge');
  await shows(page, 'Mal de gorge');

  await choose(page, 'müller', 'Jean');
  await typeOn(page, 'Pas de');
  await question();
  await page.locator('button ::-p-text(Je sauvegarderai plus tard)').click();
  await typeOn(page, ' toux');
  await page.waitForSelector('[data-patient-header="1"]');
  await shows(page, 'Pas de toux');

  // The one card comes late, and the other later than most, and then it is refused.
  await page.evaluate(() => {
    // Holds back requests for patient cards in this page and lets all other calls through at once.
    // Patient 4 is asked for after 2 seconds; any other one after 11 seconds and with an empty
    // input, so that the call fails.
    const { send } = WebSocket.prototype;
    WebSocket.prototype.send = function (text) {
      const frame = JSON.parse(String(text));
      if (frame.call !== 'get-patient') return send.call(this, text);
      if (frame.input.id === 4) setTimeout(() => send.call(this, text), 2000);
      else setTimeout(() => send.call(this, JSON.stringify({ ...frame, input: {} })), 11_000);
    };
  });
  const chooseLate = async (surname: string, name: string) => {
    await choose(page, surname, name);
    await page.waitForSelector('[role=dialog]', { hidden: true });
  };
  await chooseLate('zeimes', 'Pia');
  await chord(page, 'Digit1');
  await question();
  await page.keyboard.press('Enter');
  await typeOn(page, ' et fatigue');
  // By now the delayed request for patient 4 has gone out. Its answer must not replace patient 2,
  // who was chosen in the meantime.
  await wait(2000);
  await page.waitForSelector('[data-patient-header="2"]');
  await shows(page, 'Mal de gorge et fatigue');

  await chooseLate('weis', 'Luc');
  // It would begin an invoice for the patient who is still on screen.
  await page.keyboard.press('F2');
  await typeOn(page, 'Otite');
  await page.waitForSelector('[role=alert] ::-p-text(Otite)');
  // He reads that, and is back with the patient on screen.
  await typeOn(page, ' ce soir');
  await shows(page, 'Mal de gorge et fatigue ce soir');

  await page.keyboard.press('F4');
  await typeOn(page, 'weis');
  await question();
  await page.keyboard.press('Enter');
  // The word was typed before the question appeared, and has to turn up in the input that F4 leads
  // to.
  await page.waitForFunction(() => document.querySelector<HTMLInputElement>('input:focus')?.value === 'weis');
  await page.close();
});
