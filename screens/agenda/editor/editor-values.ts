import type { Appointment, AppointmentStatus, PatientSource } from '#shared/agenda/appointment.ts';
import { endAfterMove, minutesBetween, type Times } from '#shared/agenda/grid/wall-clock.ts';
import { agendaPatientName, type CalendarPatientCandidate } from '#shared/agenda/patients.ts';
import { type CalendarPerson, hasDoctenaCalendar } from '#shared/agenda/persons.ts';
import type { AppointmentReason } from '#shared/agenda/reasons.ts';
import { mergeTexts } from '#shared/changes.ts';
import { mergeFixedDataTexts } from '#shared/records/text-conflict.ts';

/** What the editor holds of an appointment or a note. */
export interface EditorValues extends Times {
  appointmentType: Appointment['appointmentType'];
  patient: ChosenPatient | null;
  /** Invites a patient without an account to the patient app, if he has an e-mail address. */
  sendInvite: boolean;
  appointmentReasonId: number | null;
  /** What takes the reason's place in an appointment that is also booked at Doctena. */
  doctenaVisitReasonId: number | null;
  appointmentStatus: AppointmentStatus;
  doctorNote: string;
  noteText: string;
  noteTypeId: number | null;
  /** What decides the end: the reason's usual length, the length dragged out in the grid, or the user's typing. */
  endBy: 'reason' | 'length' | 'hand';
}

/** A patient of the agenda, a card of the person's doctor, or a card that only a colleague has. */
export type ChosenPatient = { id: number; displayName: string; email?: string | null } & (
  | { source: PatientSource | 'patients_local' }
  | { source: 'colleague'; doctor: string }
);

/** A card of the person's doctor as the patient of a new appointment. */
export const chosenCard = ({ id, surname, name, maiden_name, email }: Card): ChosenPatient => ({
  source: 'patients_local',
  id,
  displayName: agendaPatientName(surname, name, maiden_name) ?? '?',
  email,
});

type Card = { id: number } & Record<'surname' | 'name' | 'maiden_name' | 'email', string | null>;

/**
 * The search's hits as they are booked. Who was in the agenda before he had the patient app is booked by his card, which
 * knows his account, and so is who stands there twice.
 */
export function bookablePatients(hits: readonly CalendarPatientCandidate[]): CalendarPatientCandidate[] {
  const isTwice = (hit: CalendarPatientCandidate) =>
    hits.some(
      (other) =>
        other.source === hit.source &&
        other.id !== hit.id &&
        other.externalPatientId === hit.externalPatientId &&
        other.displayName === hit.displayName,
    );
  const bookable = hits.map(
    (hit): CalendarPatientCandidate =>
      hit.source === 'patients_temp' && hit.externalPatientId && (hit.hasPublicKey || isTwice(hit))
        ? { ...hit, source: 'patients_local', id: hit.externalPatientId }
        : hit,
  );
  const isListed = ({ id }: CalendarPatientCandidate, index: number) =>
    bookable.some(({ source, ...other }, at) =>
      source === 'patients'
        ? other.externalPatientId === id
        : source === 'patients_local' && other.id === id && at < index,
    );
  return bookable.filter((hit, index) => hit.source !== 'patients_local' || !isListed(hit, index));
}

/** What a new appointment starts from. */
export interface Slot extends Times {
  /** The user dragged out the length, so a reason's usual one shouldn't replace it. */
  isDrawn?: boolean;
  patient?: ChosenPatient | null;
}

export const newValues = ({ startAt, endAt, isDrawn = false, patient = null }: Slot): EditorValues => ({
  startAt,
  endAt,
  endBy: isDrawn ? 'length' : 'reason',
  appointmentType: 'Arvelo',
  patient,
  sendInvite: true,
  appointmentReasonId: null,
  doctenaVisitReasonId: null,
  appointmentStatus: 'approved',
  doctorNote: '',
  noteText: '',
  noteTypeId: null,
});

