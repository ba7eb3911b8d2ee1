/*
 * Drives the appointment editor and the settings it draws on through a real browser, mostly by
 * keyboard, then reads the doctors' databases to see what was stored. The tests share one
 * application, one `page` and one agenda, and must run in order: the appointment booked at 09:30
 * by the first test is later edited and cancelled, and the one at 10:00 is there to overlap with
 * it. Times are minutes since midnight, so 570 stands for 09:30. The last two tests replace `page`
 * with a new one.
 */
import type { KeyInput, Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { printedDay } from '#shared/dates.ts';
import { addAgenda, addAgendaPatient, inDatabase, pointAt, storedTime, weekDay } from './agenda-practice.ts';
import { type Application, addDoctor, startApplication } from './application.ts';
import { delayAnswersTo } from './lose-answer.ts';
import { addPractice } from './practice.ts';
import { pressWithControl } from './tabs.ts';

const [WEBER, KLEIN] = ['90000001', '90000002'];
const day = weekDay(2);
let app: Application;
let page: Page;

beforeAll(async () => {
  app = await startApplication((data) => {
    addPractice(data);
    addDoctor(data, KLEIN, 'Dr Paul Klein');
    addAgenda(data, WEBER, { 1: 'Dr Anna Weber', 2: 'Léa Hoffmann' });
    addAgenda(data, KLEIN, { 3: 'Dr Paul Klein' });
    inDatabase(data, WEBER, (db) => {
      addAgendaPatient(db, 11, 'Muller', 'Ben');
      // Each comparison yields 1 or 0, so person 1 can only take the first appointment of a linked
      // pair and person 2 only the second. The test with the linked appointment expects exactly
      // these two persons.
      db.run`UPDATE calendar_persons SET is_selectable_as_parent = (id = 1), is_selectable_as_child = (id = 2)`;
    });
  });
  page = await app.openPage('/calendar');
  await page.locator('label::-p-text(7 jours)').click();
});
afterAll(() => app.stop());

/**
 * Typed keys go to whatever has the focus, so the tests wait for it before typing; otherwise the
 * first letters could land elsewhere.
 */
const focusOn = (selector: string) => page.waitForSelector(`${selector}:focus`);
const sees = (text: string) => page.waitForSelector(`::-p-text(${text})`);
const click = (label: string) => page.locator(`::-p-aria([name="${label}"][role="button"])`).click();
/**
 * `hidden` is also satisfied when no dialog exists at all, so call this only after a step that is
 * known to have had one open.
 */
const closed = () => page.waitForSelector('[role=dialog]', { hidden: true });
/**
 * Reads the live value of the field, which an attribute selector wouldn't see change.
 */
const chosen = (name: string) =>
  page.waitForFunction(
    (name) => document.querySelector<HTMLInputElement>('[name=patient]')?.value === name,
    {},
    name,
  );
async function press(...keys: KeyInput[]) {
  for (const key of keys) await page.keyboard.press(key);
}
/**
 * The triple click selects the text already in the field, so that typing replaces it.
 */
async function fill(name: string, text: string) {
  await page.locator(`[name=${name}]`).click({ count: 3 });
  await page.keyboard.type(text);
}
/**
 * Gives one row for each pair of appointment and person, by start time, so tests can pick rows by
 * position. The left join keeps entries without a temporary patient, such as notes; their patient
 * columns are null.
 */
const entries = (doctor = WEBER) =>
  inDatabase(
    app.data,
    doctor,
    (db) => db.all<Record<string, string | number | null>>`
      SELECT entry.*, person_id, surname, phone, external_patient_id FROM calendar_appointments AS entry
      JOIN calendar_appointment_persons ON appointment_id = entry.id
      LEFT JOIN calendar_temp_patients AS patient ON patient.id = patient_temp_id ORDER BY start_at`,
  );
/**
 * The `!` hides that nothing may start at that minute: the test on notes relies on getting
 * undefined after a deletion.
 */
const entryAt = (minute: number) => entries().find(({ start_at }) => start_at === storedTime(day, minute))!;
async function open(minute: number) {
  await page.locator(`[data-event-id="${entryAt(minute).id}"]`).click();
  await page.waitForSelector('[role=dialog] :focus');
}

test('a known caller is found and booked by keyboard', async () => {
  await pointAt(page, 1, day, 0);
  await press('n');
  await focusOn('[name=patient]');
  // Enter on the empty field must point out the missing patient instead of saving.
  await press('Enter');
  await page.waitForSelector('[data-missing="Choisissez un patient"]');
  await page.keyboard.type('muller e');
  await press('Enter');
  await chosen('Muller Élise');
  await page.locator('[data-field=reason]').click();
  await page.keyboard.type('piqûre');
  await sees('Aucun motif de ce nom');
  await press('Enter', 'Tab');
  await sees('choisissez dans la liste');
  // A reason that isn't in the list blocks saving, so the database is still empty here.
  expect(entries()).toHaveLength(0);
  // Once that is deleted, the usual reason is back.
  await page.focus('[data-field=reason]');
  await press('Backspace', 'Tab', 'Tab');
  await page.keyboard.type(printedDay(day));
  await press('Tab');
  // Read as 9 hours and 75 minutes, this is no time; 930 below is 09:30, or 9 × 60 + 30 = 570.
  await page.keyboard.type('975');
  await press('Enter');
  await sees('Heure illisible');
  await fill('startTime', '930');
  await press('Enter');
  await closed();
  // No end was typed: the stored 585 comes from a length of 15 minutes that the editor filled in.
  expect(entries()).toMatchObject([
    { start_at: storedTime(day, 570), end_at: storedTime(day, 585), external_patient_id: 1, person_id: 1 },
  ]);
});

test('whoever telephones meanwhile is found over the new appointment, which then goes on', async () => {
  const searchField = '[role=dialog][aria-label="Rechercher un patient"] input';
  const searchOnTop = () =>
    page.waitForFunction(
      (selector) => {
        const field = document.querySelector(selector);
        // While the field isn't there yet, the zero point keeps this from throwing; the comparison
        // with null then fails and the wait goes on.
        const { x, y } = field?.getBoundingClientRect() ?? { x: 0, y: 0 };
        // Focus alone doesn't show that the field is visible. The topmost element 90 pixels right
        // of and 9 below its corner must be the field itself, so a dialog lying over it makes this
        // fail.
        return document.activeElement === field && document.elementFromPoint(x + 90, y + 9) === field;
      },
      {},
      searchField,
    );
  await pointAt(page, 1, day, 700);
  await press('n');
  await focusOn('[name=patient]');
  await page.focus('[role=dialog] textarea');
  await page.keyboard.type('Rap');
  await pressWithControl(page, 'k');
  await searchOnTop();
  await page.keyboard.type('thill');
  // The shortcut is pressed again while the search is open. The text then reads "thill jos", so
  // the second press neither closed the search nor emptied it.
  await pressWithControl(page, 'k');
  await page.keyboard.type(' jos');
  expect(await page.$eval(searchField, (field) => (field as HTMLInputElement).value)).toBe('thill jos');
  await press('Escape');
  await page.waitForSelector(searchField, { hidden: true });
  // Nothing is clicked first: "peler" completes "Rap" only if closing the search gave the focus
  // back to the note, with the caret where it was.
  await page.keyboard.type('peler');
  expect(await page.$eval('[role=dialog] textarea', ({ value }) => value)).toBe('Rappeler');

  // A question lies higher than the dialog that asks it.
  await press('Escape');
  await sees('Abandonner ce que vous avez saisi');
  await pressWithControl(page, 'k');
  await searchOnTop();
  await press('Escape');
  await page.waitForSelector(searchField, { hidden: true });
  await click('Continuer la saisie');

  await pressWithControl(page, 'k');
  await searchOnTop();
  await page.keyboard.type('thill');
  await page.waitForSelector('[role=option] ::-p-text(Thill)');
  await press('Enter');
  // Going to the patient's record would lose the unsaved appointment, so the question comes up
  // once more and is answered with leaving.
  await click('Abandonner');
  await page.waitForSelector('[data-patient-header="2"]');
  await page.goBack();
  // The next test drags in the grid of this same page, so the calendar must be back.
  await page.waitForFunction(() => location.pathname === '/calendar');
});

test('a new caller is entered in a slot dragged in the grid, with a linked appointment', async () => {
  // The drag runs from 10:02 to 10:43 and is stored as 10:00 to 10:45: the start falls back to the
  // quarter hour and the end goes up to the next one.
  await page.mouse.move(...(await pointAt(page, 1, day, 602)));
  await page.mouse.down();
  await page.mouse.move(...(await pointAt(page, 1, day, 643)), { steps: 4 });
  await page.mouse.up();
  await focusOn('[name=patient]');
  await page.keyboard.type('lentz noémie');
  await press('Enter');
  await focusOn('[name=phone]');
  await page.keyboard.type('621 000 141');
  await press('Enter');
  await chosen('LENTZ Noémie');
  await focusOn('[name=patient]');
  await page.locator('[name=createChildAppointment]').click();
  await click('Continuer');
  await focusOn('[data-field=person]');
  // After the first step only the appointment of the first test is stored. The pair is written
  // once the second half is confirmed too.
  expect(entries()).toHaveLength(1);
  await press('Enter');
  await closed();
  const caller = { surname: 'LENTZ', phone: '621 000 141' };
  // Rows come by start time, so `slice(1)` skips the 09:30 appointment. The linked one ends at
  // 11:00, a quarter of an hour after its parent, and refers to the parent's id.
  expect(entries().slice(1)).toMatchObject([
    { ...caller, person_id: 1, end_at: storedTime(day, 645) },
    { ...caller, person_id: 2, end_at: storedTime(day, 660), parent_id: entryAt(600).id },
  ]);
});

test('an edit saves another patient, refuses a reversed end, and cancelling asks first', async () => {
  await open(570);
  await page.keyboard.type('thill');
  // A typed name isn't yet a chosen patient, so saving leads back to the field instead of storing
  // the change.
  await click('Enregistrer');
  await focusOn('[name=patient]');
  // His name is still there, and is searched for again.
  await page.waitForSelector('[data-combobox-selected] ::-p-text(Thill)');
  await press('Enter');
  await chosen('Thill Jos');
  await page.focus('[data-field=status]');
  // A single "e" fits several statuses and is refused. "termine", typed without its accent, fits
  // one, which is stored as `finished`.
  await page.keyboard.type('e');
  await press('Tab');
  await sees('Plusieurs possibles');
  await page.focus('[data-field=status]');
  await page.keyboard.type('termine');
  await press('Tab');
  await fill('endTime', '0900');
  await press('Enter');
  await sees('Doit suivre le début');
  // 10:15 is 615 and reaches into the appointment that starts at 10:00. That gives a notice naming
  // the other patient, but doesn't prevent saving.
  await fill('endTime', '1015');
  await press('Tab');
  await page.waitForSelector('[role=dialog] [role=status] ::-p-text(LENTZ Noémie)');
  await press('Escape');
  await click('Continuer la saisie');
  await page.waitForSelector('::-p-text(Continuer la saisie)', { hidden: true });
  await page.waitForSelector('::-p-text(Continuer la saisie)', { hidden: true });
  await click('Enregistrer');
  await closed();
  expect(entryAt(570)).toMatchObject({
    surname: 'Thill',
    end_at: storedTime(day, 615),
    appointment_status: 'finished',
  });

  await open(570);
  await click('Annuler le rendez-vous');
  await page.waitForSelector('button:focus ::-p-text(Le garder)');
  // The focus starts on the button that keeps the appointment, so a stray Enter cancels nothing;
  // Tab moves on to the one that cancels.
  await press('Tab', 'Enter');
  await closed();
  // A cancelled appointment keeps its row and gets another status, unlike a deleted note.
  expect(entryAt(570).appointment_status).toBe('rejected');
});

test('a matricule that has a card leads to that card', async () => {
  await page.mouse.click(...(await pointAt(page, 1, day, 662)));
  await focusOn('[name=patient]');
  await page.keyboard.type('Rui DA SILVA');
  await page.locator('[role=dialog] [aria-label="Nouveau patient"]').click();
  await focusOn('[name=phone]');
  // The surname was typed last and is still recognised, here from its capitals, both words of it.
  expect(await page.$eval('input[name=surname]', ({ value }) => value)).toBe('DA SILVA');
  // This number already belongs to the card of Muller Élise, so the editor offers her card and the
  // name typed before is dropped.
  await fill('matricule', '1985031512345');
  await press('Enter');
  await click('Utiliser cette fiche');
  await chosen('Muller Élise');
  await focusOn('[name=patient]');
  await press('Enter');
  await closed();
  expect(entryAt(660)).toMatchObject({ surname: 'Muller', external_patient_id: 1 });
});

test('a note gets a new type, is emptied, and is deleted', async () => {
  await click('Rendez-vous');
  await page.locator('[role=dialog] [role=radiogroup] ::-p-text(Note)').click();
  await click('Gérer les types');
  await click('Ajouter un type de note');
  await focusOn('[placeholder="Nom du type de note"]');
  await page.keyboard.type('Réunion');
  await press('Enter');
  await page.waitForSelector('[aria-label="Supprimer Réunion"]');
  await page.waitForSelector('button:focus ::-p-text(Ajouter un type de note)');
  await page.locator('[aria-label="Nom du type de note"]').fill('Congrès');
  await click('Terminer');
  // The new name "Congrès" wasn't saved yet, so finishing asks first.
  await click('Continuer la saisie');
  // The question must be gone before the next click, or it would cover the button underneath.
  await page.waitForSelector('::-p-text(Continuer la saisie)', { hidden: true });
  await page.locator('tr button::-p-text(Enregistrer)').click();
  await page.waitForSelector('[aria-label="Supprimer Congrès"]');
  await click('Terminer');
  await click('Congrès');
  await fill('noteText', 'Équipe');
  await fill('startDay', printedDay(day));
  await fill('startTime', '12');
  // Saves with Control and Enter. The key is released by hand afterwards, since it would otherwise
  // stay down for the steps that follow.
  await page.keyboard.down('Control');
  await press('Enter');
  await page.keyboard.up('Control');
  await closed();
  expect(entryAt(720)).toMatchObject({ note_text: 'Équipe', appointment_status: 'busy' });

  await open(720);
  await fill('noteText', ' ');
  await click('Enregistrer');
  await closed();
  // A text of spaces is stored as null, not as an empty string, and the note itself remains.
  expect(entryAt(720).note_text).toBeNull();
  await open(720);
  await click('Supprimer la note');
  await closed();
  expect(entryAt(720)).toBeUndefined();
});

test('the settings add a person, his hours, a leave and a reason', async () => {
  await page.goto(new URL('/settings/calendar-person-settings', page.url()).href);
  await click('Ajouter une personne');
  await focusOn('[name=name]');
  await page.keyboard.type('Salle 2');
  await press('Enter');
  await closed();
  const card = '[data-person-card="Salle 2"]';
  await page.locator(`${card} [aria-label*=Horaires]`).click();
  await click('Ajouter');
  // The click goes to the label next to each input, found by the input's value.
  for (const day of [2, 4]) await page.locator(`[name=day][value="${day}"] + label`).click();
  await fill('endTime', '1230');
  await press('Enter');
  await page.waitForSelector('[name=endTime]', { hidden: true });
  // One row of hours appears for each of the two chosen days. The start at 08:00 wasn't typed; the
  // editor proposed it.
  await expect.poll(() => page.$$(`${card} [title="08:00–12:30"]`)).toHaveLength(2);
  await click('Fermer');
  await closed();
  await page.locator(`${card} [aria-label*=Exceptions]`).click();
  await click('Ajouter');
  // Day comes before month, so this is 2 August. The end is typed as "13" alone and takes its
  // month and year from the start; its time, left out, becomes 23:59.
  await fill('startDay', '2/8/2055');
  await press('Tab');
  await page.keyboard.type('9');
  await fill('endDay', '13');
  await press('Enter');
  await page.waitForSelector(`${card} ::-p-text(02/08/2055 09:00 – 13/08/2055 23:59)`);

  await page.goto(new URL('/settings/doctor-settings', page.url()).href);
  await click('Ajouter un motif');
  await focusOn('[data-testid=reason-name-offline]');
  await page.keyboard.type('Vaccin');
  await press('Enter');
  // The new reason lists the person added above, so this step needs the earlier part of the test.
  await page.waitForSelector('[data-reason-card=Vaccin] ::-p-text(Salle 2)');
});

test('in the practice’s agenda, a colleague’s patient is booked at the person’s own doctor', async () => {
  // Opens the application for the whole practice instead of one doctor's account, and later steps
  // use this page.
  page = await app.open();
  await page.goto(new URL('/calendar', page.url()).href);
  await page.locator('label::-p-text(7 jours)').click();
  await page.locator('[data-calendar-sidebar-person-id="3"] button').click();
  await page.mouse.click(...(await pointAt(page, 3, day, 602)));
  await focusOn('[name=patient]');
  await page.keyboard.type('thill');
  await press('Enter');
  await chosen('Thill Jos');
  await press('Enter');
  await closed();
  // Ids count separately in each doctor's database, so the expected one is read from Klein's own
  // table, not taken from Weber's card of the same patient.
  const cards = inDatabase(app.data, KLEIN, (db) => db.all<{ id: number }>`SELECT id FROM patients`);
  expect(entries(KLEIN)).toMatchObject([
    { surname: 'Thill', person_id: 3, external_patient_id: cards[0]!.id },
  ]);
});

test('a colleague’s patient who was typed in full comes before one whose first name only begins so', async () => {
  const add = (doctor: string, name: string, matricule: string) =>
    inDatabase(
      app.data,
      doctor,
      (db) =>
        db.run`INSERT INTO patients (title, address, surname, name, matricule) VALUES ('', '', 'Renard', ${name}, ${matricule})`,
    );
  // Both share the surname. "renard m" fits both, while "renard michel" is Klein's patient in full
  // and only the beginning of Weber's Michelle.
  add(WEBER, 'Michelle', '1960031512345');
  add(KLEIN, 'Michel', '1975031512345');
  page = await app.openPage('/calendar');
  await page.locator('label::-p-text(7 jours)').click();
  await pointAt(page, 1, day, 0);
  await press('n');
  await focusOn('[name=patient]');
  // Holds back the search among colleagues until `answer` is called, so the test decides when
  // their patients join the list.
  let answer = await delayAnswersTo(page, 'search-practice-patients');
  await page.keyboard.type('renard m');
  await page.waitForSelector('[role=option] ::-p-text(Michelle)');
  await press('ArrowDown');
  await page.waitForSelector('[data-combobox-selected] ::-p-text(Créer)');
  await answer();
  await page.waitForSelector('[role=option] ::-p-text(Dr Paul Klein)');
  // Who joins the list later doesn't move the mark.
  await page.waitForSelector('[data-combobox-selected] ::-p-text(Créer)');
  answer = await delayAnswersTo(page, 'search-practice-patients');
  await page.keyboard.type('ichel');
  // Nobody is marked whom Enter wouldn't take.
  await page.waitForSelector('[role=option]', { hidden: true });
  // Enter comes while the colleagues' answer is still held back. The choice has to wait for it:
  // taking the doctor's own patient at once would give Michelle.
  await press('Enter');
  await answer();
  await chosen('Renard Michel');
});
