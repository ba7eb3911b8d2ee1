/*
 * Pairs the refusal codes for AIs and their tunnels with a translation key and a French wording.
 */
import { text } from '../data/text.ts';

/**
 * The property name is the refusal code and need not resemble its translation key: ai_busy uses
 * executors.busy, while ai_key_malformed uses a key under tasks.board.
 */
export const refusals = {
  ai_busy: text('executors.busy', 'Cette IA travaille déjà à une tâche.'),
  ai_day_full: text('executors.dayFull', 'Cette IA a atteint son nombre de tâches pour aujourd’hui.'),
  ai_helper_gone: text('executors.gone', 'Cette IA n’existe plus dans les paramètres.'),
  ai_helper_no_key: text('executors.noKey', 'Saisissez d’abord la clé de cette IA.'),
  ai_key_malformed: text(
    'tasks.board.aiApiKeyInvalid',
    'Ce n’est pas une clé : elle a au moins 10 caractères, sans espace.',
  ),
  ai_no_model: text('executors.noModel', 'Choisissez d’abord le modèle de cette IA.'),
  tunnel_id_malformed: text('executors.tunnelId', 'L’identifiant d’un tunnel commence par « tunnel_ ».'),
  tunnel_incomplete: text('executors.tunnelIncomplete', 'Il manque l’identifiant ou la clé du tunnel.'),
};
