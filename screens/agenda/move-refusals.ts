/*
 * Puts into words why an appointment can't move to another person, and finds some of those reasons
 * in advance. The check returns a code or null, and the same codes index the table of texts from
 * which the thrown error is built. Because both share one type, a code added to it doesn't compile
 * until it has a text.
 */
import i18next from 'i18next';
import { type Appointment, type MoveRefusal, movableStatuses } from '#shared/agenda/appointment.ts';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { commonRefusals, ExplainedError } from '../data/refusals.ts';
import { type Text, text } from '../data/text.ts';
import { agendaRefusals } from './refusals.ts';

/**
 * The four literals extend the shared refusals. The check below yields three of them itself;
 * 'reasons_unavailable' has to come from a caller.
 */
type Code = MoveRefusal | 'reasons_unavailable' | 'doctena_linked' | 'other_practice' | 'video_session';

const alreadyThere = text(
  'calendar.movePerson.alreadyAssigned',
  'Ce rendez-vous est déjà chez cette personne.',
);

/**
 * Several codes share one text where the user would see no difference, such as 'same_person' and
 * 'already_assigned'.
 */
const texts: Record<Code, Text> = {
  person_required: agendaRefusals.agenda_person_missing,
  target_person_not_found: agendaRefusals.agenda_person_missing,
  target_doctor_unauthorized: commonRefusals.target_doctor_unauthorized,
  target_doctor_not_on_server: commonRefusals.target_doctor_not_on_server,
  calendar_transferring: agendaRefusals.calendar_transferring,
  not_found: agendaRefusals.appointment_missing,
  invalid_time: agendaRefusals.agenda_end_before_start,
  patient_not_found: agendaRefusals.agenda_patient_missing,
  same_person: alreadyThere,
  already_assigned: alreadyThere,
  status_not_movable: text(
    'calendar.movePerson.statusNotMovable',
    'Un rendez-vous commencé, terminé ou manqué ne change plus de personne.',
  ),
  doctena_linked: text(
    'calendar.movePerson.doctenaLinked',
    'Un rendez-vous pris aussi sur Doctena ne change pas de personne.',
  ),
  other_practice: text(
    'calendar.movePerson.otherPractice',
    'Un rendez-vous ne passe pas dans un autre cabinet.',
  ),
  multiple_persons: text(
    'calendar.movePerson.multiplePersons',
    'Ce rendez-vous est partagé entre plusieurs personnes : il reste où il est.',
  ),
  note_other_doctor: text(
    'calendar.movePerson.noteOtherDoctor',
    'Une note ne passe pas chez un autre médecin.',
  ),
  video_session: text(
    'calendar.movePerson.videoSession',
    'Ce rendez-vous a une consultation vidéo. Annulez-la avant de le donner à un autre médecin.',
  ),
  linked_appointments: text(
    'calendar.movePerson.linkedAppointments',
    'Un rendez-vous lié à un autre ne passe pas chez un autre médecin.',
  ),
  patient_mismatch: text(
    'calendar.movePerson.patientMismatch',
    'Chez l’autre médecin, ce matricule est celui d’un autre patient.',
  ),
  reason_not_available: text(
    'calendar.movePerson.reasonNotAvailable',
    'Cette personne ne propose pas ce motif.',
  ),
  failed: text('calendar.movePerson.failed', 'L’agenda en ligne a refusé ce déplacement.'),
  reasons_unavailable: text(
    'calendar.movePerson.reasonsUnavailable',
    'Les motifs de cette personne n’ont pas pu être lus. Réessayez.',
  ),
};

/** Ends a move to another person, in the user's words. */
export function refuseMove(code: Code): never {
  // The type promises a text for each code, but a value that arrives at run time may be unknown to
  // it; that one falls back to the general 'failed' text. The translation happens here, at the
  // throw, so it uses the language of that moment.
  const { key, french } = texts[code] ?? texts.failed;
  throw new ExplainedError(i18next.t(key, french));
}

/** What the back end would refuse anyway, known before the user is asked to confirm. */
export function getMoveBlockReason(
  appointment: Appointment,
  from: CalendarPerson,
  to: CalendarPerson,
): Code | null {
  // The first match wins. This test and the next two hold for every move, even between two persons
  // of the same doctor.
  if (!movableStatuses.includes(appointment.appointmentStatus)) return 'status_not_movable';
  if (appointment.appointmentType === 'doctena' || appointment.doctenaAppointmentId) return 'doctena_linked';
  if (from.practiceId !== to.practiceId) return 'other_practice';
  // The remaining rules concern only a change of doctor. A note moved between two persons with the
  // same `doctorCode` in one practice therefore gives null, while the same note moved to another
  // doctor gives 'note_other_doctor'.
  if (from.doctorCode === to.doctorCode) return null;
  if (appointment.appointmentType === 'note') return 'note_other_doctor';
  if (appointment.videoSessionStatus === 'scheduled') return 'video_session';
  // Either end of a link blocks the move, the child through `parentId` and the parent through its
  // list. Null means only that nothing was found here: 'patient_mismatch', for one, isn't tested.
  return appointment.parentId || appointment.childAppointments.length ? 'linked_appointments' : null;
}
