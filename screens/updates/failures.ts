/*
 * Holds the wording for a failed update, in two tables that the rail entry and the update panel
 * both read. A failure carries a kind and a reason: the kind picks the headline here, the reason
 * picks the explanation below it. The two lookups are independent, so a hint has to make sense
 * under whichever title comes with it.
 */
import type { UpdateFailure, UpdateFailureReason } from '#shared/updates/state.ts';
import { type Text, text } from '../data/text.ts';

/**
 * The Record type makes the compiler demand a title for a newly added kind, so the lookups need no
 * fallback.
 */
export const failureTitles: Record<UpdateFailure['kind'], Text> = {
  corrupt: text('alerts.updateCorrupt', 'La mise à jour est arrivée endommagée'),
  verification: text('alerts.updateNotVerified', 'La mise à jour n’a pas été acceptée'),
  other: text('alerts.updateDownloadFailed', 'La mise à jour n’a pas pu être téléchargée'),
  install: text('alerts.updateInstallFailed', 'La mise à jour n’a pas pu être installée'),
};

/**
 * Several hints promise behaviour, such as a new attempt every two hours or a deleted file. They
 * are plain text, so a change to the updater's schedule or cleanup has to be carried over here by
 * hand.
 */
export const failureHints: Record<UpdateFailureReason, Text> = {
  signature: text(
    'alerts.updateHint.signature',
    'Elle ne porte pas la signature de l’éditeur. Rien n’a été installé ; si cela se répète, prévenez l’assistance.',
  ),
  download: text(
    'alerts.updateHint.download',
    'La connexion s’est interrompue. Vuzo réessaie de lui-même toutes les deux heures.',
  ),
  size: text(
    'alerts.updateHint.size',
    'Le fichier n’a pas la taille annoncée. Il a été supprimé, et Vuzo le téléchargera de nouveau.',
  ),
  checksum: text(
    'alerts.updateHint.checksum',
    'Le fichier n’est pas celui que l’éditeur a publié. Il a été supprimé, et Vuzo le téléchargera de nouveau.',
  ),
  content: text(
    'alerts.updateHint.content',
    'Le fichier ne contient pas la version annoncée. Vuzo réessaie de lui-même toutes les deux heures.',
  ),
  disk_full: text(
    'alerts.updateHint.diskFull',
    'Le disque n’a plus assez de place. Libérez-en, puis réessayez.',
  ),
  read_only: text(
    'alerts.updateHint.readOnly',
    'Vuzo ne peut pas écrire dans le dossier où il est installé. Demandez à la personne qui l’a installé de vous y donner accès.',
  ),
  trial: text(
    'alerts.updateHint.trial',
    'Essayée sur une copie de vos données, la nouvelle version n’a pas démarré. Vous travaillez toujours avec la précédente, et rien n’a changé.',
  ),
  start: text(
    'alerts.updateHint.start',
    'Vous travaillez de nouveau avec la version précédente, et vos données sont intactes.',
  ),
};
