import type { Appointment, AppointmentStatus } from '#shared/agenda/appointment.ts';
import { endAfterMove, minutesBetween, type Times } from '#shared/agenda/grid/wall-clock.ts';
import type { AppointmentReason } from '#shared/agenda/reasons.ts';

/** What the editor holds of an appointment or a note. */
export interface EditorValues extends Times {
  appointmentType: Appointment['appointmentType'];
  patient: ChosenPatient | null;
  appointmentReasonId: number | null;
  appointmentStatus: AppointmentStatus;
  doctorNote: string;
  noteText: string;
  noteTypeId: number | null;
  /** What decides the end: the reason's usual length, the length dragged out in the grid, or the user's typing. */
  endBy: 'reason' | 'length' | 'hand';
}

/** A patient of the agenda, a card of the person's doctor, or a card that only a colleague has. */
export type ChosenPatient = { id: number; displayName: string } & (
  | { source: 'patients_temp' | 'patients_local' }
  | { source: 'colleague'; doctor: string }
);

export const newValues = ({ startAt, endAt }: Times, isDrawn = false): EditorValues => ({
  startAt,
  endAt,
  endBy: isDrawn ? 'length' : 'reason',
  appointmentType: 'Arvelo',
  patient: null,
  appointmentReasonId: null,
  appointmentStatus: 'approved',
  doctorNote: '',
  noteText: '',
  noteTypeId: null,
});

export const valuesOf = (entry: Appointment): EditorValues => ({
  ...newValues(entry),
  appointmentType: entry.appointmentType,
  patient: entry.patientTempId
    ? { source: 'patients_temp', id: entry.patientTempId, displayName: entry.patientFullName ?? '?' }
    : null,
  appointmentReasonId: entry.appointmentReasonId,
  appointmentStatus: entry.appointmentStatus,
  doctorNote: entry.doctorNote ?? '',
  noteText: entry.noteText ?? '',
  noteTypeId: entry.noteTypeId,
});

/** A linked appointment is for the same patient, and starts when the first one ends. */
export const childValues = ({ endAt, patient }: EditorValues): EditorValues => ({
  ...newValues({ startAt: endAt, endAt: later(endAt, 30) }),
  patient,
});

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
  if (!reason || values.appointmentType === 'note' || values.appointmentReasonId !== null) return values;
  return isStored ? { ...values, appointmentReasonId: reason.id } : withReason(values, reason);
}

/** A new start keeps the length. An end that was typed keeps its time, and only follows to another day. */
export function withStart(values: EditorValues, startAt: string): EditorValues {
  const endAt =
    values.endBy === 'hand'
      ? endAfterMove(values, startAt)
      : later(startAt, minutesBetween(values.startAt, values.endAt));
  return { ...values, startAt, endAt };
}

/** Only what the user changed, so that a status set at another workstation meanwhile stays. Null clears a field. */
export function changesOf(before: Appointment, values: EditorValues, patientTempId: number | null) {
  const { startAt, endAt, appointmentReasonId, appointmentStatus, noteTypeId } = values;
  const fields =
    before.appointmentType === 'note'
      ? { noteTypeId, noteText: values.noteText.trim() || null }
      : {
          patientTempId,
          appointmentReasonId,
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
