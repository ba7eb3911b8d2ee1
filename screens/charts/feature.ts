/*
 * Registers the chart screens with the application: a settings page, three record blocks and, for
 * the periodontal chart, a form, a history action, a history kind and a demo step. The screens sit
 * behind dynamic imports, so their code is fetched when a loader is called and not when this
 * module is read. Only the growth block brings a condition of its own, based on the patient's age.
 */
import { IconChartLine, IconDental } from '@tabler/icons-react';
import { monthsOn, shownIdentity } from '#shared/patients/card.ts';
import { text } from '../data/text.ts';
import { usePatient } from '../patients/current-patient.ts';
import { historyActions, historyKinds, recordBlocks, recordForms } from '../record/extension-points.ts';
import { demoSteps } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';

/**
 * In months, to compare with `monthsOn`.
 */
const GROWN_UP_MONTHS = 20 * 12;

/** Height and weight of an adult have their place in the chart of his measures. */
function useIsGrowing(patientId: number): boolean {
  // Without patient data or a birth date the answer is true, so the block is not ruled out while
  // the age is unknown. At 239 months a patient still counts as growing, at 240 no longer.
  const patient = usePatient(patientId).data;
  const birthDate = patient && shownIdentity(patient).birth_date;
  return !birthDate || monthsOn(birthDate) < GROWN_UP_MONTHS;
}

const perio = text('perioChart.title', 'Charting parodontal');
/**
 * A function, so that the import waits for a call. The three blocks share the module, which is
 * evaluated once, and each takes its own export from it.
 */
const options = () => import('./blocks/options.tsx');

export const charts = defineFeature({
  pages: [
    {
      path: '/settings/patient-layout/growth-percentiles',
      title: text('growthPercentiles.title', 'Courbes de croissance'),
      icon: IconChartLine,
      group: hubGroups.record,
      about: text('growthPercentiles.about', 'Les tables de percentiles à importer'),
      under: '/misc',
      needs: 'settings.access',
      order: 89,
      load: async () => (await import('./growth-import-page.tsx')).GrowthPercentilesPage,
    },
  ],
  extensions: [
    recordBlocks.add({
      component: 'labCharts',
      label: text('labTrends.title', 'Analyses'),
      load: async () => (await import('./blocks/lab-trends-block.tsx')).LabTrendChartsBlock,
      loadOptions: async () => (await options()).labOptions,
    }),
    recordBlocks.add({
      component: 'growthCharts',
      label: text('growthCharts.title', 'Croissance'),
      useHasContent: useIsGrowing,
      load: async () => (await import('./blocks/growth-block.tsx')).GrowthChartsBlock,
      loadOptions: async () => (await options()).growthOptions,
    }),
    recordBlocks.add({
      component: 'healthCharts',
      label: text('healthCharts.title', 'Évolution des constantes'),
      load: async () => (await import('./blocks/health-block.tsx')).HealthChartsBlock,
      loadOptions: async () => (await options()).healthOptions,
    }),
    recordForms.add({
      displayKey: 'perioChart',
      defaultMode: 'modal',
      dialogSize: '95%',
      label: perio,
      load: async () => (await import('./perio/perio-form.tsx')).PerioChartForm,
    }),
    historyActions.add({ key: 'perioChart', label: perio, icon: IconDental, opens: { form: 'perioChart' } }),
    historyKinds.add({
      categories: [{ key: 'PerioExams', label: perio }],
      load: async () => (await import('./perio/history-rows.tsx')).perioRows,
    }),
    demoSteps.add({ step: 'charts', label: perio }),
  ],
});
