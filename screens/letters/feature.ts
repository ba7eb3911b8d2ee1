import { IconTestPipe } from '@tabler/icons-react';
import { text } from '../data/text.ts';
import { letterDialogs } from '../prescriptions/extension-points.ts';
import { historyActions, recordForms } from '../record/extension-points.ts';
import { demoSteps } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';

const pickerLabel = text('headerPatientMenu.analysesPicker', 'Bon d’analyses');

export const letters = defineFeature({
  extensions: [
    demoSteps.add({ step: 'letters', label: text('demo.letters', 'Leurs analyses et leurs lettres') }),
    letterDialogs.add({ load: async () => (await import('./letter/letter-dialog.tsx')).NewLetterDialog }),
    recordForms.add({
      displayKey: 'analysesPicker',
      label: pickerLabel,
      dialogSize: '56rem',
      load: async () => (await import('./picker/analyses-picker.tsx')).AnalysesPicker,
    }),
    historyActions.add({
      key: 'analysesPicker',
      label: pickerLabel,
      icon: IconTestPipe,
      opens: { form: 'analysesPicker' },
    }),
  ],
});
