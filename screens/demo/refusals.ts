/*
 * Maps a refusal code to the translatable text that explains it.
 */
import { text } from '../data/text.ts';

export const refusals = {
  not_a_new_installation: text(
    'demo.notNew',
    'Cet ordinateur garde déjà les données d’un médecin. La démonstration ne se mélange pas aux vrais patients.',
  ),
};
