/*
 * Supplies the French default texts and translation keys for refusals that concern CNS
 * certificates and memoires. The file holds data only, ranging from input that is missing or wrong
 * to transmissions that failed or whose outcome is uncertain. The texts also tell the user where
 * the document now stands: nothing recorded, refused, perhaps received, or received by the CNS but
 * not fully recorded here.
 */
import { text } from '../../data/text.ts';

/**
 * The property names are the refusal codes. depositErrorText compares a refusal with
 * `cns_memoire_invalid` by name and puts its findings below the general text, so renaming that
 * entry alone would break the match. Texts with placeholders such as detail, reasons, country or
 * number need a value of the same name. Keep the unreachable and unconfirmed cases apart: the
 * first says that nothing was recorded and invites a retry, the second forbids sending again
 * because the document may have arrived. Two texts quote the label « Vérifier la transmission CNS
 * », so a new label for that button has to be repeated in both.
 */
export const documentRefusals = {
  cns_certificate_accident: text(
    'cnsDocuments.accident',
    "Le numéro d'accident est U ou L suivi de 9 chiffres.",
  ),
  cns_certificate_birth_date: text('cnsDocuments.birthDate', 'La date de naissance du patient est requise.'),
  cns_certificate_changed: text(
    'cnsDocuments.changed',
    'Ce certificat a été transmis, annulé, supprimé ou appartient à un autre patient.',
  ),
  cns_certificate_child: text(
    'cnsDocuments.child',
    'Le matricule ou la date de naissance de l’enfant est requis.',
  ),
  cns_certificate_country: text(
    'cnsDocuments.country',
    'Le pays « {{country}} » est inconnu. Corrigez-le dans la fiche du patient.',
  ),
  cns_certificate_dates: text(
    'cnsDocuments.dates',
    'Les dates de début et de fin d’incapacité sont requises.',
  ),
  cns_certificate_diagnosis: text(
    'cnsDocuments.diagnosis',
    'Un code diagnostic ou un code ICD-10 est requis.',
  ),
  cns_certificate_due_date: text('cnsDocuments.dueDate', 'La date présumée d’accouchement est requise'),
  cns_certificate_matricule: text('cnsDocuments.matricule', 'Le matricule du patient est requis.'),
  cns_certificate_parent: text(
    'cnsDocuments.parent',
    'Le matricule ou la date de naissance du parent est requis.',
  ),
  cns_certificate_period: text(
    'cnsDocuments.period',
    'La date de fin d’incapacité ne peut pas être antérieure à la date de début.',
  ),
  cns_document_failed: text(
    'cnsDocuments.failed',
    'La CNS n’a rien enregistré. Réessayez, ou transmettez ceci à l’assistance : {{detail}}',
  ),
  cns_document_not_held: text(
    'cnsDocuments.notHeld',
    'Ce n’est pas le document déposé à la CNS. Rien n’a été annulé.',
  ),
  cns_document_refused: text('cnsDocuments.refused', 'La CNS a refusé. {{reasons}}'),
  cns_document_unconfirmed: text(
    'cnsDocuments.unconfirmed',
    'La CNS n’a pas confirmé la réception, mais elle a peut-être reçu le document. Ne le renvoyez pas : choisissez « Vérifier la transmission CNS ».',
  ),
  cns_document_unreachable: text(
    'cnsDocuments.unreachable',
    'La CNS est injoignable et n’a rien enregistré. Réessayez plus tard. ({{detail}})',
  ),
  cns_document_unrecorded: text(
    'cnsDocuments.unrecorded',
    'Le document a été transmis à la CNS, mais son enregistrement n’a pas pu être terminé. Ne le renvoyez pas : choisissez « Vérifier la transmission CNS ».',
  ),
  cns_memoire_invalid: text('cnsMemoire.notSent', "Le mémoire n'a pas été envoyé à la CNS."),
  cns_memoire_not_sendable: text(
    'cnsDocuments.notSendable',
    'Une facture supprimée, payée par paiement direct ou à charge de la CNS ne peut pas être déposée.',
  ),
  cns_memoire_number: text(
    'cnsDocuments.number',
    'Le numéro du mémoire d’honoraires « {{number}} » dépasse 10 caractères : la CNS n’en accepte pas davantage.',
  ),
  cns_memoire_pdf: text('cnsDocuments.pdf', 'Le PDF du mémoire n’a pas pu être créé. Rien n’a été envoyé.'),
  cns_originals_damaged: text(
    'cnsDocuments.damaged',
    'L’archive des documents CNS est endommagée ou incomplète.',
  ),
  cns_revocation_unrecorded: text(
    'cnsDocuments.revocationUnrecorded',
    'La CNS a annulé le certificat, mais il n’a pas pu être marqué comme annulé dans l’historique.',
  ),
  cns_sender_refused: text(
    'cnsDocuments.senderRefused',
    'La CNS n’accepte pas le certificat ou le code prestataire du médecin, et n’a rien enregistré. Vérifiez-les auprès d’elle. ({{detail}})',
  ),
  cns_withdrawal_unconfirmed: text(
    'cnsDocuments.withdrawalUnconfirmed',
    'La CNS n’a pas confirmé l’annulation, mais elle l’a peut-être reçue. Vérifiez dans MyGuichet.',
  ),
};
