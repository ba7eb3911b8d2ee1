/*
 * Puts agendas, patients and appointments straight into a doctor's database file, and finds the
 * place on screen where a minute of the day is shown. Days are passed as text and times as minutes
 * since midnight, which are converted just before they are stored. An agenda has to exist before
 * appointments are added, because these look up its reason, and their patient is added first too.
 */
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { Database } from '#backend/core/database.ts';
import { writeJson } from '#backend/core/files/files.ts';
import { mondayOf } from '#shared/agenda/grid/periods.ts';
import { instantAt } from '#shared/agenda/grid/wall-clock.ts';
import { addDays, localDay, utcMoment } from '#shared/dates.ts';

/** A day of the week that the agenda opens on: 0 is Monday. */
export const weekDay = (index: number): string => addDays(mondayOf(localDay()), index);

/**
 * Turns a day and a minute into the text that the appointment columns hold: minute 540 stands for
 * 09:00 of that day.
 */
export const storedTime = (day: string, minute: number): string =>
  utcMoment(new Date(instantAt(day, minute)));

/** Opens a doctor's database for `use`, also while the application runs. */
export function inDatabase<Result>(data: string, doctor: string, use: (db: Database) => Result): Result {
  const db = new Database(join(data, 'multi-corvan-tide', doctor, 'db.db'));
  try {
    // The work must be synchronous: the database is closed as soon as this returns, also when it
    // throws, so a promise would go on with a closed one.
    return db.transaction(() => use(db));
  } finally {
    db.close();
  }
}

/**
 * One fixed moment for all rows, so that no test depends on when it runs.
 */
const stamp = '2026-01-01 00:00:00';

/** Gives a doctor an agenda with these persons, who work on weekdays and offer one reason, whose id is the first person's. */
export function addAgenda(data: string, doctor: string, persons: Record<number, string>): void {
  writeJson(join(data, 'isServer.json'), { isServer: true });
  inDatabase(data, doctor, (db) => {
    // Integer keys are listed in ascending order, however the object was written. The first person
    // is thus the one with the lowest id: { 2: …, 1: … } starts with 1.
    const ids = Object.keys(persons).map(Number);
    // Plain inserts without a conflict clause, so an agenda is meant to be added once for each
    // doctor.
    db.run`INSERT INTO settings (key, value) VALUES ('calendarPracticeMode', 'offline'), ('calendarOfflineOpenedAt', ${stamp})`;
    db.run`INSERT INTO calendar_reasons (id, reason_name, color, duration_minutes, is_default, created_at, updated_at)
      VALUES (${ids[0]!}, 'Consultation', '#3b82f6', 15, 1, ${stamp}, ${stamp})`;
    for (const id of ids) {
      db.run`INSERT INTO calendar_persons (id, full_name, role_id, created_at, updated_at)
        VALUES (${id}, ${persons[id]!}, ${id === ids[0] ? 1 : 2}, ${stamp}, ${stamp})`;
      db.run`INSERT INTO calendar_reason_persons (reason_id, person_id) VALUES (${ids[0]!}, ${id})`;
      // Here Monday is 1 and Friday 5, whereas weekDay counts Monday as 0.
      for (const weekday of [1, 2, 3, 4, 5]) {
        db.run`INSERT INTO calendar_person_working_hours (person_id, day_of_week, start_time, end_time, created_at, updated_at)
          VALUES (${id}, ${weekday}, '08:00:00', '18:00:00', ${stamp}, ${stamp})`;
      }
    }
  });
}

/**
 * All patients get the same phone number, which lets tests offer a card by phone. A cardId links
 * the patient to that card from the start, and null leaves him without one.
 */
export function addAgendaPatient(
  db: Database,
  id: number,
  surname: string,
  name: string,
  cardId: number | null = null,
): void {
  db.run`INSERT INTO calendar_temp_patients (id, surname, name, phone, external_patient_id, created_at, updated_at)
    VALUES (${id}, ${surname}, ${name}, '621 000 001', ${cardId}, ${stamp}, ${stamp})`;
}

export function addAppointment(
  db: Database,
  entry: {
    id: number;
    person: number;
    patient: number;
    day: string;
    minute: number;
    /**
     * In minutes: 540 with a length of 30 is stored as 09:00 to 09:30.
     */
    length: number;
    status?: string;
  },
): void {
  const { id, person, patient, day, minute, length, status = 'approved' } = entry;
  // The reason is the one with the lowest id, so the caller needn't know which ids addAgenda gave
  // out.
  db.run`INSERT INTO calendar_appointments (id, patient_temp_id, appointment_reason_id, start_at, end_at,
      appointment_status, appointment_type, created_at, updated_at)
    VALUES (${id}, ${patient}, (SELECT min(id) FROM calendar_reasons), ${storedTime(day, minute)},
      ${storedTime(day, minute + length)}, ${status}, 'Arvelo', ${stamp}, ${stamp})`;
  // The person is stored in a table of its own, and without this row the appointment would belong
  // to nobody.
  db.run`INSERT INTO calendar_appointment_persons (appointment_id, person_id) VALUES (${id}, ${person})`;
}

export const columnOf = (person: number, day: string): string =>
  `[data-person="${person}"][data-date="${day}"]`;

/** The point of the window at which a column shows a minute. */
export async function pointAt(
  page: Page,
  person: number,
  day: string,
  minute: number,
): Promise<[number, number]> {
  // Waits until the surrounding grid is no longer busy, because a column that is still loading may
  // move.
  const column = await page.waitForSelector(`[aria-busy=false] ${columnOf(person, day)}`);
  const { x, y, width, height } = (await column!.boundingBox())!;
  // A column spans 24 hours, or 1440 minutes. If it is 960 pixels high, minute 540 lies 360 below
  // its top.
  return [x + width / 3, y + (height * minute) / 1440];
}
