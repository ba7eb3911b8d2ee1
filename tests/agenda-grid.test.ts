/*
 * Tests the calendar grid with real mouse moves in two windows, one in a doctor's account and one
 * for the whole practice, and checks both what is drawn and what is stored. The tests build on one
 * another: appointments 21 to 25 are laid out once, and each test starts where the previous one
 * left them. `drag` leaves the button pressed, so that a test can cancel, switch windows or let
 * `confirmDrop` finish. Stored results are polled, as saving takes a moment.
 */
import { join } from 'node:path';
import axe from 'axe-core';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Database } from '#backend/core/database.ts';
import { writeJson } from '#backend/core/files/files.ts';
import {
  addAgenda,
  addAgendaPatient,
  addAppointment,
  columnOf,
  inDatabase,
  pointAt,
  storedTime,
  weekDay,
} from './agenda-practice.ts';
import { type Application, addDoctor, startApplication } from './application.ts';
import { addPractice } from './practice.ts';
import { testPrinter } from './printer.ts';

const [weber, kremer] = ['90000001', '90000002'];
const [monday, tuesday, wednesday] = [weekDay(0), weekDay(1), weekDay(2)];
const printer = testPrinter();
let application: Application;
/** The doctor's own agenda, and that of the whole practice. */
let page: Page;
let practice: Page;

beforeAll(async () => {
  printer.works();
  application = await startApplication((data) => {
    addPractice(data);
    addDoctor(data, kremer, 'Dr Paul Kremer');
    addAgenda(data, weber, { 1: 'Dr Anna Weber', 2: 'Léa Hoffmann' });
    addAgenda(data, kremer, { 3: 'Dr Paul Kremer' });
    inDatabase(
      data,
      kremer,
      (db) =>
        db.run`INSERT INTO patients (title, surname, name, matricule, address)
        VALUES ('Monsieur', 'Kayser', 'Tom', 1990010112345, '')`,
    );
    // The id refers to the patient inserted just above, the first row in Kremer's database. The
    // last test opens him from this list.
    const recent = { patientId: 1, patientName: 'Kayser Tom', doctorCode: kremer };
    writeJson(join(data, 'recentPatients.json'), [
      { ...recent, doctorName: 'Dr Paul Kremer', openedAt: new Date().toISOString() },
    ]);
    inDatabase(data, weber, (db) => {
      addAgendaPatient(db, 11, 'Muller', 'Élise', 1);
      // The markup in the name must come out as plain characters when the day is printed.
      addAgendaPatient(db, 12, 'Thill', '<b>Jos</b>', 2);
      // Monday then holds 09:00–09:30, 11:00–12:00, a finished visit at 11:10–11:15 inside that
      // hour, 12:30–12:45, and a cancelled one at 13:20. Free time, totals and overlaps below are
      // worked out from these.
      addAppointment(db, { id: 21, person: 1, patient: 11, day: monday, minute: 540, length: 30 });
      addAppointment(db, { id: 22, person: 1, patient: 12, day: monday, minute: 660, length: 60 });
      addAppointment(db, {
        id: 23,
        person: 1,
        patient: 11,
        day: monday,
        minute: 670,
        length: 5,
        status: 'finished',
      });
      addAppointment(db, { id: 24, person: 1, patient: 11, day: monday, minute: 750, length: 15 });
      addAppointment(db, {
        id: 25,
        person: 1,
        patient: 12,
        day: monday,
        minute: 800,
        length: 15,
        status: 'rejected',
      });
    });
  });
  practice = await application.open();
  await practice.locator('#left-menu-calendar').click();
  await chooseView(practice, '7 jours');
  page = await application.openPage('/calendar');
  await chooseView(page, '7 jours');
});
afterAll(async () => {
  await application.stop();
  printer.remove();
});

type Spot = [person: number, day: string, minute: number];

const chooseView = (at: Page, name: string) => at.locator(`label::-p-text(${name})`).click();
/**
 * Looks inside the column of one person and day, so a match also shows where the appointment
 * stands.
 */
const entry = (id: number, person: number, day: string) => `${columnOf(person, day)} [data-event-id="${id}"]`;
/**
 * Goes to the database directly, past the application, so an open window isn't told of a change
 * made here.
 */
const read = <Result>(doctor: string, query: (db: Database) => Result) =>
  inDatabase(application.data, doctor, query);
/**
 * Gives undefined when the appointment isn't in that doctor's database, which is how a move to
 * another doctor is recognised.
 */
const stored = (doctor: string, id: number) =>
  read(
    doctor,
    (db) => db.get`SELECT start_at, end_at, person_id FROM calendar_appointments
    JOIN calendar_appointment_persons ON appointment_id = id WHERE id = ${id}`,
  );
const expectStored = (doctor: string, id: number, [person_id, day, minute]: Spot, length: number) =>
  expect
    .poll(() => stored(doctor, id))
    .toEqual({ person_id, start_at: storedTime(day, minute), end_at: storedTime(day, minute + length) });

