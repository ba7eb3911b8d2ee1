/*
 * Keeps the persons who have an agenda at a doctor. Rows are turned into the shared person type in
 * one place, the list, and single lookups, creation and updates all return their result through
 * it. Each write announces a change of the agenda's setup.
 */
import { byName, type CalendarPerson } from '#shared/agenda/persons.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { refuse } from '../../core/refusal.ts';
import type { newPerson, Parsed, personChanges } from '../inputs.ts';
import { hasRow, insertCalendarRow, updateCalendarRow } from './rows.ts';

type Changes = Parsed<typeof personChanges>;
/**
 * The flags arrive from the database as numbers and become booleans in listPersons.
 */
type Row = Pick<CalendarPerson, 'id' | 'name' | 'role'> & Record<'parent' | 'child' | 'holidays', number>;

export function listPersons({ db, doctor }: DoctorData): CalendarPerson[] {
  return db.all<Row>`
    SELECT id, full_name AS name, role_id AS role, is_selectable_as_parent AS parent,
      is_selectable_as_child AS child, show_school_holidays AS holidays
    FROM calendar_persons`
    .map(({ parent, child, holidays, ...person }) => ({
      ...person,
      doctorCode: doctor,
      isSelectableAsParent: parent === 1,
      isSelectableAsChild: child === 1,
      showSchoolHolidays: holidays === 1,
    }))
    .sort(byName);
}

/**
 * Searches the whole list, so a single person has the same shape as a listed one, and an unknown
 * id is refused.
 */
export const getPerson = (here: DoctorData, id: number): CalendarPerson =>
  listPersons(here).find((person) => person.id === id) ?? refuse('agenda_person_missing');

/** Asking the wrong doctor about a person must not look like an empty agenda. */
export function requirePerson(db: Database, id: number): void {
  if (!hasRow(db, 'calendar_persons', id)) refuse('agenda_person_missing');
}

export function createPerson(here: DoctorData, person: Parsed<typeof newPerson>): CalendarPerson {
  const id = insertCalendarRow(here.db, 'calendar_persons', columnsOf(person));
  announce('agendaSetup', here.doctor);
  return getPerson(here, id);
}

export function updatePerson(here: DoctorData, id: number, changes: Changes): CalendarPerson {
  updateCalendarRow(here.db, 'calendar_persons', id, columnsOf(changes));
  announce('agendaSetup', here.doctor);
  return getPerson(here, id);
}

/**
 * Fields that weren't given stay undefined: an update leaves those columns alone, and an insert
 * gives them their defaults.
 */
const columnsOf = (person: Changes) => ({
  full_name: person.name,
  role_id: person.role,
  is_selectable_as_parent: person.isSelectableAsParent,
  is_selectable_as_child: person.isSelectableAsChild,
  show_school_holidays: person.showSchoolHolidays,
});

export function deletePerson(here: DoctorData, id: number): void {
  const { db, doctor } = here;
  // Refuses an unknown id before anything is deleted, and supplies the name for the refusal below.
  const { name } = getPerson(here, id);
  // Any linked entry blocks the deletion, whatever its type, status or date.
  if (db.get`SELECT 1 FROM calendar_appointment_persons WHERE person_id = ${id}`)
    refuse('HAS_APPOINTMENTS', { name });
  // Working hours, exceptions and offered reasons go together with the person, so a failure
  // halfway leaves all of them in place.
  db.transaction(() => {
    db.run`DELETE FROM calendar_person_working_hours WHERE person_id = ${id}`;
    db.run`DELETE FROM calendar_person_working_hours_exceptions WHERE person_id = ${id}`;
    db.run`DELETE FROM calendar_reason_persons WHERE person_id = ${id}`;
    db.run`DELETE FROM calendar_persons WHERE id = ${id}`;
    announce('agendaSetup', doctor);
  });
}
