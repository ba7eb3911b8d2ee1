/*
 * Lists, saves and deletes the types that calendar notes can have. Saving and deleting both
 * announce a change of the agenda's setup, and a saved type is read back through the list, so the
 * caller gets it with its usage count.
 */
import type { NoteType } from '#shared/agenda/reasons.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { refuse } from '../../core/refusal.ts';
import type { noteTypeChanges, Parsed } from '../inputs.ts';
import { insertCalendarRow, updateCalendarRow } from './rows.ts';

export const listNoteTypes = (db: Database): NoteType[] =>
  db.all<NoteType>`
    SELECT id, name, color, sort_order AS sortOrder,
      (SELECT count(*) FROM calendar_appointments
        WHERE note_type_id = types.id AND appointment_type = 'note') AS usageCount
    FROM calendar_note_types AS types ORDER BY sort_order, id`;

/** Without an id, the type is a new one. */
export function saveNoteType(
  { db, doctor }: DoctorData,
  { id, name, color, sortOrder }: Parsed<typeof noteTypeChanges> & { id?: number },
): NoteType {
  const columns = { name, color, sort_order: sortOrder };
  // An id that matches no row goes unnoticed here; the lookup in the list at the end refuses it.
  if (id) updateCalendarRow(db, 'calendar_note_types', id, columns);
  const savedId = id ?? insertCalendarRow(db, 'calendar_note_types', columns);
  announce('agendaSetup', doctor);
  return listNoteTypes(db).find((type) => type.id === savedId) ?? refuse('agenda_note_type_missing');
}

/** Deletes the type with all its notes. */
export function deleteNoteType({ db, doctor }: DoctorData, id: number): void {
  db.transaction(() => {
    if (!db.run`DELETE FROM calendar_note_types WHERE id = ${id}`.changes) refuse('agenda_note_type_missing');
    // The links must go first, because they are found through the notes that the next statement
    // deletes.
    db.run`DELETE FROM calendar_appointment_persons WHERE appointment_id IN
      (SELECT id FROM calendar_appointments WHERE note_type_id = ${id} AND appointment_type = 'note')`;
    db.run`DELETE FROM calendar_appointments WHERE note_type_id = ${id} AND appointment_type = 'note'`;
    // Whatever still carries the type now is not a note, so it stays and only loses the type.
    db.run`UPDATE calendar_appointments SET note_type_id = NULL WHERE note_type_id = ${id}`;
    announce('agendaSetup', doctor);
  });
}
