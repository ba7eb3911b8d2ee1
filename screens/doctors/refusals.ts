/*
 * Gives the French text for each refusal code that concerns doctors and their certificates.
 */
import { text } from '../data/text.ts';

/**
 * The keys are the codes that errors carry, and the key page compares two of them literally:
 * certificate_of_other and pkcs12_password. Renaming a key here would part it from its error.
 * Names in double braces, such as {{holder}} and {{since}}, are filled in when the text is shown,
 * so a changed wording must keep them as they are.
 */
export const refusals = {
  instructions_not_sent: text(
    'addDoctorStep2Page.error',
    'Le message n’a pas pu être envoyé. Réessayez plus tard.',
  ),
  doctor_exists: text('addDoctorStep3Page.exists', 'Ce médecin a déjà son compte sur cet ordinateur.'),
  one_doctor_only: text(
    'addDoctorStep3Page.single',
    'Cet ordinateur garde les données d’un seul médecin. Permettez-en d’abord plusieurs, dans « Système ».',
  ),
  pkcs12_unreadable: text(
    'doctorKeyForm.unreadable',
    'Ce fichier n’est pas un certificat .p12, ou il est abîmé.',
  ),
  pkcs12_password: text('doctorKeyForm.wrongPassword', 'Ce mot de passe n’ouvre pas le fichier.'),
  pkcs12_incomplete: text(
    'doctorKeyForm.incomplete',
    'Il manque la clé ou le certificat du médecin dans ce fichier. Exportez-le à nouveau avec les deux.',
  ),
  certificate_expired: text(
    'doctorKeyForm.expired',
    'Ce certificat a expiré le {{since}}. Il en faut un nouveau.',
  ),
  doctor_not_found: text('refusals.doctorNotFound', 'La fiche de ce médecin est introuvable.'),
  doctor_data_here: text(
    'refusals.doctorDataHere',
    'Les données de ce médecin sont sur cet ordinateur : archivez-le plutôt.',
  ),
  certificate_of_other: text('refusals.certificateOfOther', 'Ce certificat est au nom de {{holder}}.'),
};
