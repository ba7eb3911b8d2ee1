/*
 * Registers the patient dossier export as a page under `/misc`, placed in the patients group and
 * tied to the `patients.profile` need. It also supplies the French wording for the two refusals of
 * an export that finds nothing to write.
 */
import { IconFileExport } from '@tabler/icons-react';
import { text } from '../data/text.ts';
import { defineFeature } from '../shell/feature.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';

export const recordExport = defineFeature({
  pages: [
    {
      path: '/misc/patient-dossier-export',
      title: text('dossier.title', 'Export du dossier patient'),
      about: text('dossier.about', 'En PDF ou en Word, avec ses fichiers'),
      icon: IconFileExport,
      group: hubGroups.patients,
      under: '/misc',
      needs: 'patients.profile',
      order: 131,
      // The page module is imported only when `load` is called, so registering the feature doesn't
      // pull it in.
      load: async () => (await import('./export-page.tsx')).PatientDossierExportPage,
    },
  ],
  refusals: {
    dossier_empty: text(
      'dossier.empty',
      'Rien n’a été exporté : les catégories choisies sont vides ou illisibles.',
    ),
    dossier_files_unreadable: text('dossier.filesUnreadable', 'Aucun fichier du patient n’a pu être lu.'),
  },
});
