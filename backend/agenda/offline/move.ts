/*
 * Reassigns a calendar entry from one person to another, either inside one doctor's database or
 * across to another doctor's. The move is first checked and worked out as a pair of rows, stored
 * and moved, before anything is written. Within one doctor, a single transaction then does the
 * rest; across doctors, no transaction spans both databases, so the entry is inserted at the
 * target and its removal at the source goes through the outbox. Refusals are thrown from whatever
 * depth finds them and become a result only at the entry point.
 */
import { z } from 'zod';
import {
  type Appointment,
  type MoveRefusal,
  type MoveResult,
  movableStatuses,
  moveRefusals,
} from '#shared/agenda/appointment.ts';
import { doctorCode } from '../../core/calls/fields.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import type { OutboxTask } from '../../core/data/outbox-task.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { databaseOf, heldColleagues } from '../../db/doctor-databases.ts';
import { enqueue, waitingEntries, withdrawLatest } from '../../db/outbox.ts';
import { comparePatients } from '../card-fields.ts';
import { findAppointmentPatientCard } from '../cards.ts';
import { instant, type move, type Parsed } from '../inputs.ts';
import { getAppointmentDetails } from './appointments.ts';
import { announceEntry, type EntryRow, insertEntry, readEntry, removeEntry } from './entries.ts';
import { primaryPersonOf, recalculateQueueForPersonDay } from './queue-numbers.ts';
import { offeredDuration } from './reasons.ts';
import { hasRow, updateCalendarRow } from './rows.ts';
import { copyTempPatient, createTempPatientFromLocal, findTempPatient } from './temp-patients.ts';

type Move = Parsed<typeof move>;

/** Thrown to roll a transaction back; the caller gets it as a result. */
class MoveRefused extends Error {
  constructor(readonly code: MoveRefusal) {
    super(code);
  }
}
/**
 * Returning `never` lets it stand behind `??` and in conditional expressions, where the type
 * checker then knows that the value exists.
 */
function stop(code: MoveRefusal): never {
  throw new MoveRefused(code);
}
export const refusedMove = (code: MoveRefusal): MoveResult => ({
  ok: false,
  code,
  status: moveRefusals[code],
});

/** Moves an entry to another person, of the same doctor or of `target`. */
export function offlineMoveAppointmentToPerson(
  source: DoctorData,
  target: DoctorData,
  input: Move,
): MoveResult {
  const crossDoctor = source.doctor !== target.doctor;
  try {
    const [stored, moved] = planMove(source.db, target.db, input);
    if (crossDoctor) moveToDoctor(source, target, moved, input);
    else moveWithinDoctor(source, stored, moved, input);
    return { ok: true, appointmentId: input.id, crossDoctor };
  } catch (error) {
    // Only refusals become results. Any other error, such as a removal that failed at the source,
    // goes on to the caller.
    if (error instanceof MoveRefused) return refusedMove(error.code);
    throw error;
  }
}

/** Checks the move, and returns the entry as it is and as it will be. */
function planMove(source: Database, target: Database, input: Move): [EntryRow, EntryRow] {
  const { id, fromPersonId, toPersonId, appointmentReasonId } = input;
  if (fromPersonId === toPersonId) stop('same_person');
  const times = newTimes(input);
  const { row, persons } = readEntry(source, id) ?? stop('not_found');
  // The caller must name a person who still has the entry. If it was moved meanwhile, the request
  // is out of date and is refused.
  if (!persons.includes(fromPersonId)) stop('not_found');
  if (!hasRow(target, 'calendar_persons', toPersonId)) stop('target_person_not_found');
  // Comes before the check for movable statuses, so cancelled and rejected entries are answered as
  // if they didn't exist.
  if (['cancelled', 'rejected'].includes(row.appointment_status)) stop('not_found');
  if (!movableStatuses.includes(row.appointment_status)) stop('status_not_movable');
  // Otherwise the same person would end up linked to the entry twice.
  if (persons.includes(toPersonId)) stop('already_assigned');

  const isNote = row.appointment_type === 'note';
  // Compares the database objects themselves, so a move within one doctor must pass the same
  // object as source and target.
  const crossDoctor = source !== target;
  if (crossDoctor) {
    // The entry keeps its id at the target, so that id must still be free there.
    if (hasRow(target, 'calendar_appointments', id)) stop('already_assigned');
    // The target links the entry to one person only, and the removal at the source would drop the
    // others.
    if (persons.length > 1) stop('multiple_persons');
    if (isNote) stop('note_other_doctor');
    // A parent or child would stay behind in the source's database, where the link no longer leads
    // anywhere.
    if (row.parent_id || source.get`SELECT 1 FROM calendar_appointments WHERE parent_id = ${id}`)
      stop('linked_appointments');
  }
  // An undefined reason keeps the stored one, and a note ignores any reason that is sent.
  const hasNewReason = !isNote && appointmentReasonId !== undefined;
  const reason = hasNewReason ? appointmentReasonId : row.appointment_reason_id;
  // A stored reason is checked again only when the doctor changes, because its id must also exist
  // at the target. Within one doctor, it stays even if the new person doesn't offer it.
  if (reason && (hasNewReason || crossDoctor) && offeredDuration(target, reason, [toPersonId]) === undefined)
    stop('reason_not_available');
  return [row, { ...row, ...times, appointment_reason_id: reason }];
}