/** Presses and moves, without releasing. */
async function drag(at: Page, from: Spot, to: Spot): Promise<void> {
  // Where the appointment is grabbed counts: the distance from its start is kept. Taken at 550,
  // ten minutes after 540, and dropped at 610, it starts at 600.
  await at.mouse.move(...(await pointAt(at, ...from)));
  await at.mouse.down();
  await at.mouse.move(...(await pointAt(at, ...to)), { steps: 3 });
}

async function confirmDrop(at: Page): Promise<void> {
  await at.mouse.up();
  // Enter goes to the focused button, so the question must have taken the focus first.
  await at.waitForSelector('[data-testid=move-appointment-confirm] button:focus');
  await at.keyboard.press('Enter');
  await at.waitForSelector('[role=dialog]', { hidden: true });
}

test('the week shows overlapping appointments side by side, leaves out a cancelled one, and is accessible', async () => {
  const [long, short] = await Promise.all(
    [22, 23].map(async (id) => (await page.waitForSelector(entry(id, 1, monday)))!.boundingBox()),
  );
  // The short visit begins where the long one ends on the screen, give or take a pixel of
  // rounding.
  expect(short!.x).toBeGreaterThanOrEqual(long!.x + long!.width - 1);
  // Five minutes would be too low to read at true scale, so the height has a lower limit.
  expect(short!.height).toBeGreaterThanOrEqual(19);
  expect(await page.$('[data-event-id="25"]')).toBeNull();
  await page.evaluate(axe.source);
  const { violations } = (await page.evaluate('axe.run("main")')) as axe.AxeResults;
  expect(violations.filter(({ impact }) => impact === 'serious' || impact === 'critical')).toEqual([]);
});

test('the day list prints, with the time that is really free', async () => {
  await page.locator(`[data-print-day="${monday}"]`).click();
  await page.locator('label::-p-text(Créneaux libres)').click();
  await page.locator('[role=dialog] button::-p-text(Imprimer)').click();
  await page.waitForSelector('[role=dialog]', { hidden: true });
  const [sheet] = await printer.sheets();
  // The cancelled appointment is left out. The total adds up lengths, 30 + 60 + 5 + 15 = 110
  // minutes, so the overlapping visit counts in full.
  expect(sheet).toMatch(/4 rendez-vous 09:00 – 12:45 1 h 50 planifiées/);
  expect(sheet).toContain('Thill <b>Jos</b>');
  // Free time begins after the latest end so far. The visit that ends at 11:15 lies inside one
  // that lasts until 12:00, so no gap opens at 11:15.
  expect(sheet!.match(/Libre · \S+ – \S+/g)).toEqual(['Libre · 09:30 – 11:00', 'Libre · 12:00 – 12:30']);
});

test('an appointment is moved and resized; Escape, or a no, leaves it where it was', async () => {
  await drag(page, [1, monday, 550], [1, tuesday, 700]);
  await page.waitForSelector('[data-drop-preview-for="21"]');
  await page.keyboard.press('Escape');
  await page.waitForSelector('[data-drop-preview-for]', { hidden: true });
  // The button is released only after Escape; this must not drop the appointment after all.
  await page.mouse.up();

  await drag(page, [1, monday, 550], [1, tuesday, 700]);
  await page.mouse.up();
  await page.locator('[role=dialog] button::-p-text(Annuler)').click();
  await page.waitForSelector('[role=dialog]', { hidden: true });
  // Both ways of backing out have been tried by now, and the stored time is still the first one.
  await expectStored(weber, 21, [1, monday, 540], 30);

  await drag(page, [1, monday, 550], [1, tuesday, 610]);
  await confirmDrop(page);
  await expectStored(weber, 21, [1, tuesday, 600], 30);
  // Two and a half minutes before the end at 630 is the lower edge, which resizes instead of
  // moving. Pulled to 660, the appointment keeps its start and lasts 60 minutes.
  await drag(page, [1, tuesday, 627.5], [1, tuesday, 660]);
  await confirmDrop(page);
  await expectStored(weber, 21, [1, tuesday, 600], 60);
});

test('another window moves an appointment to another doctor, without disturbing a drag here', async () => {
  // Stays unreleased while the other window works, and is confirmed only at the end of the test.
  await drag(page, [1, tuesday, 620], [1, wednesday, 620]);
  await practice.bringToFront();
  // The columns of both persons are needed in this window for a drag from one to the other.
  for (const person of [1, 3])
    await practice
      .locator(`[data-calendar-sidebar-person-id="${person}"] [data-testid=calendar-person-pin]`)
      .click();
  await practice.waitForSelector(entry(24, 1, monday));
  // Taken 7 minutes after its start at 750, so dropping at 547 gives 540.
  await drag(practice, [1, monday, 757], [3, monday, 547]);
  await confirmDrop(practice);
  await practice.waitForSelector(entry(24, 3, monday));
  // The appointment changes databases: it appears in Kremer's under the same id and disappears
  // from Weber's.
  await expectStored(kremer, 24, [3, monday, 540], 15);
  await expect.poll(() => stored(weber, 24)).toBeUndefined();

  await page.bringToFront();
  await page.waitForSelector('[data-event-id="24"]', { hidden: true });
  // The drag begun before the other window's change still holds: 620 less the 20 minutes from the
  // start gives 600.
  await confirmDrop(page);
  await expectStored(weber, 21, [1, wednesday, 600], 60);
});

