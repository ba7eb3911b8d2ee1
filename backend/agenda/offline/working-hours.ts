/*
 * Keeps each person's weekly working hours and the dated exceptions to them. Both kinds share
 * saveRow and deleteRow, which differ only by the table they are given, tie every row to its
 * person and announce the change for that person. Exceptions are compared and stored in the
 * database's form of a moment and leave here as ISO times.
 */
import type { WorkingHours, WorkingHoursException } from '#shared/agenda/persons.ts';
import { type Database, type DoctorData, sql } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { refuse } from '../../core/refusal.ts';
import type { exception, hours, Parsed } from '../inputs.ts';
import { requirePerson } from './persons.ts';
import { dbToIso, insertCalendarRow, updateCalendarRow } from './rows.ts';

const HOURS = 'calendar_person_working_hours';
const EXCEPTIONS = 'calendar_person_working_hours_exceptions';

/** Without an id, the row is a new one. */
interface Place {
  person: number;
  id?: number;
}

export function listWorkingHours(db: Database, person: number): WorkingHours[] {
  requirePerson(db, person);
  return db.all<WorkingHours>`
    SELECT id, day_of_week AS dayOfWeek, start_time AS startTime, end_time AS endTime
    FROM calendar_person_working_hours WHERE person_id = ${person} ORDER BY day_of_week, start_time`;
}

export function saveWorkingHours(here: DoctorData, input: Place & Parsed<typeof hours>): WorkingHours {
  const { dayOfWeek, startTime, endTime } = input;
  // A range of no length is refused as well.
  if (endTime <= startTime) refuse('agenda_end_before_start');
  const id = saveRow(here, HOURS, input, {
    day_of_week: dayOfWeek,
    start_time: startTime,
    end_time: endTime,
  });
  return { id, dayOfWeek, startTime, endTime };
}

/**
 * Replaces the person's whole week. The old rows get no successors with the same ids, and one
 * refused range rolls everything back, the deletion included.
 */
export function replaceWorkingHours(here: DoctorData, person: number, week: Parsed<typeof hours>[]) {
  return here.db.transaction(() => {
    here.db.run`DELETE FROM calendar_person_working_hours WHERE person_id = ${person}`;
    for (const range of week) saveWorkingHours(here, { person, ...range });
    // An empty week saves no row, so without this line nobody would hear that the hours were
    // cleared.
    announce('workingHours', here.doctor, { person });
    // Also refuses an unknown person when the week is empty and no save has checked him.
    return listWorkingHours(here.db, person);
  });
}

export function listExceptions(db: Database, person: number): WorkingHoursException[] {
  requirePerson(db, person);
  return db.all<WorkingHoursException>`
    SELECT id, status, start_at AS startAt, end_at AS endAt
    FROM calendar_person_working_hours_exceptions WHERE person_id = ${person} ORDER BY start_at`.map(
    withIsoTimes,
  );
}

export function saveException(here: DoctorData, input: Place & Parsed<typeof exception>) {
  const { status, startAt, endAt } = input;
  // Must compare the times before they are converted, while both are still in the database's form.
  if (endAt <= startAt) refuse('agenda_end_before_start');
  const id = saveRow(here, EXCEPTIONS, input, { status, start_at: startAt, end_at: endAt });
  return withIsoTimes({ id, status, startAt, endAt });
}

/**
 * For example, '2026-03-02 08:30:00' becomes '2026-03-02T08:30:00.000Z'.
 */
const withIsoTimes = (row: WorkingHoursException): WorkingHoursException => ({
  ...row,
  startAt: dbToIso(row.startAt),
  endAt: dbToIso(row.endAt),
});

export const deleteWorkingHours = (here: DoctorData, place: Place) => deleteRow(here, HOURS, place);
export const deleteException = (here: DoctorData, place: Place) => deleteRow(here, EXCEPTIONS, place);

/**
 * Inserts or updates a row and returns its id. An unknown person is refused before anything is
 * written.
 */
function saveRow(
  { db, doctor }: DoctorData,
  table: string,
  { person, id }: Place,
  columns: Record<string, string | number>,
): number {
  return db.transaction(() => {
    requirePerson(db, person);
    announce('workingHours', doctor, { person });
    if (!id) return insertCalendarRow(db, table, { person_id: person, ...columns });
    // The update below goes by id alone, so this check keeps a row from being changed in the name
    // of another person.
    if (!db.get`SELECT 1 FROM ${sql.named(table)} WHERE id = ${id} AND person_id = ${person}`)
      refuse('not_found');
    updateCalendarRow(db, table, id, columns);
    return id;
  });
}

function deleteRow({ db, doctor }: DoctorData, table: string, { person, id }: Place): void {
  // A row of another person doesn't match either, so it is answered like a missing one and nothing
  // is announced.
  const { changes } = db.run`DELETE FROM ${sql.named(table)} WHERE id = ${id} AND person_id = ${person}`;
  if (!changes) refuse('not_found');
  announce('workingHours', doctor, { person });
}
