/*
 * Pairs three refusal codes with a translation key and the French words to show for them.
 */
import { text } from '../data/text.ts';

export const refusals = {
  duty_drive_missing: text('duty.missing', 'Aucune clé branchée ne contient de données de Vuzo.'),
  invalid_token: text('serverPassword.refused', 'Le serveur n’accepte pas ce mot de passe.'),
  server_not_found: text('serverPassword.notFound', 'Aucun serveur ne répond pour ce médecin.'),
};
