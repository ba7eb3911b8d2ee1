/*
 * Asks the online agenda for a doctor's waiting booking requests and their counts, and sends it
 * his approval or rejection. Answers go through `read`, whose schemas replace a bad field by a
 * default but refuse an answer of the wrong outer shape. The list is then matched to local patient
 * cards by `visitorOf` and marked by `visitMarks`. No request is stored here, so each call for an
 * online doctor asks the service again.
 */
import { z } from 'zod';
import { birthDateFromMatricule, isCheckedRealMatricule } from '#shared/patients/matricule.ts';
import type { DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { Refusal, refuse } from '../../core/refusal.ts';
import {
  findPatientByName,
  findUniquePatientByMatricule,
  getPatientIdByBackendPatientId,
} from '../../patients/patients.ts';
import { visitMarks } from '../cards.ts';
import { isDoctorOnline } from '../mode.ts';
import { readTwiceIfEmptied } from '../online/appointments.ts';
import { askOnlineAgenda, hasStatus, unreadable } from '../online/request.ts';

/* Booking requests wait at the online agenda until the practice approves or rejects them. */

const number = z.number().catch(0);
const text = z.string().catch('');
const optional = z.string().nullable().catch(null);
/**
 * An item that fails its schema empties the whole list. Item fields fall back one by one, so only
 * an item that isn't an object does this.
 */
const listOf = <Item extends z.ZodType>(item: Item) => z.array(item).catch([]);

/**
 * Without a `storageFileId` the attachment's own id stands in, so id 12 alone gives
 * `storageFileId` 12. An empty wrapped key becomes null, which leaves one value to test for a
 * missing key.
 */
const attachment = z
  .object({
    id: number,
    storageFileId: z.number().optional().catch(undefined),
    patientSecretPubKeyHash: text,
    filename: text,
    mimeType: text,
    keyWrappedForDoctor: optional.transform((key) => key || null),
  })
  .transform(({ storageFileId, ...rest }) => ({ ...rest, storageFileId: storageFileId ?? rest.id }));

const bookingRequest = z.object({
  id: number,
  patientId: number,
  personId: number,
  appointmentReasonId: z.number().nullable().catch(null),
  startAt: text,
  endAt: text,
  appointmentStatus: text,
  createdAt: text,
  updatedAt: text,
  doctorNote: optional,
  patientNote: optional,
  /** The reason's message, which the patient accepted when booking. */
  acceptedDescriptionMessage: optional,
  patientFullName: optional,
  patientPhone: optional,
  patientAddress: optional,
  patientMatricule: optional,
  patientBirthDate: optional,
  patientSecretPubKeyHash: optional,
  reasonName: optional,
  personFullName: optional,
  attachments: listOf(attachment),
});

export interface WaitingAppointment extends z.output<typeof bookingRequest> {
  /** The patient's card at this doctor. */
  localPatientId: number | null;
  /**
   * Null when `visitMarks` returned no mark for the request, which is not the same as false.
   */
  isNewPatient: boolean | null;
  isNewToDoctor: boolean | null;
}

const waitingCounts = z.object({
  total: number,
  byPerson: listOf(z.object({ personId: number, personFullName: optional, count: number })),
});
export interface WaitingCounts extends z.output<typeof waitingCounts> {
  /** The doctor's appointments are in the online agenda. */
  isOnline: boolean;
}

/** Empty for a doctor without an online agenda. A service that can't be asked is a refusal, never an empty list. */
export async function getWaitingAppointments(here: DoctorData): Promise<WaitingAppointment[]> {
  if (!isDoctorOnline(here)) return [];
  // The outer array has no fallback, unlike `listOf`, so an answer that isn't a list ends in
  // `unreadable` and can't pass for an empty waiting list.
  const requests = await readTwiceIfEmptied(`${here.db.file} waiting`, async () =>
    read(z.array(bookingRequest), await askOnlineAgenda(here, 'GET appointments/waiting')),
  );
  const visits = requests.map((request) => ({ ...request, visitor: visitorOf(here, request) }));
  const marks = new Map(visitMarks(here, visits).map((mark) => [mark.id, mark]));
  // `visitor` was added only for `visitMarks`. It is taken out again here, and just its card id
  // goes to the caller.
  return visits.map(({ visitor, ...request }) => ({
    ...request,
    localPatientId: visitor.localPatientId,
    isNewPatient: marks.get(request.id)?.isNewPatient ?? null,
    isNewToDoctor: marks.get(request.id)?.isNewToDoctor ?? null,
  }));
}

/** Of the doctor, or with an id of the practice whose agenda he shares. */
export async function getWaitingCounts(here: DoctorData, practiceId?: number): Promise<WaitingCounts> {
  if (!isDoctorOnline(here)) return { total: 0, byPerson: [], isOnline: false };
  // Both undefined and 0 ask for the doctor's own counts, while 12 adds `/practice/12` to the
  // path.
  const practice = practiceId ? `/practice/${practiceId}` : '';
  const answer = await askOnlineAgenda(here, `GET appointments/waiting/counts${practice}`);
  return { ...read(waitingCounts, answer), isOnline: true };
}

export async function decideWaitingAppointment(
  here: DoctorData,
  id: number,
  decision: 'approve' | 'reject',
): Promise<void> {
  if (!isDoctorOnline(here)) refuse('agenda_not_set_up');
  try {
    await askOnlineAgenda(here, `POST appointments/waiting/${id}/${decision}`, { ifLost: 'tell' });
  } catch (error) {
    // The patient has withdrawn it, or a colleague was quicker.
    throw hasStatus(error, 404, 409) ? new Refusal('waiting_request_gone') : error;
  } finally {
    // Announced after a failure too: a request that is gone means that the list on screen is out
    // of date.
    announce('waitingRoom', here.doctor);
    announce('appointments', here.doctor);
  }
}

/**
 * Looks for the patient's card by the linked account, then by matricule, then by name. The order
 * matters, as the first lookup that finds a card ends the search.
 */
function visitorOf({ db }: DoctorData, request: z.output<typeof bookingRequest>) {
  const { patientId: backendPatientId, patientFullName: fullName } = request;
  const matricule = request.patientMatricule?.replace(/\D/g, '') ?? '';
  const hasRealMatricule = isCheckedRealMatricule(matricule);
  // Keeps only the day, so "1980-01-01T00:00:00Z" gives "1980-01-01". Without a match `given` is
  // undefined and the matricule supplies the birth date.
  const [given] = /^\d{4}-\d{2}-\d{2}/.exec(request.patientBirthDate ?? '') ?? [];
  const birthDate = given ?? birthDateFromMatricule(matricule);
  const person = { fullName: fullName ?? '', birthDate, backendPatientId, hasRealMatricule };
  // The matricule lookup gets only the date that the request gave, since one derived from the
  // matricule would tell nothing new about it. The name lookup takes either.
  const localPatientId =
    getPatientIdByBackendPatientId(db, backendPatientId) ??
    findUniquePatientByMatricule(db, matricule, { birthDate: given, fullName }) ??
    findPatientByName(db, person);
  return { matricule, backendPatientId, localPatientId, fullName, birthDate };
}

const read = <Answer extends z.ZodType>(schema: Answer, answer: unknown): z.output<Answer> =>
  schema.safeParse(answer).data ?? unreadable();
