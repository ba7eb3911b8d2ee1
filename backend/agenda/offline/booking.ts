/*
 * Books, changes and deletes the entries of the offline agenda. A booking runs through bookEntry,
 * once for a new parent and once for the entry itself, while a change is laid over the stored row.
 * Both check their references before they write, and renumber the queue once the row is in place.
 * Row, queue numbers and announcements share one transaction, so a refusal halfway leaves nothing
 * behind.
 */
import type { Database, DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { type RefusalCode, refuse } from '../../core/refusal.ts';
import type { appointmentChanges, booking, NewEntry, Parsed } from '../inputs.ts';
import { announceEntry, type EntryRow, insertEntry, readEntry, removeEntry } from './entries.ts';
import { requirePerson } from './persons.ts';
import { primaryPersonOf, recalculateQueueForPersonDay } from './queue-numbers.ts';
import { DEFAULT_MINUTES, offeredDuration } from './reasons.ts';
import { addMinutesDb, hasRow, timeOf, updateCalendarRow } from './rows.ts';

/**
 * Books an appointment or a note, with its new parent if it has one. `repeated` says that the request key was known,
 * and that nothing was written.
 */
export function bookAppointment(here: DoctorData, input: Parsed<typeof booking>) {
  const { db } = here;
  const { parent, requestKey } = input;
  // The key is looked up and stored in the same transaction as the booking, so neither can exist
  // without the other. A refused entry also undoes its new parent.
  const booked = db.transaction(() => {
    const known = db.value<number>`
      SELECT appointment_id FROM calendar_booking_requests WHERE request_key = ${requestKey}`;
    if (known) return { appointmentId: known, repeated: true };
    // A parent booked along with the entry wins over the id of an existing one, and has no parent
    // itself.
    const parentId = parent ? bookEntry(here, parent, null) : (input.parentAppointmentId ?? input.parentId);
    const appointmentStatus = input.appointmentStatus ?? input.status;
    const id = bookEntry(here, { ...input, appointmentStatus }, parentId ?? null);
    // A request without a key leaves no record, so it is not recognised when it comes again.
    if (requestKey) {
      db.run`INSERT INTO calendar_booking_requests (request_key, appointment_id) VALUES (${requestKey}, ${id})`;
    }
    return { appointmentId: id, repeated: false };
  });
  return { success: true, message: 'Appointment booked successfully', ...booked };
}

/**
 * Must run inside the caller's transaction, as it writes in several steps. Returns the new id.
 */
function bookEntry(here: DoctorData, entry: NewEntry, parentId: number | null): number {
  const { db, doctor } = here;
  // A single personId wins over the list, and 0 counts as none.
  const persons = entry.personId ? [entry.personId] : (entry.personIds ?? []);
  if (!persons.length) refuse('invalid_input', { field: 'personId' });
  for (const person of persons) requirePerson(db, person);

  const { startDatetime: start_at, endDatetime: end, reasonId } = entry;
  // The times are texts of one form, so comparing them as text orders them. Only an earlier end is
  // refused; an end equal to the start counts as not given and is worked out below.
  if (end && end < start_at) refuse('agenda_end_before_start');
  // The default also applies when the reason offers no duration for these persons.
  const minutes = (reasonId && offeredDuration(db, reasonId, persons)) || DEFAULT_MINUTES;
  const end_at = end && end > start_at ? end : addMinutesDb(start_at, minutes);

  const isNote = entry.appointmentType === 'note';
  const columns = isNote ? noteColumns(entry) : appointmentColumns(entry, parentId);
  checkReferences(db, columns);
  const id = insertEntry(db, { ...columns, start_at, end_at }, persons);
  // Notes take no part in the queue. For an appointment, the primary person's day is renumbered
  // after the insert, so that the new row is counted.
  if (isNote) announce('agendaNotes', doctor);
  else recalculateQueueForPersonDay(db, primaryPersonOf(db, id)!, start_at);
  // Has to follow the insert, because the announced period is read from the stored rows.
  announceEntry(here, id);
  return id;
}

/**
 * A note is 'busy' whatever status was sent, and cannot do without a type. updateAppointment
 * relies on this pairing of status and type.
 */
const noteColumns = ({ noteText, noteTypeId }: NewEntry): Partial<EntryRow> => ({
  appointment_type: 'note',
  appointment_status: 'busy',
  note_text: noteText,
  note_type_id: noteTypeId ?? refuse('agenda_note_type_missing'),
});

/**
 * Turns 'busy' into 'approved', since that status belongs to notes. Ids of 0 or below in
 * patientIds are let through.
 */
function appointmentColumns(entry: NewEntry, parent_id: number | null): Partial<EntryRow> {
  if (entry.patientId || entry.patientIds?.some((id) => id > 0)) refuse('agenda_patient_missing');
  return {
    parent_id,
    patient_temp_id: entry.patientTempId,
    appointment_reason_id: entry.reasonId,
    appointment_status: entry.appointmentStatus === 'busy' ? 'approved' : entry.appointmentStatus,
    doctor_note: entry.doctorNote,
  };
}

/** Writes the fields that are given. A new start without an end keeps the length. */
export function updateAppointment(here: DoctorData, id: number, input: Parsed<typeof appointmentChanges>) {
  const { db } = here;
  // The visit reason is taken out here so that it does not reach the update as a column.
  const { patient_id, doctena_patient_note, doctena_visit_reason_id: _, ...changes } = input;
  // Accounts of the patient app exist only in the online agenda.
  if (patient_id) refuse('agenda_patient_missing');
  if (doctena_patient_note) changes.patient_note = doctena_patient_note;
  // Returns before the row is read, so an empty change succeeds even for an id that does not
  // exist.
  if (Object.values(changes).every((value) => value === undefined)) return { success: true, updated: false };

  db.transaction(() => {
    const { row } = readEntry(db, id) ?? refuse('appointment_missing');
    const start_at = changes.start_at ?? row.start_at;
    // Shifts the old end by as much as the start moved: 09:00 to 09:20, moved to 10:30, shifts by
    // 90 minutes and ends at 10:50. Without a new start the shift is 0.
    const end_at =
      changes.end_at ?? addMinutesDb(row.end_at, (timeOf(start_at) - timeOf(row.start_at)) / 60_000);
    // Only a given end needs the check, as a shifted one keeps the length. Unlike in a booking, an
    // end equal to the start is refused.
    if (changes.end_at && end_at <= start_at) refuse('agenda_end_before_start');
    if (changes.parent_id === id) refuse('invalid_input', { field: 'parent_id' });
    const status = changes.appointment_status;
    // 'busy' and note go together: a note cannot become 'approved', nor an appointment 'busy'.
    if (status && (status === 'busy') !== (row.appointment_type === 'note'))
      refuse('invalid_input', { field: 'appointment_status' });
    checkReferences(db, changes, row);

    // Comes before the update, while the old place can still be read from the row.
    announceEntry(here, id);
    updateCalendarRow(db, 'calendar_appointments', id, { ...changes, start_at, end_at });
    if (start_at !== row.start_at) {
      const person = primaryPersonOf(db, id)!;
      // Both the day it left and the day it came to need new numbers.
      for (const moment of [row.start_at, start_at]) recalculateQueueForPersonDay(db, person, moment);
    }
    // A second announcement is needed only when the entry shows somewhere new or has been given a
    // parent.
    if (start_at !== row.start_at || end_at !== row.end_at || changes.parent_id) announceEntry(here, id);
    if (changes.note_type_id) announce('agendaNotes', here.doctor);
  });
  return { success: true, updated: true };
}

const references = [
  ['patient_temp_id', 'calendar_temp_patients', 'agenda_patient_missing'],
  ['appointment_reason_id', 'calendar_reasons', 'agenda_reason_missing'],
  ['note_type_id', 'calendar_note_types', 'agenda_note_type_missing'],
  ['parent_id', 'calendar_appointments', 'appointment_missing'],
] as const satisfies [keyof EntryRow, string, RefusalCode][];

/** Refuses a new reference to a row that was deleted meanwhile, or that is another doctor's. */
function checkReferences(db: Database, columns: Partial<EntryRow>, stored?: EntryRow): void {
  // An empty reference passes, and so does one that equals the stored value. An appointment whose
  // reason was deleted can therefore still be moved.
  for (const [column, table, refusal] of references) {
    const id = columns[column];
    if (id && id !== stored?.[column] && !hasRow(db, table, id)) refuse(refusal);
  }
}

/** Only notes can be deleted. An appointment is cancelled by its status. */
export function deleteNote(here: DoctorData, id: number) {
  // A missing entry gives undefined here and is refused in the same way as an appointment.
  if (readEntry(here.db, id)?.row.appointment_type !== 'note') refuse('appointment_missing');
  removeEntry(here, id);
  announce('agendaNotes', here.doctor);
  return { success: true };
}
