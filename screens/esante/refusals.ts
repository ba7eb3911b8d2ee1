import { text } from '../data/text.ts';

/** What the doctor can do about it. */
export const refusals = {
  esante_access_forbidden: text(
    'adultPatientSummary.errorAccessForbidden',
    'Vous n’avez pas accès à ce dossier partagé. Demandez au patient de vous l’ouvrir, ou son mot de passe de présence.',
  ),
  esante_card_unknown: text('dsp.errorCard', 'La carte du lecteur n’est pas celle du médecin.'),
  esante_card_unusable: text(
    'dsp.errorCardUnusable',
    'La carte n’a pas pu signer. Retirez-la, remettez-la, puis réessayez.',
  ),
  esante_failed: text(
    'dsp.errorFailed',
    'Le dossier partagé a refusé la demande. Réponse : {{text}} {{code}}',
  ),
  esante_health_id_missing: text(
    'dsp.errorHealthId',
    'L’identifiant eSanté du médecin manque. Indiquez-le sur sa fiche.',
  ),
  esante_matricule_missing: text(
    'dsp.errorMatricule',
    'Sans matricule, le dossier partagé du patient ne peut pas être trouvé.',
  ),
  esante_middleware_missing: text(
    'adultPatientSummary.errorLuxtrustMiddleware',
    'Le logiciel LuxTrust n’est pas installé sur ce poste. Installez-le depuis la page qui va s’ouvrir, puis réessayez.',
  ),
  esante_name_missing: text('dsp.errorName', 'Le nom ou le prénom du médecin manque sur sa fiche.'),
  esante_no_card: text(
    'adultPatientSummary.errorNoSlots',
    'Aucune carte dans le lecteur. Insérez votre carte LuxTrust, puis réessayez.',
  ),
  esante_patient_differs: text(
    'dsp.errorDiffers',
    'Sous ce matricule, le dossier partagé est celui d’une autre personne. Rien n’a été envoyé. Vérifiez le matricule.',
  ),
  esante_patient_incomplete: text(
    'dsp.errorIncomplete',
    'Le dossier partagé ne donne pas le nom complet de cette personne. Vérifiez la recherche.',
  ),
  esante_patient_not_found: text(
    'adultPatientSummary.errorPatientNotFound',
    'Le patient est inconnu du dossier partagé. Vérifiez le matricule ou le nom.',
  ),
  esante_patient_unsure: text('dsp.errorUnsure', 'Vérifiez d’abord que c’est la même personne.'),
  esante_pin_locked: text(
    'dsp.errorPinLocked',
    'La carte est bloquée après trop de codes faux. LuxTrust peut la débloquer.',
  ),
  esante_pin_needed: text('dsp.errorPinNeeded', 'Le code PIN de la carte est nécessaire.'),
  esante_pin_wrong: text('adultPatientSummary.errorPin', 'Ce code PIN est faux.'),
};
