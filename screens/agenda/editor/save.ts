import i18next from 'i18next';
import type { Appointment } from '#shared/agenda/appointment.ts';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { Refusal } from '../../data/bridge.ts';
import { notifySuccess, notifyWarning } from '../../data/notifications.ts';
import { type InputOf, makeRequest } from '../../data/operations.ts';
import { ExplainedError, errorText } from '../../data/refusals.ts';
import { bringPatient } from '../../patients/practice/same-person.tsx';
import { changeAppointment } from '../change-appointment.ts';
import { timesText } from '../day-texts.ts';
import {
  type AgendaPatient,
  type ChosenPatient,
  changesOf,
  type EditorValues,
  inviteAddress,
  isPatientOf,
  nobody,
  shownPatient,
  valuesAfter,
} from './editor-values.ts';

export interface Draft {
  person: CalendarPerson;
  values: EditorValues;
}

/** The first of two linked appointments. One without an `id` is booked together with the second. */
export type Parent = Draft & { id?: number };

/** What an earlier attempt had booked, whose answer was lost, and the values that the editor goes on with. */
interface Earlier {
  booked: Appointment;
  values: EditorValues;
}

/**
 * Books an appointment or a note. A retry with the same `requestKey` books nothing more: it returns what the first
 * attempt had booked, if the draft has changed since.
 */
export async function bookEntry(
  draft: Draft,
  parent: Parent | null,
  requestKey: string,
): Promise<Earlier | null> {
  const link = parent?.id ? { parentId: parent.id } : parent && { parent: await entryOf(parent) };
  const { doctorCode } = draft.person;
  const entry = await entryOf(draft);
  const { patientId, patientTempId } = 'patientTempId' in entry ? entry : nobody;
  const invited = inviteAddress(draft.values, draft.person) && draft.values.sendInvite && patientTempId;
  const booking = { ...entry, ...link, requestKey, ...(invited && { sendInvite: true }) };
  const { repeated, appointmentId } = await makeRequest('book-appointment', booking, doctorCode).catch(
    (error) => {
      // The online agenda takes the two one after the other.
      if (parent && error instanceof Refusal && error.detail.parentAppointmentId) notifySaved(parent);
      throw error;
    },
  );
  if (repeated) {
    const booked = await makeRequest('agenda-appointment', { id: appointmentId }, doctorCode);
    if (!booked) throw new Refusal('appointment_missing');
    const values = valuesAfter(booked, draft.person, draft.values, { patientId, patientTempId });
    if (values) return { booked, values };
  }
  notifySaved(draft);
  if (invited) await invite({ id: invited, appointmentId }, doctorCode);
  return null;
}

/** The appointment stands, whatever becomes of the invitation. */
async function invite(patient: InputOf<'invite-temp-patient'>, doctorCode: string): Promise<void> {
  const { success, errorMessage } = await makeRequest('invite-temp-patient', patient, doctorCode).catch(
    (error) => ({ success: false, errorMessage: errorText(error) }),
  );
  if (success) return;
  const failed = i18next.t('calendar.editor.inviteFailed', 'Le patient n’a pas pu être invité.');
  notifyWarning([failed, errorMessage].filter(Boolean).join(' '));
}

export async function updateEntry(draft: Draft, before: Appointment): Promise<void> {
  const { person, values } = draft;
  const patient = isPatientOf(before, values.patient) ? before : await agendaPatient(values.patient, person);
  const { patientId, patientTempId } = patient;
  await changeAppointment(person, before, changesOf(before, values, { patientId, patientTempId }), {
    shown: shownPatient(before, values.patient),
  });
  notifySaved(draft);
}

/** The new appointment stands, and perhaps the former one too. The next attempt must go on with both. */
export class HalfReplacedError extends ExplainedError {}

/**
 * Books another patient in place of `before`. Doctena can't give a booked time to somebody else, so the former patient's
 * appointment is cancelled, there as in the agenda.
 */
export async function replaceEntry(
  draft: Draft,
  before: Appointment,
  requestKey: string,
): Promise<Earlier | null> {
  const { person, values } = draft;
  const parent = before.parentId ? { ...draft, id: before.parentId } : null;
  const uninvited = { person, values: { ...values, sendInvite: false } };
  const earlier = await bookEntry(uninvited, parent, `${requestKey}:${before.id}`);
  try {
    await changeAppointment(person, before, { appointmentStatus: 'rejected' });
  } catch {
    // Only the answer may have been lost.
    const former = await makeRequest('agenda-appointment', { id: before.id }, person.doctorCode).catch(
      () => null,
    );
    if (former?.appointmentStatus !== 'rejected')
      throw new HalfReplacedError(
        i18next.t(
          'calendar.editor.formerStays',
          'Le nouveau rendez-vous est pris, mais celui de {{patient}} n’a pas pu être annulé. Enregistrez encore une fois.',
          { patient: before.patientFullName },
        ),
      );
  }
  return earlier;
}

const notifySaved = ({ person, values }: Draft) =>
  notifySuccess(
    i18next.t('calendar.editor.saved', 'Enregistré chez {{person}} : {{times}}', {
      person: person.name,
      times: timesText(values),
    }),
  );

async function entryOf({ person, values }: Draft) {
  const { appointmentType, noteText, noteTypeId, appointmentStatus, doctorNote, doctenaVisitReasonId } =
    values;
  const place = {
    appointmentType,
    personId: person.id,
    startDatetime: values.startAt,
    endDatetime: values.endAt,
  };
  if (appointmentType === 'note') return { ...place, noteText, noteTypeId };
  return {
    ...place,
    ...(await agendaPatient(values.patient, person)),
    patientFullName: values.patient?.displayName,
    ...{ appointmentStatus, doctorNote, reasonId: values.appointmentReasonId, doctenaVisitReasonId },
  };
}

/** A card enters the agenda only on saving, so that a wrong pick copies nothing. Both steps can be repeated. */
async function agendaPatient(
  patient: ChosenPatient | null,
  { doctorCode }: CalendarPerson,
): Promise<AgendaPatient> {
  if (patient?.source === 'patients') return { patientId: patient.id, patientTempId: null };
  if (!patient || patient.source === 'patients_temp')
    return { patientId: null, patientTempId: patient?.id ?? null };
  const { patientId: localPatientId } =
    patient.source === 'colleague'
      ? await bringPatient({ fromDoctor: patient.doctor, patientId: patient.id }, doctorCode)
      : { patientId: patient.id };
  const added = await makeRequest('add-temp-patient-from-card', { localPatientId }, doctorCode);
  return { patientId: added.patientId, patientTempId: added.tempPatientId };
}
