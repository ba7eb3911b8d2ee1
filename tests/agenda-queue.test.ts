/*
 * Takes patients through the queue of a practice that keeps its agenda in its own database:
 * linking a card, the visit, billing, and several tabs that work on the same visit. One page, one
 * application and one database serve all the tests, and results are checked on screen as well as
 * in the database. The order counts. Visits 21 to 23 are created at the start and used up one by
 * one, and the last test begins on the record that the one before it opened and moves the link
 * that the first test made.
 */
import axe from 'axe-core';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Database } from '#backend/core/database.ts';
import { localDay } from '#shared/dates.ts';
import { calendarFeed } from '../stand-ins/calendar-feed.ts';
import { serverCertificate } from '../stand-ins/cns/certificates.ts';
import { type StandIn, startStandIn } from '../stand-ins/harness.ts';
import { addAgenda, addAgendaPatient, addAppointment, inDatabase } from './agenda-practice.ts';
import { type Application, addDoctor, startApplication } from './application.ts';
import { addPractice } from './practice.ts';
import { testPrinter } from './printer.ts';

const [weber, kremer] = ['90000001', '90000002'];
/**
 * Taken once, so that all appointments of the tests lie on the same day.
 */
const day = localDay();
const printer = testPrinter();
let application: Application;
let feed: StandIn;
let page: Page;

beforeAll(async () => {
  printer.works();
  // Takes the certificate's authority out, since the server needs only what is left.
  const { ca: _, ...identity } = serverCertificate();
  // The series began in 2020 and repeats daily, so the feed has both entries today, whatever day
  // the tests run.
  const daily = (time: string, title: string) => [
    `DTSTART:20200106T${time}00`,
    'RRULE:FREQ=DAILY',
    `SUMMARY:${title}`,
  ];
  feed = await startStandIn(
    calendarFeed('abc', [daily('0900', 'Elise Muller'), daily('0930', 'Marc NEU')], 1),
    identity,
  );
  // Set before the application starts, so that it finds the feed's certificate in its environment.
  vi.stubEnv('VUZO_ICS_CERTIFICATE', identity.cert);
  application = await startApplication((data) => {
    addPractice(data);
    addDoctor(data, kremer, 'Dr Paul Kremer');
    addAgenda(data, weber, { 1: 'Dr Anna Weber', 2: 'Léa Hoffmann' });
    addAgenda(data, kremer, { 3: 'Dr Paul Kremer' });
    inDatabase(data, weber, (db) => {
      // Fills the column with the number without spaces, as '621 000 001' gives '621000001'. The
      // tests below expect cards to be offered by phone number.
      db.run`UPDATE patients SET phone_clean = replace(phone, ' ', '')`;
      addAgendaPatient(db, 11, 'Muller', 'Élise');
      // Only this patient has a card from the start. The other two have to be linked, or left
      // alone, by the tests.
      addAgendaPatient(db, 12, 'Thill', 'Jos', 2);
      addAgendaPatient(db, 13, 'Muller', 'Tom');
      // Visits 21 and 22 follow each other with person 2, from 09:00 and 09:30. Visit 23 is with
      // person 1, so it stays out of that queue.
      addAppointment(db, { id: 21, person: 2, patient: 11, day, minute: 540, length: 30 });
      addAppointment(db, { id: 22, person: 2, patient: 12, day, minute: 570, length: 30 });
      addAppointment(db, { id: 23, person: 1, patient: 13, day, minute: 540, length: 30 });
      // The two queue views bill differently at one click: the doctor's prepares an invoice, the
      // practice's issues it. The second test depends on this.
      db.run`INSERT INTO settings (key, value) VALUES ('calendarDoctorQueueViewFastInvoiceType', 'Prefacture'),
        ('calendarPracticeQueueViewFastInvoiceType', 'Classicv2')`;
    });
  });
  page = await application.openPage('/calendar');
});
afterAll(async () => {
  await application.stop();
  await feed.close();
  printer.remove();
});

/**
 * Opens the first doctor's database afresh for each call, in a transaction of its own, while the
 * application runs. Some tests also write through it.
 */
const stored = <Result>(read: (db: Database) => Result) => inDatabase(application.data, weber, read);
const see = (text: string, on = page) => on.waitForSelector(`::-p-text(${text})`, { visible: true });
const click = (selector: string, on = page) => on.locator(selector).click();
/**
 * Narrows the button to a container if one is given. The trim removes the leading space that an
 * empty container would leave.
 */
const button = (text: string, within = '') => `${within} button::-p-text(${text})`.trim();
async function act(id: number, text: string, on = page) {
  const entry = `[data-queue-entry="${id}"]`;
  // An entry is busy while an earlier action on it is under way. Waiting for that to end keeps the
  // next click from being lost.
  await on.waitForSelector(`${entry}:not(:has([aria-busy=true]))`);
  await click(button(text, entry), on);
}
/** The doctor goes on to the patient's record, and comes back. */
async function begin(id: number) {
  await act(id, 'Commencer');
  // This label is on the patient's record, so the visit has begun before the page goes back to the
  // calendar.
  await page.waitForSelector('[aria-label="Prendre un rendez-vous"]');
  await click('nav a[href="/calendar"]');
}
/**
 * Enter triggers whichever button has the focus, so the expected one has to be focused first.
 * Otherwise the key could confirm the step before.
 */
