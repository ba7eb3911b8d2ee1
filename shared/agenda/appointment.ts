import { reasonDisplayText } from './reasons.ts';

/** An appointment or a note in a calendar person's column, whatever the agenda's source. */
export interface Appointment {
  id: number;
  /** A note has no patient, and its status is "busy". */
  appointmentType: 'Arvelo' | 'doctena' | 'note';
  /** The person for whom it was read. An appointment can have several. */
  personId: number;
  personFullName: string;
  /** ISO 8601 instants. */
  startAt: string;
  endAt: string;
  createdAt: string;
  updatedAt: string;
  appointmentStatus: AppointmentStatus;
  /** 0 for a note. The numbers of a day aren't unique. */
  queueNumber: number;
  appointmentReasonId: number | null;
  /** As stored; show it through `reasonDisplayText`. */
  reasonName: string | null;
  /** The colour of the note type or of the reason. */
  eventColor: string | null;
  doctorNote: string | null;
  patientNote: string | null;
  noteText: string | null;
  noteTypeId: number | null;
  noteTypeName: string | null;

  patientSource: PatientSource | null;
  /** The patient's account in the patient app. */
  patientId: number | null;
  patientTempId: number | null;
  /** The linked card, in the database of the person's doctor. */
  externalPatientId: number | null;
  patientFullName: string | null;
  patientTitle: string | null;
  patientFirstName: string | null;
  patientSurname: string | null;
  patientMaidenName: string | null;
  patientMatricule: string | null;
  patientBirthDate: string | null;
  patientPhone: string | null;
  patientEmail: string | null;
  patientStreet: string | null;
  patientHouseNumber: string | null;
  patientPostalCode: string | null;
  patientCity: string | null;
  patientCountry: string | null;
  patientInsurance: string | null;
  patientAdditionalInsurance: string | null;
  patientLanguage: string | null;
  /** Set if the patient uses the patient app. */
  patientPublicKey: string | null;

  /** The online agenda's own fields. Null or false in an offline agenda. */
  isInWaitingRoom: boolean;
  doctenaPatientId: number | null;
  doctenaPatientNote: string | null;
  doctenaReasonName: string | null;
  doctenaPracticeId: number | null;
  doctenaCalendarId: number | null;
  doctenaAppointmentId: number | null;
  doctenaVisitReasonId: number | null;
  /** "scheduled" while a video consultation is planned. */
  videoSessionStatus: string | null;

  parentId: number | null;
  parentAppointment: LinkedAppointmentSummary | null;
  childAppointments: LinkedAppointmentSummary[];
}

/** A parent or child appointment, as it is shown inside another. */
export interface LinkedAppointmentSummary {
  id: number;
  personId: number;
  personFullName: string;
  reasonName: string | null;
  startAt: string;
  endAt: string;
  status: AppointmentStatus;
}

/** "approved" is booked, "waiting" awaits approval, and "rejected" is cancelled by the practice. */
export const appointmentStatuses = [
  'approved',
  'waiting',
  'in_progress',
  'paying',
  'finished',
  'no_show',
  'cancelled',
  'rejected',
  'busy',
] as const;
export type AppointmentStatus = (typeof appointmentStatuses)[number];

/** An entry can move to another person only in these statuses. */
export const movableStatuses: readonly AppointmentStatus[] = ['approved', 'waiting', 'busy'];

/** A patient with an account in the patient app, or one whom only the agenda knows. */
export type PatientSource = 'patients' | 'patients_temp';

/** Whether an appointment is its patient's first visit at the practice, and at this doctor. */
export interface FirstVisitMarks {
  id: number;
  isNewPatient: boolean;
  isNewToDoctor: boolean;
}

/** The reasons for which a move to another person is refused, with their HTTP statuses. */
export const moveRefusals = {
  person_required: 400,
  target_doctor_unauthorized: 403,
  target_doctor_not_on_server: 409,
  calendar_transferring: 409,
  not_found: 404,
  same_person: 400,
  invalid_time: 400,
  target_person_not_found: 404,
  status_not_movable: 409,
  already_assigned: 409,
  multiple_persons: 409,
  note_other_doctor: 409,
  linked_appointments: 409,
  patient_not_found: 409,
  patient_mismatch: 409,
  reason_not_available: 400,
  /** The agenda refused for a reason of its own. */
  failed: 502,
} as const;
export type MoveRefusal = keyof typeof moveRefusals;

export type MoveResult =
  | { ok: true; appointmentId: number; crossDoctor: boolean }
  | { ok: false; code: MoveRefusal; status: number };

export function agendaEventTitle(entry: Appointment, language: string): string {
  if (entry.appointmentType === 'note') return entry.noteText?.trim() || entry.noteTypeName || 'Note';
  const named =
    entry.patientFullName?.trim() ||
    (entry.appointmentType === 'doctena' && entry.doctenaReasonName?.trim()) ||
    reasonDisplayText(entry.reasonName, language);
  if (named) return named;
  if (entry.patientId) return `Patient ${entry.patientId}`;
  return entry.patientTempId ? `Patient temporaire ${entry.patientTempId}` : `Rendez-vous ${entry.id}`;
}
