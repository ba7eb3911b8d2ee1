/*
 * Pairs refusal codes with the sentence a user reads, each held as a translation key and its
 * French wording. Nothing is translated here: the entries are built once when the module loads,
 * and whoever looks one up by its code has to translate it and fill in its placeholders. The
 * sentences do more than name the problem; many also say what to do next or whether something was
 * changed, so a code fits only a situation in which its whole sentence is true.
 */
import { text } from '../data/text.ts';

/**
 * The property name is the code, matched exactly, including its case; the first argument of text
 * is a separate translation key, so renaming one leaves the other alone. Five entries need values
 * under fixed names: name for HAS_APPOINTMENTS, family_member_is_patient and
 * family_number_of_other, error for agenda_service_refused, and both patient and moment for
 * doctena_change_refused. Some wordings promise an outcome: calendar_no_connection says that
 * nothing was modified, so it suits only a failure before any change, while
 * doctena_booking_pending leaves the outcome open and asks the user to look before booking again.
 */
export const agendaRefusals = {
  DOSSIER_LINKED_TO_OTHER_ACCOUNT: text(
    'calendarLinks.dossierLinkedToOtherAccountError',
    'Le dossier est lié à un autre compte de l’application : la liaison n’a pas été faite. Recommencez pour voir ce qui serait remplacé.',
  ),
  FAMILY_MEMBER_MISSING_IDENTITY: text(
    'calendar.family.missingIdentity',
    'L’application ne connaît ni le matricule ni la date de naissance de cette personne. Créez sa fiche à la main, puis liez-la.',
  ),
  HAS_APPOINTMENTS: text(
    'agendaRefusals.hasAppointments',
    '{{name}} a encore des rendez-vous ou des notes : impossible de supprimer cette personne.',
  ),
  agenda_agreements_missing: text(
    'agendaRefusals.agreementsMissing',
    'Des documents de l’agenda en ligne de ce médecin restent à signer.',
  ),
  agenda_card_not_at_colleagues: text(
    'agendaRefusals.cardNotAtColleagues',
    'Dossier introuvable chez les autres médecins du cabinet.',
  ),
  agenda_end_before_start: text('agendaRefusals.endBeforeStart', 'La fin doit venir après le début.'),
  agenda_is_online: text('agendaRefusals.isOnline', 'Ce médecin utilise déjà l’agenda en ligne.'),
  agenda_key_refused: text(
    'agendaRefusals.keyRefused',
    'L’agenda en ligne ne reconnaît plus la clé de ce médecin. Contactez l’assistance pour l’activer à nouveau.',
  ),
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
  doctena_change_refused: text(
    'agendaRefusals.doctenaChangeRefused',
    'Doctena refuse le rendez-vous de {{patient}} ({{moment}}) tel qu’il est dans l’agenda. Corrigez-le chez Doctena, puis retirez ce message.',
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
  family_anchor_relinked: text(
    'calendar.family.anchorRelinkedError',
    'La file d’attente n’est plus à jour : le compte de l’application de ce patient n’est plus lié à ce dossier. Rechargez la file d’attente.',
  ),
  family_member_is_patient: text(
    'calendar.family.memberIsPatient',
    'Ce dossier ({{name}}) est celui du patient principal — un membre de la famille ne peut pas être lié au dossier du patient lui-même.',
  ),
  family_number_of_other: text(
    'calendar.family.numberOfOther',
    'Le matricule indiqué dans l’application est celui de {{name}}. Choisissez la fiche de cette personne vous-même.',
  ),
  family_relink_needs_update: text(
    'calendar.family.relinkNeedsUpdateError',
    'Mettez à jour Vuzo sur ce poste pour remplacer la liaison de ce dossier.',
  ),
  waiting_request_gone: text(
    'agendaRefusals.waitingRequestGone',
    'Cette demande n’attend plus : elle a été traitée ou retirée entre-temps.',
  ),
};
