/*
 * Manages the reasons for appointments, with their durations and the persons who offer them. Names
 * are stored encoded and decoded on reading. The offers live in a table of their own, which
 * setReasonPersons rewrites as a whole for creation, update and deletion alike. Creation inserts
 * the row and then hands over to updateReason, which sets the persons, announces the change and
 * reads the result back.
 */
import { type AppointmentReason, decodeReasonName, encodeReasonName } from '#shared/agenda/reasons.ts';
import { type Database, type DoctorData, type Sql, sql } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { refuse } from '../../core/refusal.ts';
import type { newReason, Parsed, reasonChanges } from '../inputs.ts';
import { listPersons, requirePerson } from './persons.ts';
import { insertCalendarRow, updateCalendarRow } from './rows.ts';

export const DEFAULT_MINUTES = 30;

type Changes = Parsed<typeof reasonChanges>;
/**
 * The row as the database returns it: the name still encoded, the flag a number and the persons a
 * JSON text.
 */
type Row = Pick<AppointmentReason, 'id' | 'color' | 'durationMinutes'> & {
  reasonName: string;
  isDefault: number;
  persons: string;
};

/** Lists reasons in the order in which they were created. */
export function listReasons(db: Database, condition: Sql = sql`1`): AppointmentReason[] {
  // A reason that nobody offers yields an empty JSON array, not null, so the parsing below works
  // for it too.
  return db.all<Row>`
    SELECT id, reason_name AS reasonName, color, duration_minutes AS durationMinutes, is_default AS isDefault,
      (SELECT json_group_array(json_object('personId', person_id)) FROM calendar_reason_persons
        WHERE reason_id = id) AS persons
    FROM calendar_reasons WHERE ${condition} ORDER BY id`.map((row) => ({
    ...row,
    reasonName: decodeReasonName(row.reasonName),
    isDefault: row.isDefault === 1,
    persons: JSON.parse(row.persons),
  }));
}

export function listPersonReasons(db: Database, person: number): AppointmentReason[] {
  // Without this check, an unknown person would look like one who offers no reasons.
  requirePerson(db, person);
  return listReasons(
    db,
    sql`id IN (SELECT reason_id FROM calendar_reason_persons WHERE person_id = ${person})`,
  );
}

/** Without `personIds`, every person offers the new reason. */
export function createReason(here: DoctorData, reason: Parsed<typeof newReason>): AppointmentReason {
  // The transaction in updateReason runs inside this one, so a reason never remains without its
  // persons if setting them fails.
  return here.db.transaction(() => {
    const columns = columnsOf({ ...reason, durationMinutes: reason.durationMinutes ?? DEFAULT_MINUTES });
    const id = insertCalendarRow(here.db, 'calendar_reasons', columns);
    // An empty list counts as none given, so everyone offers the reason. With updateReason, an
    // empty list means that nobody does.
    const personIds = reason.personIds?.length ? reason.personIds : listPersons(here).map((each) => each.id);
    return updateReason(here, id, { personIds });
  });
}

export function updateReason({ db, doctor }: DoctorData, id: number, changes: Changes): AppointmentReason {
  return db.transaction(() => {
    if (!updateCalendarRow(db, 'calendar_reasons', id, columnsOf(changes))) refuse('agenda_reason_missing');
    // Undefined leaves the offers as they are; an empty array is truthy and removes them all.
    if (changes.personIds) setReasonPersons(db, id, changes.personIds);
    announce('agendaSetup', doctor);
    return listReasons(db, sql`id = ${id}`)[0]!;
  });
}

/**
 * A name that isn't given must stay undefined and not be encoded, or an update would overwrite the
 * stored one.
 */
const columnsOf = ({ reasonName, durationMinutes, color, isDefault }: Changes) => ({
  reason_name: reasonName && encodeReasonName(reasonName),
  duration_minutes: durationMinutes,
  color,
  is_default: isDefault,
});

/**
 * Replaces the whole set. The ids are selected from the persons table, so unknown ones drop out
 * silently and duplicates count once: with persons 1 and 2 stored, [2, 2, 9] leaves only 2.
 */
function setReasonPersons(db: Database, id: number, personIds: readonly number[]): void {
  db.run`DELETE FROM calendar_reason_persons WHERE reason_id = ${id}`;
  db.run`INSERT INTO calendar_reason_persons (reason_id, person_id)
    SELECT ${id}, id FROM calendar_persons WHERE id IN ${sql.list(personIds)}`;
}

/** The reason's appointments stay, without a reason. */
export function deleteReason({ db, doctor }: DoctorData, id: number): void {
  db.transaction(() => {
    if (!db.run`DELETE FROM calendar_reasons WHERE id = ${id}`.changes) refuse('agenda_reason_missing');
    // With an empty list, this only deletes the offers.
    setReasonPersons(db, id, []);
    db.run`UPDATE calendar_appointments SET appointment_reason_id = NULL WHERE appointment_reason_id = ${id}`;
    announce('agendaSetup', doctor);
  });
}

/** Returns the reason's duration if one of the persons offers it, else undefined. */
export const offeredDuration = (db: Database, id: number, persons: readonly number[]) =>
  db.value<number>`
    SELECT duration_minutes FROM calendar_reasons JOIN calendar_reason_persons ON reason_id = id
    WHERE id = ${id} AND person_id IN ${sql.list(persons)}`;
