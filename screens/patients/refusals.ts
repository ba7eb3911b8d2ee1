/*
 * Maps the refusal codes that concern patients to a translation key and a French text for the
 * user.
 */
import { text } from '../data/text.ts';

/**
 * The keys are the codes themselves and are also written out elsewhere: deleting a card throws
 * 'patient_missing', and `bringPatient` checks for 'same_person_unknown'. Renaming one means
 * changing those places too. The latter is first met with a question, and the error is thrown on
 * only if the user leaves that open.
 */
export const refusals = {
  restore_matriculeExists: text(
    'deletedPatients.restoreMatriculeExists',
    'Une autre fiche porte maintenant ce matricule.',
  ),
  restore_idExists: text('deletedPatients.restoreExists', 'Cette fiche est déjà restaurée.'),
  restore_notFound: text('deletedPatients.restoreFailed', 'Cette fiche n’existe plus.'),
  patient_missing: text('patients.missing', 'Ce patient n’a plus de fiche.'),
  patient_removed: text(
    'patients.removed',
    'La fiche de ce patient a été supprimée. Restaurez-la dans « Fiches des patients ».',
  ),
  patient_number_taken: text(
    'patients.numberTaken',
    'Un autre patient porte déjà ce numéro ici. Corrigez d’abord l’une des deux fiches.',
  ),
  same_person_unknown: text(
    'samePerson.unknown',
    'Il n’est pas sûr que ce soit la même personne. Rien n’a été copié.',
  ),
  patients_differ: text(
    'practicePatients.differ',
    'Ces fiches sont celles de deux personnes : leurs noms, naissances ou matricules diffèrent.',
  ),
  birth_date_missing: text('refusals.birthDateMissing', 'Sans matricule, il faut une date de naissance.'),
  matricule_in_use: text('refusals.matriculeInUse', 'Ce matricule figure déjà sur une autre fiche.'),
};
