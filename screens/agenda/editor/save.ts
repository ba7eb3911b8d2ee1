import i18next from 'i18next';
import type { Appointment } from '#shared/agenda/appointment.ts';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { notifySuccess, notifyWarning } from '../../data/notifications.ts';
import { makeRequest } from '../../data/operations.ts';
import { changeAppointment } from '../change-appointment.ts';
import { timesText } from '../day-texts.ts';
import { type ChosenPatient, changesOf, type EditorValues } from './editor-values.ts';

export interface Draft {
  person: CalendarPerson;
  values: EditorValues;
}

/** The first of two linked appointments. One without an `id` is booked together with the second. */
export type Parent = Draft & { id?: number };

/** Books an appointment or a note. A retry with the same `requestKey` books nothing more. */
export async function bookEntry(draft: Draft, parent: Parent | null, requestKey: string): Promise<void> {
  const link = parent?.id ? { parentId: parent.id } : parent && { parent: await entryOf(parent) };
  const booking = { ...(await entryOf(draft)), ...link, requestKey };
  const { repeated } = await makeRequest('book-appointment', booking, draft.person.doctorCode);
  if (repeated) {
    // The answer to the first attempt was lost, and the user may have changed something since.
    notifyWarning(
      i18next.t('calendar.editor.repeated', 'Le premier essai avait abouti. Vérifiez-le dans l’agenda.'),
    );
  } else notifySaved(draft);
}

export async function updateEntry(draft: Draft, before: Appointment): Promise<void> {
  const { person, values } = draft;
  await changeAppointment(
    person,
    before,
    changesOf(before, values, await agendaPatientId(values.patient, person)),
  );
  notifySaved(draft);
}

const notifySaved = ({ person, values }: Draft) =>
  notifySuccess(
    i18next.t('calendar.editor.saved', 'Enregistré chez {{person}} : {{times}}', {
      person: person.name,
      times: timesText(values),
    }),
  );

async function entryOf({ person, values }: Draft) {
  const { appointmentType, noteText, noteTypeId, appointmentStatus, doctorNote } = values;
  const place = {
    appointmentType,
    personId: person.id,
    startDatetime: values.startAt,
    endDatetime: values.endAt,
  };
  if (appointmentType === 'note') return { ...place, noteText, noteTypeId };
  const patientTempId = await agendaPatientId(values.patient, person);
  return { ...place, patientTempId, appointmentStatus, doctorNote, reasonId: values.appointmentReasonId };
}

/** A card enters the agenda only on saving, so that a wrong pick copies nothing. Both steps can be repeated. */
async function agendaPatientId(patient: ChosenPatient | null, { doctorCode }: CalendarPerson) {
  if (!patient || patient.source === 'patients_temp') return patient?.id ?? null;
  const { patientId: localPatientId } =
    patient.source === 'colleague'
      ? await makeRequest('bring-patient', { fromDoctor: patient.doctor, patientId: patient.id }, doctorCode)
      : { patientId: patient.id };
  return (await makeRequest('add-temp-patient-from-card', { localPatientId }, doctorCode)).tempPatientId;
}
