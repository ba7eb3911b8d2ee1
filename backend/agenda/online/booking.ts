/*
 * Writes to the online agenda: it books appointments and notes, changes them and deletes notes.
 * Given times are turned from database form into ISO before they are sent. A booking goes either
 * straight to the service or through the Doctena functions, and a change may be handed to them
 * too. Announcements come only after the write has succeeded, so a refused write announces
 * nothing; those of the kind 'appointments' also make appointments.ts forget its recently read
 * lists.
 */
import { randomUUID } from 'node:crypto';
import type { Appointment, AppointmentStatus } from '#shared/agenda/appointment.ts';
import { hasDoctenaCalendar } from '#shared/agenda/persons.ts';
import type { DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { Refusal, refuse } from '../../core/refusal.ts';
import { bookWithDoctena, changeWithDoctena } from '../doctena/mirror.ts';
import type { appointmentChanges, booking, NewEntry, Parsed } from '../inputs.ts';
import { DEFAULT_MINUTES } from '../offline/reasons.ts';
import { addMinutesDb, dbToIso } from '../offline/rows.ts';
import { readOnlineAppointment } from './appointments.ts';
import { readBooked } from './read-appointment.ts';
import { askOnlineAgenda } from './request.ts';
import { getOnlinePerson, listOnlinePersonReasons } from './setup.ts';

/**
 * Books an appointment or a note, after its new parent if it has one. If the second of the two fails, the first stays,
 * which the refusal's `parentAppointmentId` tells, and a retry with the same request key goes on from there.
 */
export async function bookOnlineAppointment(here: DoctorData, input: Parsed<typeof booking>) {
  const { parent, parentId, parentAppointmentId, status, requestKey, ...entry } = input;
  // Without a request key each call gets a new random one, so only a caller that sends its own key
  // can repeat a booking under the same key. The key "k1" gives "k1:parent" for the parent and
  // "k1" for the entry, which keeps the two requests apart.
  const key = requestKey ?? randomUUID();
  const linkedTo = parent
    ? (await bookEntry(here, parent, `${key}:parent`)).appointmentId
    : (parentAppointmentId ?? parentId);
  const appointmentStatus = entry.appointmentStatus ?? status;
  const booked = await bookEntry(here, { ...entry, appointmentStatus, parentId: linkedTo }, key).catch(
    (error) => {
      // If booking the parent itself fails, that error has already left the function above,
      // without a parent's id.
      if (!parent || !(error instanceof Refusal)) throw error;
      throw new Refusal(error.code, { ...error.detail, parentAppointmentId: linkedTo });
    },
  );
  return { success: true, message: 'Appointment booked successfully', ...booked };
}

async function bookEntry(
  here: DoctorData,
  entry: NewEntry & { parentId?: number | null },
  requestKey: string,
) {
  const { startDatetime, appointmentStatus, doctorNote, noteText, noteTypeId, reasonId, ...others } = entry;
  const isNote = entry.appointmentType === 'note';
  // A single personId wins over the list. The first person decides the reason's length and the
  // Doctena calendar, but all of them get an announcement.
  const persons = entry.personId ? [entry.personId] : (entry.personIds ?? []);
  const [person] = persons;
  if (!person) refuse('invalid_input', { field: 'personId' });
  if (isNote && !noteTypeId) refuse('agenda_note_type_missing');
  const endDatetime = entry.endDatetime ?? (await endByReason(here, person, entry));
  // This compares text, so both values must have the same format. An equal start and end is
  // refused too.
  if (endDatetime <= startDatetime) refuse('agenda_end_before_start');

  const [from, to] = [dbToIso(startDatetime), dbToIso(endDatetime)];
  // A note sends only its own fields and is always 'busy'. For an appointment, the spread comes
  // first so that the values worked out here replace those given.
  const json = {
    ...(isNote
      ? { appointmentType: 'note', appointmentStatus: 'busy', noteText, noteTypeId }
      : {
          ...others,
          patientSource: entry.patientSource ?? (entry.patientId ? 'patients' : 'patients_temp'),
          appointmentStatus: appointmentStatus ?? 'approved',
          reasonId,
          doctorNote,
        }),
    personId: person,
    ...(persons.length > 1 && { personIds: persons }),
    ...{ startDatetime: from, endDatetime: to, requestKey },
  };
  // The person is looked up only for a 'doctena' entry that has no Doctena id yet.
  const isMirrored =
    entry.appointmentType === 'doctena' &&
    !entry.doctenaAppointmentId &&
    hasDoctenaCalendar(await getOnlinePerson(here, person));
  const booked = isMirrored
    ? await bookWithDoctena(here, json)
    : readBooked(await askOnlineAgenda(here, 'POST book-appointment', { json, ifLost: 'repeat' }));
  for (const each of persons) announce('appointments', here.doctor, { person: each, from, to });
  if (isNote) announce('agendaNotes', here.doctor);
  return booked;
}

/**
 * A reason of 20 minutes makes a 09:00 start end at 09:20. No reason, or one the person doesn't
 * have, gives the default length.
 */
async function endByReason(here: DoctorData, person: number, { startDatetime, reasonId }: NewEntry) {
  const reasons = reasonId ? await listOnlinePersonReasons(here, person) : [];
  const minutes = reasons.find(({ id }) => id === reasonId)?.durationMinutes ?? DEFAULT_MINUTES;
  return addMinutesDb(startDatetime, minutes);
}

/** Writes the fields that are given. A new start without an end keeps the length. */
export async function updateOnlineAppointment(
  here: DoctorData,
  id: number,
  { start_at, end_at, ...others }: Parsed<typeof appointmentChanges>,
) {
  const before = await readOnlineAppointment(here, id);
  const startAt = start_at ? dbToIso(start_at) : before.startAt;
  // Moving 09:00–09:30 to 14:00 without an end gives 14:30.
  const length = Date.parse(before.endAt) - Date.parse(before.startAt);
  const endAt = end_at
    ? dbToIso(end_at)
    : start_at
      ? new Date(Date.parse(startAt) + length).toISOString()
      : before.endAt;
  if (endAt <= startAt) refuse('agenda_end_before_start');
  const isMoved = startAt !== before.startAt || endAt !== before.endAt;
  // Both times are sent even if only one differs, and neither if they equal the stored ones. Null
  // counts as a change, undefined doesn't.
  const changes = { ...others, ...(isMoved && { start_at: startAt, end_at: endAt }) };
  if (Object.values(changes).every((value) => value === undefined)) return { success: true, updated: false };

  const status = changes.appointment_status ?? before.appointmentStatus;
  const isNews =
    status !== before.appointmentStatus || (isMoved && movedAtDoctena.includes(before.appointmentStatus));
  // Nothing is sent yet: the Doctena branch receives this request as a function.
  const change = () => askOnlineAgenda(here, `PUT appointments/${id}`, { json: changes });
  if (before.doctenaAppointmentId && isNews)
    await changeWithDoctena(here, before, { startAt, endAt, status }, change);
  else await change();
  // The old place is announced as well as the new one, because the appointment disappears from
  // there.
  announceOnline(here, before);
  if (isMoved) announceOnline(here, { ...before, startAt, endAt });
  if (changes.note_type_id) announce('agendaNotes', here.doctor);
  return { success: true, updated: true };
}

/** The outside booking platform learns new times only for these. */
const movedAtDoctena: readonly AppointmentStatus[] = ['approved', 'in_progress', 'finished', 'no_show'];

/** Only notes can be deleted. An appointment is cancelled by its status. */
export async function deleteOnlineNote(here: DoctorData, id: number) {
  // Read before deleting, as both the type check and the announcement need the note's data.
  const note = await readOnlineAppointment(here, id);
  if (note.appointmentType !== 'note') refuse('appointment_missing');
  await askOnlineAgenda(here, `DELETE notes/${id}`);
  announceOnline(here, note);
  announce('agendaNotes', here.doctor);
  return { success: true };
}

/** Announces where an appointment shows, with those that are linked to it. */
export function announceOnline({ doctor }: DoctorData, appointment: Appointment): void {
  const linked = [appointment.parentAppointment, ...appointment.childAppointments];
  for (const each of [appointment, ...linked])
    if (each) announce('appointments', doctor, { person: each.personId, from: each.startAt, to: each.endAt });
}
