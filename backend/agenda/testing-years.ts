/*
 * Fills a doctor's offline agenda with years of appointments, for tests that need a large one.
 * Persons, reason and patients come first because the appointments refer to their ids. All of it
 * runs in one transaction, and the many appointments go through two prepared statements.
 */
import { addDays, localDay, utcMoment } from '#shared/dates.ts';
import type { DoctorData } from '../core/database.ts';
import { ensureOfflineDoctor } from './mode.ts';
import { createPerson } from './offline/persons.ts';
import { createReason } from './offline/reasons.ts';
import { insertCalendarRow } from './offline/rows.ts';

const PATIENTS = 20_000;

/** Adds five persons with 750 appointments a week, from ten years ago until next month. Returns the persons' ids. */
export function seedLargeAgenda(here: DoctorData): number[] {
  const { db } = here;
  return db.transaction(() => {
    const persons = [1, 2, 3, 4, 5].map((number) => createPerson(here, { name: `Dr Banc ${number}` }).id);
    const reason = createReason(here, {
      reasonName: 'Consultation',
      color: '#06b6d4',
      personIds: persons,
    }).id;
    ensureOfflineDoctor(here);
    // Every fifth patient is a Müller, which makes 4,000 of them and 16,000 named Schmit.
    const patients = Array.from({ length: PATIENTS }, (_, index) =>
      insertCalendarRow(db, 'calendar_temp_patients', {
        surname: `${index % 5 ? 'Schmit' : 'Müller'} ${index}`,
        name: 'Jean',
        phone: `621${100_000 + index}`,
        street: 'rue de la Gare',
        city: 'Luxembourg',
      }),
    );
    const insert = db.connection.prepare(`INSERT INTO calendar_appointments
      (id, patient_temp_id, appointment_reason_id, start_at, end_at, created_at, updated_at) VALUES (?, ?, ?, ?, ?, ?, ?)`);
    const link = db.connection.prepare('INSERT INTO calendar_appointment_persons VALUES (?, ?)');
    // The ids are counted here from 1, so the table must have no appointments yet.
    let id = 0;
    for (let offset = -3652; offset < 35; offset++) {
      const opening = new Date(`${addDays(localDay(), offset)}T08:00:00`);
      // Skips Sunday (0) and Saturday (6).
      if (opening.getDay() % 6 === 0) continue;
      // Thirty slots of 20 minutes run from 08:00 to 18:00.
      for (let slot = 0; slot < 30; slot++) {
        const [start, end] = [slot, slot + 1].map((index) =>
          utcMoment(new Date(+opening + index * 20 * 60_000)),
        );
        for (const person of persons) {
          // 7919 shares no factor with 20,000, so every patient has a turn before one comes again:
          // the indexes start 7919, 15838, 3757.
          insert.run(++id, patients[(id * 7919) % PATIENTS]!, reason, start!, end!, start!, start!);
          link.run(id, person);
        }
      }
    }
    return persons;
  });
}
