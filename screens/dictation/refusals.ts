/*
 * Gives each refusal code of the dictation a sentence for the doctor, stored as a translation key
 * with its French text. The wording for a refusal by the speech service has a `detail` placeholder
 * to fill in.
 */
import { text } from '../data/text.ts';

export const refusals = {
  ai_failed: text('aiDictation.refusals.failed', 'Le modèle d’IA n’a pas donné de réponse utilisable.'),
  ai_no_key: text(
    'aiDictation.refusals.noKey',
    'Il manque la clé de ce service. Elle se saisit dans les paramètres de la dictée.',
  ),
  fill_stopped: text('aiDictation.refusals.stopped', 'Le remplissage a été arrêté.'),
  speech_key_refused: text('aiDictation.refusals.speechKey', 'Le service vocal refuse cette clé.'),
  speech_offline: text('aiDictation.refusals.speechOffline', 'Le service vocal n’est pas joignable.'),
  speech_refused: text('aiDictation.refusals.speech', 'Le service vocal a refusé : {{detail}}'),
};