async function confirm(name: string, on = page) {
  await on.waitForFunction(
    (text) => document.querySelector('button:focus')?.textContent?.includes(text),
    {},
    name,
  );
  await on.keyboard.press('Enter');
}
async function openQueue(on: Page) {
  await click('[data-calendar-sidebar-person-id="2"] button', on);
}

test('a patient arrives, gets her card, is seen and pays, and the agenda is back where it was', async () => {
  await openQueue(page);
  await see('même téléphone');
  await act(21, 'même téléphone');
  await begin(21);
  await act(21, 'Passer au paiement');
  await act(21, 'Saisir les actes');
  await see('rue Haute');
  await page.waitForSelector('input:focus');
  await page.keyboard.type('c1');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Enter');
  await confirm('Espèces');
  await confirm('Imprimer');
  await see('Déjà facturé');
  // Once billed, the visit no longer offers its acts at one click. They come back only when
  // somebody asks to bill something else.
  expect(await page.$(button('C1', '[data-queue-entry="21"]'))).toBeNull();
  await act(21, 'Facturer autre chose');
  await page.waitForSelector(button('C1', '[data-queue-entry="21"]'));
  await page.evaluate(axe.source);
  // The check is passed as text because axe exists only in the page, where the line above loaded
  // it. Only the rule names come back, and an empty list means that none was violated in the main
  // area.
  expect(
    await page.evaluate('axe.run("main").then((found) => found.violations.map(({ id }) => id))'),
  ).toEqual([]);
  await act(21, 'Terminer');
  // Ending a visit moves the focus to the next one in the queue.
  await page.waitForSelector('[data-queue-entry="22"]:focus');
  await click(button('Visites passées'));
  await page.waitForSelector('[role=dialog] ::-p-text(Muller)');
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=dialog]', { hidden: true });
  // The whole table is compared: one invoice, on the card that was linked at the start, although
  // billing something else was opened afterwards.
  expect(stored((db) => db.all`SELECT patient_id, total_amount FROM invoices`)).toEqual([
    { patient_id: 1, total_amount: 5235 },
  ]);
});

test('the doctor prepares the acts, and the front desk bills them without leaving the practice’s queue', async () => {
  await begin(22);
  await act(22, 'Passer au paiement');
  // In the doctor's view this prepares an invoice and doesn't take payment, and the button goes so
  // that it isn't prepared twice.
  await act(22, 'C1');
  await see('La préfacture est prête');
  await page.waitForSelector(button('C1', '[data-queue-entry="22"]'), { hidden: true });
  await page.waitForSelector('.mantine-Notification-root button[aria-label^=Masquer]');
  const desk = await application.open();
  await desk.goto(new URL('/calendar', desk.url()).href);
  // A person of the other doctor is pinned beside the queue, which makes this the practice's view.
  await click('[data-calendar-sidebar-person-id="3"] [data-testid=calendar-person-pin]', desk);
  await openQueue(desk);
  await desk.waitForSelector('[data-calendar-person-id="3"] ::-p-text(Aucun rendez-vous)');
  // What the desk types is no draft of a patient's tab.
  await act(22, 'Facturer autre chose', desk);
  await act(22, 'Saisir les actes', desk);
  await desk.waitForSelector('[data-field=code]:focus');
  // The line break is sent as Enter, so the code is entered and then thrown away with the dialog.
  await desk.keyboard.type('c2\n');
  await desk.keyboard.press('Escape');
  await click(button('Abandonner'), desk);
  await desk.waitForSelector('[role=dialog]', { hidden: true });
  const other = await application.open();
  await other.goto(new URL('/calendar', other.url()).href);
  await openQueue(other);
  // This tab opens the payment and leaves it open, so that two tabs are about to bill the same
  // visit.
  await act(22, 'C1', other);
  await other.waitForSelector('[role=dialog]');
  await desk.bringToFront();
  await act(22, 'C1', desk);
  // She knows the way to the card, and doesn't wait for it.
  await desk.keyboard.press('ArrowRight');
  await desk.keyboard.press('Enter');
  await confirm('Imprimer', desk);
  await desk.waitForSelector('[role=dialog]', { hidden: true });
  await other.bringToFront();
  // The desk has been paid by now. The slower tab tries cash and is told that the visit was billed
  // in the meantime.
  await confirm('Espèces', other);
  await see('a été facturé entre-temps', other);
  await other.close();
  await desk.bringToFront();
  await act(22, 'Terminer', desk);
  await see('Plus personne n’attend', desk);
  await desk.close();
  // Nothing was done on the first page since, yet its queue has to empty as well.
  await see('Plus personne n’attend');
  // A single invoice, paid by card, proves that the cash attempt left nothing behind.
  expect(stored((db) => db.all`SELECT payment_method FROM invoices WHERE patient_id = 2`)).toEqual([
    { payment_method: 'card' },
  ]);
  // The prepared invoice was used up by the billing.
  expect(stored((db) => db.value`SELECT count(*) FROM invoices_preview`)).toBe(0);
});