export const valuesOf = (entry: Appointment): EditorValues => ({
  ...newValues(entry),
  appointmentType: entry.appointmentType,
  patient: storedPatient(entry),
  appointmentReasonId: entry.appointmentReasonId,
  doctenaVisitReasonId: entry.doctenaVisitReasonId,
  appointmentStatus: entry.appointmentStatus,
  doctorNote: entry.doctorNote ?? '',
  noteText: entry.noteText ?? '',
  noteTypeId: entry.noteTypeId,
});

/**
 * Takes over what has been changed at another workstation since `before`, except in the fields that were changed here.
 * Of a text that both have written, nothing is lost. What this editor has `sent` itself is nobody else's text.
 */
export function withLatest(
  values: EditorValues,
  before: Appointment,
  latest: Appointment,
  sent?: EditorValues | null,
): EditorValues {
  const [was, is] = [valuesOf(before), valuesOf(latest)];
  const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);
  const merged = (key: 'doctorNote' | 'noteText') => {
    const [start, theirs, mine] = [was[key], is[key], values[key]];
    if (sent && theirs === sent[key].trim()) return mine;
    return mergeTexts(start, theirs, mine) ?? mergeFixedDataTexts(theirs, mine);
  };
  const isTimeKept = values.startAt === was.startAt && values.endAt === was.endAt;
  const choices = [
    'patient',
    'appointmentReasonId',
    'doctenaVisitReasonId',
    'appointmentStatus',
    'noteTypeId',
  ] as const;
  const taken = choices.filter((key) => isSame(values[key], was[key]));
  return {
    ...values,
    ...(isTimeKept && { startAt: is.startAt, endAt: is.endAt }),
    ...Object.fromEntries(taken.map((key) => [key, is[key]])),
    doctorNote: merged('doctorNote'),
    noteText: merged('noteText'),
  };
}

function storedPatient({ patientId, patientTempId, patientFullName }: Appointment): ChosenPatient | null {
  const displayName = patientFullName ?? '?';
  if (patientTempId) return { source: 'patients_temp', id: patientTempId, displayName };
  return patientId ? { source: 'patients', id: patientId, displayName } : null;
}

export function isPatientOf(entry: Appointment, patient: ChosenPatient | null): boolean {
  const stored = storedPatient(entry);
  return stored?.id === patient?.id && stored?.source === patient?.source;
}

/** What the lists show of another patient until they are read again: his name, and nothing of the former one's. */
export function shownPatient(before: Appointment, patient: ChosenPatient | null): Partial<Appointment> {
  if (isPatientOf(before, patient)) return {};
  const former = Object.keys(before).filter((key) => key.startsWith('patient') && key !== 'patientNote');
  return {
    ...Object.fromEntries(former.map((key) => [key, null])),
    externalPatientId: null,
    patientSource: patient?.source === 'patients' ? 'patients' : 'patients_temp',
    patientFullName: patient?.displayName ?? null,
  };
}

/** The address to which a new appointment's patient can be invited. */
export function inviteAddress({ appointmentType, patient }: EditorValues, person: CalendarPerson) {
  const isOnline = person.practiceId !== undefined;
  return (isOnline && appointmentType !== 'note' && patient?.source !== 'patients' && patient?.email) || null;
}

/** A linked appointment is for the same patient, and starts when the first one ends. */
export const childValues = ({ endAt, patient }: EditorValues): EditorValues =>
  newValues({ startAt: endAt, endAt: later(endAt, 30), patient });

/** Another kind of entry. Doctena has reasons of its own. */
export const withType = (
  values: EditorValues,
  appointmentType: EditorValues['appointmentType'],
): EditorValues => ({
  ...values,
  appointmentType,
  ...(appointmentType === 'doctena' && { appointmentReasonId: null }),
});

/** A Doctena appointment only needs one of Doctena's reasons while its person is still tied to a calendar there. */
export const hasReason = (values: EditorValues, person: CalendarPerson): boolean =>
  values.appointmentType === 'doctena'
    ? values.doctenaVisitReasonId !== null || !hasDoctenaCalendar(person)
    : values.appointmentReasonId !== null;

export const withReason = (values: EditorValues, reason: AppointmentReason): EditorValues => ({
  ...values,
  appointmentReasonId: reason.id,
  endAt: values.endBy === 'reason' ? later(values.startAt, reason.durationMinutes) : values.endAt,
});

