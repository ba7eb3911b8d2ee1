/*
 * Declares the sentences that explain a refusal connected with the practice running as a Windows
 * service, each under the code it belongs to.
 */
import { text } from '../data/text.ts';
import { defineFeature } from '../shell/feature.ts';

/**
 * The keys are refusal codes and must match them exactly. Backslashes are doubled in the source,
 * so the example of a shared folder reads \\serveur\dossier on screen.
 */
export const windowsService = defineFeature({
  refusals: {
    disk_unreachable: text(
      'refusals.diskUnreachable',
      'Le cabinet reste ouvert sans personne à l’ordinateur, et n’atteint alors pas {{path}}. Choisissez un dossier partagé (\\\\serveur\\dossier).',
    ),
    imaging_folder_required: text(
      'externalScanPage.folderRequired',
      'Choisissez un dossier pour le programme d’imagerie actif.',
    ),
    imaging_folder_unreadable: text(
      'externalScanPage.cannotReadFolder',
      'Le serveur du cabinet ne peut pas lire le dossier d’imagerie {{path}}.',
    ),
    runs_as_service: text(
      'refusals.runsAsService',
      'Le cabinet reste ouvert en permanence. Reprenez-le d’abord dans cette fenêtre, sous « eConnector SaaS ».',
    ),
  },
});