/**
 * Without times, the empty result leaves the stored ones in place when the rows are merged. A time
 * that doesn't parse is refused, and so is an end that equals the start.
 */
function newTimes({ startAt, endAt }: Move): Partial<EntryRow> {
  if (!startAt && !endAt) return {};
  const [start_at, end_at] = [startAt, endAt].map((time) => instant.safeParse(time).data);
  return start_at && end_at && start_at < end_at ? { start_at, end_at } : stop('invalid_time');
}

function moveWithinDoctor(here: DoctorData, stored: EntryRow, moved: EntryRow, input: Move): void {
  const { db } = here;
  const { id, fromPersonId, toPersonId } = input;
  const { start_at, end_at, appointment_reason_id } = moved;
  db.transaction(() => {
    // Must be read before the update, which can change whose queue the entry stands in. The person
    // exists, since planMove found `fromPersonId` on the entry.
    const formerMain = primaryPersonOf(db, id)!;
    // Announced twice: here with its old person and time, and below with the new ones.
    announceEntry(here, id);
    updateCalendarRow(db, 'calendar_appointments', id, { start_at, end_at, appointment_reason_id });
    db.run`UPDATE calendar_appointment_persons SET person_id = ${toPersonId}
      WHERE appointment_id = ${id} AND person_id = ${fromPersonId}`;
    for (const person of [fromPersonId, formerMain])
      recalculateQueueForPersonDay(db, person, stored.start_at);
    // The number is stored on the appointment, not per person, so the last recalculation wins and
    // the main person must come last. If nobody offers the reason and an entry of persons 3 and 5
    // moves from 3 to 8, the main person changes from 3 to 5: the queue of 8 is numbered first,
    // then that of 5.
    for (const person of [toPersonId, primaryPersonOf(db, id)!])
      recalculateQueueForPersonDay(db, person, start_at);
    announceEntry(here, id);
  });
}

/**
 * The target's transaction stores the appointment together with the duty to remove it at the source. A crash before
 * the commit changes nothing; after it, the outbox finishes the move at the next start. If the source refuses
 * the removal, the move is undone and fails.
 */
function moveToDoctor(
  source: DoctorData,
  target: DoctorData,
  moved: EntryRow,
  { id, toPersonId }: Move,
): void {
  const key = `appointment:${id}`;
  const removal = target.db.transaction(() => {
    // Runs inside the transaction because it may create or update a patient at the target, which a
    // refusal must undo. An entry without a patient keeps its empty value.
    const patient_temp_id =
      moved.patient_temp_id && patientAtTarget(source, target, getAppointmentDetails(source.db, id)!);
    insertEntry(target.db, { ...moved, patient_temp_id }, [toPersonId]);
    recalculateQueueForPersonDay(target.db, toPersonId, moved.start_at);
    announceEntry(target, id);
    return enqueue(target, finishMoveTask, key, { id, from: source.doctor });
  });
  // The source's own data decides whether the removal took place. If the entry is still there, the
  // copy is taken back.
  if (!readEntry(source.db, id)) return;
  // Both steps belong together: if the duty outlived the copy, a later run would delete the only
  // remaining appointment.
  target.db.transaction(() => {
    removeEntry(target, id);
    withdrawLatest(target.db, key);
  });
  throw new Error(`Appointment ${id} could not be removed at its former doctor: ${removal.error}`);
}

/** Card ids mean nothing in another database, so the patient is looked up there, or else copied without a link. */
function patientAtTarget(source: DoctorData, target: DoctorData, appointment: Appointment): number {
  const patient = findTempPatient(source.db, appointment.patientTempId ?? 0) ?? stop('patient_not_found');
  const cardId = findAppointmentPatientCard(target.db, appointment);
  if (!cardId) return copyTempPatient(target, patient);
  const id = createTempPatientFromLocal(target, cardId);
  // Compared only after the card's patient was created or updated. A mismatch throws, so the
  // caller's transaction takes those writes back too.
  const verdict = comparePatients(patient, findTempPatient(target.db, id)!);
  return verdict === 'different' ? stop('patient_mismatch') : id;
}

/** Removes moved appointments at their former doctors now, where the outbox still waits to do so. */
export function finishPendingMoves(here: DoctorData): void {
  for (const entry of waitingEntries(here.db, finishMoveTask)) finishMoveTask.run(entry, here);
}

export const finishMoveTask: OutboxTask<{ id: number; from: DoctorCode }, void> = {
  kind: 'appointment-move',
  entry: z.object({ id: z.number(), from: doctorCode }),
  run({ id, from }, { doctor }) {
    // Does nothing unless the former doctor is among the held colleagues. The task stores only his
    // code, and his database is looked up when it runs.
    if (heldColleagues(doctor).includes(from)) removeEntry({ doctor: from, db: databaseOf(from) }, id);
  },
};
