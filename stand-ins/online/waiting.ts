/*
 * Lists a doctor's open booking requests, decides on them, and creates them as a patient's app
 * would. A request is an ordinary row of `agenda.appointments` with the status 'waiting'. There is
 * no separate queue, so a decision only changes the status, and the row then drops out of the list
 * and the counts. `requestBooking` and both decisions end by emitting fresh counts to the doctor.
 * Attached files go enciphered to `storedFiles`, while their names and wrapped keys are kept here
 * beside the row.
 */
import { createHash, randomBytes } from 'node:crypto';
import { json } from '../harness.ts';
import { accountFields, addAppointment, appointmentAnswer, changeAppointment } from './agenda.ts';
import { ownRow } from './agenda-setup.ts';
import type { AgendaRow, AppAccount, Backend, RegisteredDoctor } from './backend.ts';
import { sealFor, sealWith } from './cipher.ts';
import { forSignedDoctors, type Routes, refusal } from './routes.ts';
import { storedFiles } from './storage.ts';

interface Attachment {
  id: number;
  storageFileId: number;
  patientSecretPubKeyHash: string;
  filename: string;
  mimeType: string;
  keyWrappedForDoctor: string | null;
}

/**
 * The key is the row object itself, not its id, so a copy of the row would find nothing. Rows that
 * weren't made by `requestBooking` have no entry, and the list then gives undefined for them.
 */
const attachments = new WeakMap<AgendaRow, Attachment[]>();

/** The booking requests that wait for a practice's approval. */
export function waitingRoutes(backend: Backend): Routes {
  const { agenda, accounts } = backend;
  // Makes the handlers of approve and reject, which differ only in the status they write. A row
  // that is already decided gets 409, so a late reject can't undo an approval. The counts are
  // pushed after the change because they are computed from the current statuses.
  const decide =
    (appointment_status: string): Routes[string] =>
    ({ params }, doctor) => {
      const row = ownRow(agenda.appointments, params.id, doctor!);
      if (!row) return refusal(404, 'Appointment not found', 'not_found');
      if (!isWaiting(row)) return refusal(409, 'No longer waiting', 'not_waiting');
      changeAppointment(backend, row, { appointment_status });
      pushCounts(backend, doctor!.id);
      return json({ success: true });
    };

  return forSignedDoctors({
    'GET /appointments/waiting': (_, doctor) =>
      json(
        agenda.appointments
          .filter((row) => isWaiting(row) && row.doctorId === doctor!.id)
          .map((row) => {
            const { person, ...shown } = appointmentAnswer(backend, row);
            // Each waiting row must name an existing account in `patient_id`: the address and the
            // key hash below are read from it.
            const account = accounts.find(({ id }) => id === row.patient_id)!;
            const patient = accountFields(account, doctor!.id);
            return {
              id: row.id,
              patientId: row.patient_id,
              personId: person.id,
              personFullName: person.full_name,
              appointmentReasonId: row.appointment_reason_id,
              reasonName: shown.reason_name && JSON.stringify(shown.reason_name),
              startAt: row.start_at,
              endAt: row.end_at,
              appointmentStatus: row.appointment_status,
              createdAt: row.created_at,
              updatedAt: row.updated_at,
              patientNote: row.patient_note,
              patientFullName: shown.patient_full_name,
              patientPhone: patient.phone,
              patientAddress: account.address,
              patientMatricule: patient.matricule,
              patientBirthDate: patient.birth_date,
              patientSecretPubKeyHash: hashOf(account),
              attachments: attachments.get(row),
            };
          }),
      ),
    'GET /appointments/waiting/counts': (_, doctor) => json(countsOf(backend, doctor!.id)),
    'GET /appointments/waiting/counts/practice/:id': ({ params }) =>
      json(countsOf(backend, null, Number(params.id))),
    'POST /appointments/waiting/:id/approve': decide('approved'),
    'POST /appointments/waiting/:id/reject': decide('rejected'),
  });
}

interface Asked {
  person: AgendaRow;
  reason?: AgendaRow;
  startAt: Date;
  minutes?: number;
  note?: string;
  files?: { filename: string; mimeType: string; bytes: Uint8Array }[];
}

/** A patient books in the app, with files that are sealed for the doctor. */
export function requestBooking(
  backend: Backend,
  doctor: RegisteredDoctor,
  account: AppAccount,
  { person, reason, startAt, minutes = 20, note, files = [] }: Asked,
): AgendaRow {
  // `minutes` counts from `startAt`: a start at 09:00 without `minutes` ends at 09:20.
  const row = addAppointment(backend, doctor, {
    person_ids: [person.id],
    patient_id: account.id,
    appointment_reason_id: reason?.id,
    appointment_status: 'waiting',
    start_at: startAt.toISOString(),
    end_at: new Date(startAt.getTime() + minutes * 60_000).toISOString(),
    patient_note: note,
  });
  // Each file gets its own random key. The content is sealed with that key, and the key is sealed
  // with the doctor's public key, which must therefore exist as soon as there is a file.
  const sealed = files.map(({ bytes, ...file }) => {
    const id = backend.nextId();
    const key = randomBytes(32);
    // The path can be rebuilt from the attachment's `patientSecretPubKeyHash` and `storageFileId`,
    // so these must stay in step with it.
    storedFiles.set(`/patients/appointment-attachments/${hashOf(account)}/${id}`, sealWith(key, bytes));
    const keyWrappedForDoctor = sealFor(doctor.publicKey!, key);
    return { id, storageFileId: id, patientSecretPubKeyHash: hashOf(account), keyWrappedForDoctor, ...file };
  });
  attachments.set(row, sealed);
  // Comes last, so that whoever reloads the list on this event finds the row with its attachments.
  pushCounts(backend, doctor.id);
  return row;
}

const isWaiting = (row: AgendaRow) => row.appointment_status === 'waiting';
const hashOf = ({ publicKey }: AppAccount) => createHash('sha256').update(publicKey).digest('hex');

function pushCounts(backend: Backend, doctorId: number): void {
  const { byPerson } = countsOf(backend, doctorId);
  const event = { type: 'waiting_counts_updated', doctor_id: doctorId, counts: { byPerson } };
  backend.events.emit('doctor', doctorId, event);
}

/**
 * Counts for a doctor or, with null as `doctorId`, for a practice. A request counts for the first
 * of its `person_ids` only, and persons without requests are left out: counts of 2, 0 and 1 give a
 * total of 3 and two entries.
 */
function countsOf({ agenda }: Backend, doctorId: number | null, practiceId?: number) {
  const byPerson = agenda.persons
    .filter((person) => person.doctorId === doctorId || person.practiceId === practiceId)
    .map(({ id, name }) => ({
      personId: id,
      personFullName: name,
      count: agenda.appointments.filter((row) => isWaiting(row) && row.person_ids[0] === id).length,
    }))
    .filter(({ count }) => count);
  return { total: byPerson.reduce((sum, { count }) => sum + count, 0), byPerson };
}
