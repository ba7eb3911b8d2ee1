import type { AppointmentStatus } from '#shared/agenda/appointment.ts';
import { type Database, type DoctorData, type Sql, sql } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { recalculateQueueForPersonDay } from './queue-numbers.ts';
import { addMinutesDb, dbToIso, insertCalendarRow } from './rows.ts';

/** A stored appointment or note. */
export type EntryRow = {
  id: number;
  parent_id: number | null;
  appointment_type: 'Arvelo' | 'note';
  patient_temp_id: number | null;
  appointment_reason_id: number | null;
  start_at: string;
  end_at: string;
  appointment_status: AppointmentStatus;
  doctor_note: string | null;
  patient_note: string | null;
  note_text: string | null;
  note_type_id: number | null;
};

/** An entry without a person counts as missing. */
export function readEntry(db: Database, id: number): { row: EntryRow; persons: number[] } | undefined {
  const row = db.get<EntryRow>`SELECT * FROM calendar_appointments WHERE id = ${id}`;
  const links = db.all<{ person: number }>`
    SELECT person_id AS person FROM calendar_appointment_persons WHERE appointment_id = ${id} ORDER BY person_id`;
  return row && links.length ? { row, persons: links.map(({ person }) => person) } : undefined;
}

export function insertEntry(db: Database, row: Partial<EntryRow>, persons: readonly number[]): number {
  const id = insertCalendarRow(db, 'calendar_appointments', row);
  for (const person of persons) {
    db.run`INSERT OR IGNORE INTO calendar_appointment_persons (appointment_id, person_id) VALUES (${id}, ${person})`;
  }
  return id;
}

/** Does nothing if the entry is gone already. */
export function removeEntry(here: DoctorData, id: number): void {
  const { db } = here;
  const entry = readEntry(db, id);
  if (!entry) return;
  db.transaction(() => {
    announceEntry(here, id);
    db.run`DELETE FROM calendar_appointment_persons WHERE appointment_id = ${id}`;
    db.run`DELETE FROM calendar_appointments WHERE id = ${id}`;
    if (entry.row.appointment_type === 'note') return;
    for (const person of entry.persons) recalculateQueueForPersonDay(db, person, entry.row.start_at);
  });
}

/**
 * Announces the places where an entry shows now: its own, and those of its parent and children. Call it inside the
 * transaction, and both before and after a change that moves the entry.
 */
export function announceEntry(here: DoctorData, id: number): void {
  const parent = sql`(SELECT parent_id FROM calendar_appointments WHERE id = ${id})`;
  announceEntries(here, sql`(id = ${id} OR parent_id = ${id} OR id = ${parent})`);
}

/** Announces, for each person, the period that the matching entries span. */
export function announceEntries({ db, doctor }: DoctorData, condition: Sql): void {
  const periods = db.all<{ person: number; first: string; last: string }>`
    SELECT person_id AS person, min(start_at) AS first, max(end_at) AS last
    FROM calendar_appointments CROSS JOIN calendar_appointment_persons ON appointment_id = id
    WHERE ${condition} GROUP BY person_id`;
  for (const { person, first, last } of periods) {
    // Later appointments of the same slot may have been renumbered.
    announce('appointments', doctor, { person, from: dbToIso(first), to: dbToIso(addMinutesDb(last, 90)) });
  }
}