/** An appointment without a reason gets the default one. A stored one keeps its length. */
export function withDefaultReason(
  values: EditorValues,
  reasons: readonly AppointmentReason[],
  isStored: boolean,
): EditorValues {
  const reason = reasons.find(({ isDefault }) => isDefault) ?? reasons[0];
  if (!reason || values.appointmentType !== 'Arvelo' || values.appointmentReasonId !== null) return values;
  return isStored ? { ...values, appointmentReasonId: reason.id } : withReason(values, reason);
}

export interface DoctenaReason {
  doctenaVisitReasonId: number;
  name: string;
  isDefault: boolean;
}

export function withDefaultDoctenaReason(
  values: EditorValues,
  reasons: readonly DoctenaReason[],
): EditorValues {
  const reason = reasons.find(({ isDefault }) => isDefault) ?? reasons[0];
  if (!reason || values.appointmentType !== 'doctena' || values.doctenaVisitReasonId !== null) return values;
  return { ...values, doctenaVisitReasonId: reason.doctenaVisitReasonId };
}

/** A new start keeps the length. An end that was typed keeps its time, and only follows to another day. */
export function withStart(values: EditorValues, startAt: string): EditorValues {
  const endAt =
    values.endBy === 'hand'
      ? endAfterMove(values, startAt)
      : later(startAt, minutesBetween(values.startAt, values.endAt));
  return { ...values, startAt, endAt };
}

/** The agenda's ids of a patient. At most one is set. */
export type AgendaPatient = Pick<Appointment, 'patientId' | 'patientTempId'>;

export const nobody: AgendaPatient = { patientId: null, patientTempId: null };

/**
 * What the editor goes on with when an earlier attempt turns out to have booked `booked`: the same values, as changes of
 * it. Null if there are none. `patient` is the values' patient.
 */
export function valuesAfter(
  booked: Appointment,
  person: CalendarPerson,
  values: EditorValues,
  patient: AgendaPatient,
): EditorValues | null {
  const { appointmentType } = booked;
  const isSame =
    booked.personId === person.id &&
    appointmentType === values.appointmentType &&
    Object.keys(changesOf(booked, values, patient)).length === 0;
  if (isSame) return null;
  const { patientId, patientTempId } = booked;
  const isSamePatient = patientId === patient.patientId && patientTempId === patient.patientTempId;
  return { ...values, appointmentType, patient: isSamePatient ? storedPatient(booked) : values.patient };
}

/** Whether Doctena still expects the patient whom the values replace by another one. */
export const isExpectedAtDoctena = (before: Appointment, { patient }: EditorValues): boolean =>
  before.doctenaAppointmentId !== null &&
  before.appointmentStatus === 'approved' &&
  Date.parse(before.startAt) > Date.now() &&
  patient !== null &&
  !isPatientOf(before, null) &&
  !isPatientOf(before, patient);

/** Only what the user changed, so that a status set at another workstation meanwhile stays. Null clears a field. */
export function changesOf(before: Appointment, values: EditorValues, patient: AgendaPatient) {
  const { startAt, endAt, appointmentReasonId, doctenaVisitReasonId, appointmentStatus, noteTypeId } = values;
  const fields =
    before.appointmentType === 'note'
      ? { noteTypeId, noteText: values.noteText.trim() || null }
      : {
          ...patient,
          appointmentReasonId,
          doctenaVisitReasonId,
          appointmentStatus,
          doctorNote: values.doctorNote.trim() || null,
        };
  const changed = Object.entries(fields).filter(([key, value]) => value !== before[key as keyof Appointment]);
  const isMoved =
    Date.parse(startAt) !== Date.parse(before.startAt) || Date.parse(endAt) !== Date.parse(before.endAt);
  return { ...(Object.fromEntries(changed) as Partial<typeof fields>), ...(isMoved && { startAt, endAt }) };
}

const later = (instant: string, minutes: number): string =>
  new Date(Date.parse(instant) + minutes * 60_000).toISOString();