test('a refused move says why, and the appointment goes back', async () => {
  await page.locator('[data-calendar-sidebar-person-id="1"] [data-testid=calendar-person-pin]').click();
  await page.locator('[data-calendar-sidebar-person-id="2"] button').click();
  // The visit begins, and this window hasn't heard of it yet.
  read(
    weber,
    (db) => db.run`UPDATE calendar_appointments SET appointment_status = 'in_progress' WHERE id = 21`,
  );
  await drag(page, [1, wednesday, 620], [2, tuesday, 620]);
  await confirmDrop(page);
  await page.waitForSelector('[role=alert] ::-p-text(ne change plus de personne)');
  // The refusal has to undo the move on the screen as well, so the entry is looked for in its old
  // column and must be missing from the new one.
  await page.waitForSelector(entry(21, 1, wednesday));
  expect(await page.$(entry(21, 2, tuesday))).toBeNull();
});

test('in the month an appointment keeps its time, and the view is saved', async () => {
  await chooseView(page, 'Mois');
  const centreOf = async (selector: string) => {
    // Waits until the month is no longer busy, since a box measured while entries are still
    // arriving could be out of place by the time of the click.
    const { x, y, width, height } = (await (await page.waitForSelector(
      `[aria-busy=false] [data-month]${selector}`,
    ))!.boundingBox())!;
    return [x + width / 2, y + height / 2] as const;
  };
  await page.mouse.move(...(await centreOf(entry(22, 1, monday))));
  await page.mouse.down();
  await page.mouse.move(...(await centreOf(columnOf(2, tuesday))), { steps: 3 });
  await confirmDrop(page);
  // A day in the month has no hours to aim at: person and day change, while the start at 660
  // stays.
  await expectStored(weber, 22, [2, tuesday, 660], 60);
  // The view must have reached the database before the reload, which could otherwise come too
  // early.
  await expect
    .poll(() => read(weber, (db) => db.value`SELECT value FROM settings WHERE key = 'calendar-state'`))
    .toContain('month');
  await page.reload();
  await chooseView(page, 'Mois');
  await page.waitForSelector(`[data-month]${entry(21, 1, wednesday)}`);
});

test('a caller’s visits are found by keyboard, and a slot is drawn in the grid', async () => {
  await page.keyboard.press('/');
  await page.waitForSelector('main input[aria-keyshortcuts="/"]:focus');
  await page.keyboard.type('muller\n');
  await page.waitForSelector('aside[aria-label="Muller Élise"] ::-p-text(Nombre total de visites)');
  await page.keyboard.press('Escape');
  await page.waitForSelector('aside[aria-label="Muller Élise"]', { hidden: true });

  await chooseView(page, 'Semaine');
  await page.waitForSelector('[data-timegrid-header]');
  await page.locator(entry(23, 1, monday)).wait();
  await page.focus('[data-grid-scroller]');
  await page.keyboard.press('Enter');
  // Enter on the grid goes into its entries. Appointment 21 was moved to Wednesday by earlier
  // tests, so Monday offers 23 first, and the arrow then leads on to 21.
  await page.waitForSelector('[data-event-id="23"]:focus');
  await page.keyboard.press('ArrowRight');
  await page.waitForSelector('[data-event-id="21"]:focus');
  // From 09:05 to 09:50 the slot is drawn as 09:00–10:00: the start goes down and the end up to a
  // quarter hour.
  await drag(page, [1, tuesday, 545], [1, tuesday, 590]);
  await page.mouse.up();
  // The pointer leaves the grid, so the slot has to stay without it.
  await page.mouse.move(0, 0);
  await page.waitForSelector(`${columnOf(1, tuesday)} ::-p-text(09:00 – 10:00)`);
});

test('the practice’s agenda opens recent records in their doctors’ accounts, one after the other', async () => {
  // Opening Thill's record here is what puts him in the list of recent patients that the other
  // window reads.
  await page.goto(new URL('/patients/patient-search', page.url()).href);
  await page.locator('main input').fill('thill');
  await page.locator('[role=option] ::-p-text(Thill)').click();
  await page.waitForSelector('[data-patient-header="2"]');
  await practice.bringToFront();
  const openRecent = async (name: string) => {
    await practice.locator('[aria-label="Patients récents"]').click();
    await practice.locator(`[role=dialog] button ::-p-text(${name})`).click();
    await practice.waitForSelector(`[data-patient-header] ::-p-text(${name})`);
  };
  await openRecent('Thill');
  await practice.goBack();
  await practice.waitForSelector('[aria-label="Patients récents"]');
  // Leaves Weber's account, which opening Thill had entered. Kayser belongs to Kremer, so the next
  // record must open in another account.
  await practice.locator('a[href="/leave"]').click();
  await practice.waitForSelector('main button ::-p-text(Dr Paul Kremer)');
  await practice.goBack();
  await openRecent('Kayser');
});
