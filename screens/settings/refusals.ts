/*
 * Gives the French wording and translation key for reasons why an operation was refused.
 */
import { text } from '../data/text.ts';

/**
 * The keys are the reasons letter for letter, spaces and capitals included. scaledPhoto, for one,
 * throws a Refusal with not_a_picture, so a key can't be reworded alone.
 */
export const refusals = {
  not_a_picture: text('interfacePage.notAPicture', 'Ce fichier n’est pas une image lisible.'),
  'Already Multi': text('refusals.alreadyMulti', 'Cette installation accueille déjà plusieurs médecins.'),
  'Database connection not found': text(
    'refusals.databaseConnectionNotFound',
    'Les données du médecin ne sont pas ouvertes.',
  ),
  'No doctor found or code_prestataire missing': text(
    'refusals.noDoctorFoundOrCodePrestataireMissing',
    'Complétez d’abord la fiche du médecin avec son code prestataire.',
  ),
  open_at_login_refused: text(
    'refusals.openAtLoginRefused',
    'Le système n’a pas accepté le démarrage automatique.',
  ),
  no_window: text('refusals.noWindow', 'Vuzo tourne sans fenêtre : arrêtez-le là où il a été lancé.'),
};
