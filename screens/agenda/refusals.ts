import { text } from '../data/text.ts';

export const agendaRefusals = {
  HAS_APPOINTMENTS: text(
    'agendaRefusals.hasAppointments',
    '{{name}} a encore des rendez-vous ou des notes : impossible de supprimer cette personne.',
  ),
  agenda_card_not_at_colleagues: text(
    'agendaRefusals.cardNotAtColleagues',
    'Dossier introuvable chez les autres médecins du cabinet.',
  ),
  agenda_end_before_start: text('agendaRefusals.endBeforeStart', 'La fin doit venir après le début.'),
  agenda_is_online: text('agendaRefusals.isOnline', 'Ce médecin utilise déjà l’agenda en ligne.'),
  agenda_not_set_up: text('agendaRefusals.notSetUp', 'Ce médecin n’a pas encore d’agenda.'),
  agenda_note_type_missing: text('agendaRefusals.noteTypeMissing', 'Choisissez un type de note qui existe.'),
  agenda_patient_missing: text(
    'agendaRefusals.patientMissing',
    'Ce patient n’est pas dans l’agenda de ce médecin.',
  ),
  agenda_person_missing: text('agendaRefusals.personMissing', 'Cette personne n’est plus dans l’agenda.'),
  agenda_reason_missing: text('agendaRefusals.reasonMissing', 'Ce motif n’existe plus.'),
  agenda_service_refused: text('agendaRefusals.serviceRefused', 'L’agenda en ligne a refusé : {{error}}'),
  appointment_attachment_unavailable: text(
    'agendaRefusals.attachmentUnavailable',
    'Ce document joint ne peut pas être ouvert.',
  ),
  appointment_missing: text('agendaRefusals.appointmentMissing', 'Ce rendez-vous a été déplacé ou supprimé.'),
  calendar_no_connection: text(
    'agendaRefusals.noConnection',
    'L’agenda en ligne est injoignable. Rien n’a été modifié : réessayez dès que la connexion est revenue.',
  ),
  doctena_booking_pending: text(
    'agendaRefusals.doctenaPending',
    'La connexion a été coupée pendant la réservation chez Doctena. Elle se terminera ou s’annulera d’elle-même : vérifiez l’agenda avant de réserver à nouveau.',
  ),
  doctena_names_missing: text(
    'agendaRefusals.doctenaNamesMissing',
    'Doctena demande le prénom et le nom du patient.',
  ),
  doctena_not_set_up: text(
    'agendaRefusals.doctenaNotSetUp',
    'Cette personne n’est pas reliée à un agenda Doctena.',
  ),
  calendar_transferring: text(
    'agendaRefusals.transferring',
    'L’agenda est en cours de transfert en ligne. Réessayez ensuite.',
  ),
  waiting_request_gone: text(
    'agendaRefusals.waitingRequestGone',
    'Cette demande n’attend plus : elle a été traitée ou retirée entre-temps.',
  ),
};
