/*
 * Registers what analyses and letters add to the composer, the history and the record's forms.
 * Keys, labels and icons are there at once, while components and row code sit behind dynamic
 * imports that run only when load or run is called. Each load resolves to the export itself, not
 * to its module.
 */
import { IconChecklist, IconMail, IconTestPipe } from '@tabler/icons-react';
import { text } from '../data/text.ts';
import { composerTabs, letterDialogs } from '../prescriptions/extension-points.ts';
import { historyActions, historyKinds, recordForms } from '../record/extension-points.ts';
import { demoSteps } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';

import { LAB_REQUESTS, LETTERS } from './categories.ts';

/**
 * These two texts are each used by two entries below, which keeps a form or category and its
 * action under the same name.
 */
const analyses = text('historyColumn.analyses', 'Analyses');
const pickerLabel = text('headerPatientMenu.analysesPicker', 'Bon d’analyses');

export const letters = defineFeature({
  extensions: [
    demoSteps.add({ step: 'letters', label: text('demo.letters', 'Leurs analyses et leurs lettres') }),
    composerTabs.add({
      key: 'analyses',
      printLabel: text('commonButtons.print', 'Imprimer'),
      // A line without a cnsCodeId doesn't count, just as the dialog that stores the request
      // leaves such lines out.
      isFilled: ({ analyses }) => analyses.some(({ cnsCodeId }) => cnsCodeId),
      // Text left in the input makes the tab unfinished; blanks alone don't.
      isUnfinished: ({ newAnalysis }) => newAnalysis.trim() !== '',
      editor: {
        load: async () => (await import('../prescriptions/lines/analysis-lines.tsx')).AnalysesComposer,
      },
      printDialog: { load: async () => (await import('./lab-request/dialogs.tsx')).NewLabRequestDialog },
    }),
    historyActions.add({ key: 'analyses', label: analyses, icon: IconTestPipe }),
    historyKinds.add({
      categories: [{ key: LAB_REQUESTS, label: analyses }],
      load: async () => (await import('./lab-request/rows.tsx')).labRequestRows,
    }),
    historyKinds.add({
      categories: [{ key: LETTERS, label: text('historyColumn.letters', 'Lettres') }],
      load: async () => (await import('./letter/rows.tsx')).letterRows,
    }),
    historyActions.add({
      key: 'letter',
      label: text('printOrdonnanceModal.letter', 'Lettre'),
      icon: IconMail,
      needsTab: 'text',
      run: async (host) => (await import('./letter/start-letter.ts')).startLetter(host),
    }),
    letterDialogs.add({ load: async () => (await import('./letter/letter-dialog.tsx')).NewLetterDialog }),
    recordForms.add({
      displayKey: 'analysesPicker',
      label: pickerLabel,
      defaultMode: 'modal',
      isTool: true,
      dialogSize: 'wide',
      // The history action that follows opens this form by its displayKey, so the two strings have
      // to change together.
      load: async () => (await import('./picker/analyses-picker.tsx')).AnalysesPicker,
    }),
    historyActions.add({
      key: 'analysesPicker',
      label: pickerLabel,
      icon: IconChecklist,
      needsTab: 'text',
      opens: { form: 'analysesPicker' },
    }),
  ],
});
