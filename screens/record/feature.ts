import { text } from '../data/text.ts';
import { defineFeature } from '../shell/feature.ts';
import { recordBlocks } from './extension-points.ts';
import { ownBlocks } from './page/blocks.ts';
import { refusals } from './refusals.ts';
import { recordSettingsPages } from './settings/pages.ts';

export const record = defineFeature({
  pages: [
    {
      path: '/patients/patient',
      title: text('pages.patient', 'Patient'),
      under: '/patients/patient-search',
      load: async () => (await import('./page/record-page.tsx')).PatientRecordPage,
    },
    ...recordSettingsPages,
  ],
  refusals,
  extensions: ownBlocks.map((block) => recordBlocks.add(block)),
});
