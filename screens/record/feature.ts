/*
 * Registers the patient record with the app through one defineFeature call: its pages, its
 * refusals and what it adds to extension points. Page components and the bigger extension parts
 * sit behind dynamic imports in load functions, while the blocks, settings pages and read-ahead
 * functions are imported directly. The record page lists under preload the extension points it
 * relies on, and this feature itself adds to two of them, recordBlocks and historyKinds.
 */
import { IconAlertTriangle } from '@tabler/icons-react';
import { CONSULTATIONS } from '#shared/records/layout/categories.ts';
import { text } from '../data/text.ts';
import {
  patientActions,
  patientFooter,
  recordReads,
  textsWithoutCard,
} from '../patients/extension-points.ts';
import { demoSteps } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';
import {
  chronicListChecks,
  chronicMedicationEditors,
  consultationNotes,
  documentNotes,
  fillControls,
  historyKinds,
  historyTools,
  recordBlocks,
  recordOverlays,
} from './extension-points.ts';
import { readSettingsAhead } from './layout/record-layout.ts';
import { ownBlocks } from './page/blocks.ts';
import { refusals } from './refusals.ts';
import { recordSettingsPages } from './settings/pages.ts';
import { readHistoryAhead } from './store/history.ts';
import { readRecordAhead } from './store/record.ts';

export const record = defineFeature({
  pages: [
    {
      path: '/patients/patient',
      title: text('pages.patient', 'Patient'),
      under: '/patients/patient-search',
      preload: [
        patientActions,
        patientFooter,
        recordOverlays,
        recordBlocks,
        historyKinds,
        historyTools,
        fillControls,
        chronicMedicationEditors,
        chronicListChecks,
        consultationNotes,
        documentNotes,
      ],
      // The import sits inside the function, so the page's module is requested when load runs, not
      // when this module is evaluated. The function must return the component itself, hence the
      // named export picked from the module.
      load: async () => (await import('./page/record-page.tsx')).PatientRecordPage,
    },
    ...recordSettingsPages,
    {
      path: '/misc/incidents',
      title: text('incidentsPage.title', 'Incidents'),
      icon: IconAlertTriangle,
      group: hubGroups.program,
      about: text('about.incidents', 'Les erreurs connues qui ont pu toucher vos données'),
      under: '/misc',
      needs: 'patients.profile',
      // Both incident pages live in one module, so loading either brings in the code of the other
      // too.
      load: async () => (await import('./fixed-data/incident-pages.tsx')).IncidentsPage,
    },
    {
      path: '/misc/incidents/fixed-data',
      title: text('incidentsPage.fixedDataIncident', 'Données fixes écrasées'),
      under: '/misc/incidents',
      needs: 'patients.profile',
      load: async () => (await import('./fixed-data/incident-pages.tsx')).FixedDataIncidentPage,
    },
  ],
  refusals,
  extensions: [
    demoSteps.add({ step: 'records', label: text('demo.records', 'Leurs dossiers médicaux') }),
    textsWithoutCard.add({
      load: async () => (await import('./page/visit-without-card.tsx')).VisitWithoutCard,
    }),
    recordReads.add(readSettingsAhead),
    recordReads.add(readRecordAhead),
    recordReads.add(readHistoryAhead),
    ...ownBlocks.map((block) => recordBlocks.add(block)),
    historyKinds.add({
      categories: [{ key: CONSULTATIONS, label: text('historyColumn.consultations', 'Consultations') }],
      // The category key and label above are known without this import, so the kind can be listed
      // before its row code has arrived.
      load: async () => (await import('./history/consultation-rows.tsx')).consultationRows,
    }),
  ],
});