test('a child gets his mother’s card only if somebody says that they are one person', async () => {
  await click('[data-calendar-sidebar-person-id="1"] button');
  // For visit 21 the same button linked the card at once. Here a question comes first, as the
  // phone number agrees but the first name doesn't.
  await act(23, 'même téléphone');
  await see('Est-ce la même personne');
  await click(button('Annuler', '[role=dialog]'));
  await page.waitForSelector('[role=dialog]', { hidden: true });
  await page.waitForSelector(button('même téléphone', '[data-queue-entry="23"]'));
  // Cancelling writes nothing: the patient is still without a card and the offer stays on his
  // entry.
  expect(stored((db) => db.value`SELECT external_patient_id FROM calendar_temp_patients WHERE id = 13`)).toBe(
    null,
  );
});

test('a new card stays open while the doctor links another one to the visit, and his choice holds', async () => {
  stored((db) => {
    addAgendaPatient(db, 14, 'Weis', 'Lou');
    // From 10:00, with a patient who has no card yet, so that creating one and linking one are
    // both on offer.
    addAppointment(db, { id: 24, person: 2, patient: 14, day, minute: 600, length: 30 });
  });
  const desk = await application.openPage('/calendar');
  await openQueue(desk);
  await act(24, 'Créer la fiche', desk);
  await desk.locator('[role=dialog] select').fill('Madame');
  const birthDate = await desk.waitForSelector('[role=dialog] ::-p-aria([name="Date de naissance"])');
  await birthDate!.type('3/4/1990');
  const doctor = await application.openPage('/calendar');
  await openQueue(doctor);
  await act(24, 'même téléphone', doctor);
  await click(button('Oui, la même', '[role=dialog]'), doctor);
  await doctor.waitForSelector(button('Ouvrir le dossier', '[data-queue-entry="24"]'));
  await desk.bringToFront();
  // The desk's tab has learned of the link while its form was still open. Only then does saving
  // test which of the two wins.
  await desk.waitForSelector(button('Ouvrir le dossier', '[data-queue-entry="24"]'));
  await click(button('Enregistrer', '[role=dialog]'), desk);
  await see('Le rendez-vous garde la fiche', desk);
  // The doctor's card 1 remains, and the card saved later doesn't replace it.
  expect(stored((db) => db.value`SELECT external_patient_id FROM calendar_temp_patients WHERE id = 14`)).toBe(
    1,
  );
  // The card stays Élise's for the journeys below.
  stored((db) => db.run`UPDATE calendar_temp_patients SET external_patient_id = NULL WHERE id = 14`);
  // The tests below go on with the shared page, which other tabs have covered.
  await page.bringToFront();
});

test('another agenda’s feed shows the day with its cards, and keeps it when the feed refuses', async () => {
  // Waits until the network is quiet, so that the settings have loaded before anything is typed.
  await page.goto(new URL('/settings/interface', page.url()).href, { waitUntil: 'networkidle0' });
  await page.type('#interface-calendar-ics-url', `${feed.address}/abc\n`);
  await page.waitForSelector('#interface-calendar-ics-refresh');
  // The setting exists, but the path of the address can't be read in it as plain text.
  expect(stored((db) => db.value`SELECT value FROM settings WHERE key = 'calendar-ics-url'`)).not.toContain(
    '/abc',
  );
  await page.goto(new URL('/calendar', page.url()).href);
  await page.waitForSelector('[data-testid=ics-queue-code]::-p-text(C1)');
  // The feed refuses this second reading. The message appears and the entries of the first reading
  // stay on screen.
  await click(button('Actualiser'));
  await see('a été lu trop souvent');
  await see('Marc NEU');
  await click('label::-p-text(Agenda du cabinet)');
  await click(button('Garder aussi'));
  await page.waitForSelector('[data-new-appointment]');
  await click('[aria-label="Masquer le panneau"]');
  await click('label::-p-text(Autre agenda)');
  // Leaves the page on a patient's record, which is where the next test begins.
  await click(button('Ouvrir le dossier'));
});

test('a wrong link is moved to another card from the record', async () => {
  await click('[aria-label="Liens avec l’agenda"]');
  await click(button('Lier à une autre fiche'));
  await page.waitForSelector('[role=dialog] input:focus');
  await page.keyboard.type('thill');
  await page.keyboard.press('Enter');
  await click(button('Déplacer le lien'));
  await see('Aucun patient de l’agenda');
  // The first test linked this patient to card 1. Now he has card 2, and the record that was open
  // has no agenda patient left.
  expect(stored((db) => db.value`SELECT external_patient_id FROM calendar_temp_patients WHERE id = 11`)).toBe(
    2,
  );
});
