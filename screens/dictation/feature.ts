/*
 * Registers dictation with the app: its two pages, its refusals, and what it adds to the record,
 * the patient tabs, the shell and the demo. Each load function imports its module only when it is
 * called, so declaring the feature doesn't pull in the components.
 */
import { IconMicrophone } from '@tabler/icons-react';
import { text } from '../data/text.ts';
import { patientTabMarks } from '../patients/extension-points.ts';
import { fillControls, recordBlocks } from '../record/extension-points.ts';
import { accountOverlays, demoSteps } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';
import { refusals } from './refusals.ts';

/**
 * Shared by the settings page, the demo step and the record block, so that the three read alike.
 */
const title = text('aiDictation.title', 'Dictée');

export const dictation = defineFeature({
  pages: [
    {
      path: '/settings/ai-dictation',
      title,
      icon: IconMicrophone,
      group: hubGroups.record,
      about: text('aiDictation.about', 'Les services qui écoutent et écrivent, leurs clés et vos consignes'),
      under: '/misc',
      needs: 'settings.access',
      order: 88,
      // Resolves to the component itself and not to its module, so the name here must match the
      // export.
      load: async () => (await import('./settings/settings-page.tsx')).DictationSettingsPage,
    },
    {
      path: '/settings/ai-dictation/log',
      title: text('aiDictation.log.title', 'Utilisation de l’IA'),
      under: '/settings/ai-dictation',
      needs: 'settings.access',
      // Has the same access rule as the settings page it sits under.
      load: async () => (await import('./log/log-page.tsx')).DictationLogPage,
    },
  ],
  refusals,
  extensions: [
    demoSteps.add({ step: 'dictation', label: title }),
    recordBlocks.add({
      component: 'aiDictation',
      label: title,
      load: async () => (await import('./column/dictation-column.tsx')).DictationColumn,
    }),
    fillControls.add({ load: async () => (await import('./fill/fill-control.tsx')).FillControl }),
    patientTabMarks.add({ load: async () => (await import('./tab-mark.tsx')).AiDictationTabIndicator }),
    accountOverlays.add({ load: async () => (await import('./overlay.tsx')).DictationOverlay }),
  ],
});
