/*
 * Registers the record's settings pages as plain data, in the shape a `Feature` expects. Each
 * entry spreads the shared `listed` values, then adds its own path, texts, icon and position. The
 * page components are reached through dynamic imports inside `load`, so importing this list
 * doesn't load them.
 */
import { IconAdjustments, IconBolt, IconForms, IconLayoutColumns, IconTemplate } from '@tabler/icons-react';
import { text } from '../../data/text.ts';
import type { Feature } from '../../shell/feature.ts';
import { hubGroups } from '../../shell/pages/hub-groups.ts';
import { historyActions } from '../extension-points.ts';

/**
 * Spread first in each entry, so a field that an entry sets itself would win over the one here. A
 * change to `needs` or `group` reaches all the pages below at once.
 */
const listed = { under: '/misc', group: hubGroups.record, needs: 'settings.access' } as const;

/** The settings pages that shape the record. */
export const recordSettingsPages: NonNullable<Feature['pages']> = [
  {
    ...listed,
    path: '/settings/patient-layout/layout',
    title: text('pages.recordLayout', 'Mise en page'),
    about: text('about.recordLayout', 'Les colonnes et les blocs du dossier'),
    icon: IconLayoutColumns,
    order: 81,
    // Resolves to the component itself, not to its module, so the export's name must stay in step
    // with the page file.
    load: async () => (await import('../layout/builder/builder-page.tsx')).PatientLayoutSettingsPage,
  },
  {
    ...listed,
    path: '/settings/patient-layout/block-names',
    title: text('pages.blockNames', 'Noms des blocs'),
    about: text('about.blockNames', 'Renommer les rubriques de la consultation et des données fixes'),
    icon: IconForms,
    order: 82,
    load: async () => (await import('./block-names-page.tsx')).BlockNamesSettingsPage,
  },
  {
    ...listed,
    path: '/settings/patient-layout/consultation-templates',
    title: text('pages.consultationTemplates', 'Modèles de consultation'),
    about: text('about.consultationTemplates', 'Les textes tout prêts de chaque rubrique'),
    icon: IconTemplate,
    order: 83,
    load: async () => (await import('./consultation-templates-page.tsx')).ConsultationTemplatesSettingsPage,
  },
  {
    ...listed,
    path: '/settings/patient-layout/prescription-actions',
    title: text('pages.historyActions', 'Actions de l’historique'),
    about: text('about.historyActions', 'Le menu, les icônes et les onglets de saisie'),
    icon: IconBolt,
    order: 84,
    configures: historyActions,
    // The path and the component say prescription actions, while the module and the text keys say
    // history actions. A search for one name misses the other.
    load: async () => (await import('./history-actions-page.tsx')).PrescriptionActionsSettingsPage,
  },
  {
    ...listed,
    path: '/settings/patient-layout/interface-options',
    title: text('pages.interfaceOptions', 'Options d’affichage'),
    about: text('about.interfaceOptions', 'L’en-tête du patient et le bouton de copie'),
    icon: IconAdjustments,
    order: 85,
    load: async () => (await import('./interface-options-page.tsx')).InterfaceOptionsSettingsPage,
  },
];
