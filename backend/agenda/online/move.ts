/*
 * Moves an appointment on the online agenda to another person, and across doctors if source and
 * target differ. It checks the times and the target's key first, reads the entry as it stands,
 * sends one PUT in the source doctor's name, and then announces the change for both sides.
 * Refusals become a `MoveResult` where a code or a 404 explains them; other errors are thrown on.
 */
import { type MoveRefusal, type MoveResult, moveRefusals } from '#shared/agenda/appointment.ts';
import type { DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { Refusal } from '../../core/refusal.ts';
import { extractSecretPublicKeyFromSeed } from '../../online/online.ts';
import { findAppointmentPatientCard } from '../cards.ts';
import { instant, type move, type Parsed } from '../inputs.ts';
import { dbToIso } from '../offline/rows.ts';
import { readOnlineAppointment } from './appointments.ts';
import { announceOnline } from './booking.ts';
import { createOnlineTempPatientFromLocal } from './patients.ts';
import { askOnlineAgenda, hasStatus } from './request.ts';

const refused = (code: MoveRefusal): MoveResult => ({ ok: false, code, status: moveRefusals[code] });

/** Moves an entry to another person, of the same doctor or of `target`. */
export async function onlineMoveAppointmentToPerson(
  source: DoctorData,
  target: DoctorData,
  input: Parsed<typeof move>,
): Promise<MoveResult> {
  const { id, fromPersonId, toPersonId, appointmentReasonId, notifyPatient } = input;
  const crossDoctor = source.doctor !== target.doctor;
  // A time that is absent or can't be parsed becomes undefined, and so counts as not given.
  const [startAt, endAt] = [input.startAt, input.endAt].map((time) => instant.safeParse(time).data);
  if (startAt && endAt && endAt <= startAt) return refused('invalid_time');
  const targetKey = crossDoctor ? extractSecretPublicKeyFromSeed(target.db) : null;
  if (crossDoctor && !targetKey) return refused('target_doctor_not_on_server');
  try {
    const before = await readOnlineAppointment(source, id);
    // A temporary patient belongs to the source doctor's side, so across doctors the target's own
    // card is looked up, to create an entry from it there.
    const cardId = crossDoctor && before.patientTempId && findAppointmentPatientCard(target.db, before);
    // Times are sent only as a pair. A reason of null is sent, while undefined leaves the field
    // out.
    const json = {
      from_person_id: fromPersonId,
      person_id: toPersonId,
      notify_patient: notifyPatient,
      ...(startAt && endAt && { start_at: dbToIso(startAt), end_at: dbToIso(endAt) }),
      ...(appointmentReasonId !== undefined && { appointment_reason_id: appointmentReasonId }),
      ...(cardId && { patient_temp_id: await createOnlineTempPatientFromLocal(target, cardId) }),
    };
    const headers: Record<string, string> = targetKey ? { 'X-Target-Doctor-Secret-PubKey': targetKey } : {};
    await askOnlineAgenda(source, `PUT appointments/${id}/person`, { json, headers });
    const [from, to] = [startAt ? dbToIso(startAt) : before.startAt, endAt ? dbToIso(endAt) : before.endAt];
    // Two places change: the entry leaves the first person at its old time and appears with the
    // second at the new one.
    announceOnline(source, { ...before, personId: fromPersonId });
    announceOnline(target, { ...before, personId: toPersonId, startAt: from, endAt: to });
    return { ok: true, appointmentId: id, crossDoctor };
  } catch (error) {
    // Other kinds of error go on unchanged and announce nothing.
    if (!(error instanceof Refusal)) throw error;
    // The answer was lost, or the page shows an older state.
    announce('appointments', source.doctor, { person: fromPersonId });
    announce('appointments', target.doctor, { person: toPersonId });
    const { code, status } = error.detail;
    // A code in the refusal comes before the status, so a 404 that carries one keeps its own code
    // and doesn't turn into `not_found`.
    if (typeof code === 'string') return { ok: false, code: code as MoveRefusal, status: Number(status) };
    if (hasStatus(error, 404)) return refused('not_found');
    throw error;
  }
}
