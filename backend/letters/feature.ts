import { defineFeature } from '../core/feature.ts';
import { historyReaders, patientDocuments } from '../record/record.ts';
import { seedDemo } from './demo.ts';
import { getAnalysesList, labRequestOperations } from './lab-requests.ts';
import { letterDocuments } from './patient-documents.ts';

/** Lab requests. Letters are stored as texts of the prescriptions, and filled into the documents' letter template. */
export const letters = defineFeature({
  operations: labRequestOperations,
  demo: { step: 'letters', weight: 1, seed: seedDemo },
  extensions: [
    historyReaders.add({ analysesList: getAnalysesList }),
    ...letterDocuments.map(patientDocuments.add),
  ],
});
