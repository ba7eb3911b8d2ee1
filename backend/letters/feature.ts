import { defineFeature } from '../core/feature.ts';
import { exchangeTables } from '../db/exchange-tables.ts';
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
    exchangeTables.add({
      table: 'analyses_list',
      category: 'prescriptions',
      skipColumns: ['uploaded_at', 'backend_prescription_id'],
      localTimes: ['created_at'],
    }),
    exchangeTables.add({
      table: 'analyse_details',
      category: 'prescriptions',
      refs: { analyse_list_id: 'analyses_list', cns_code_id: 'cns_codes_official' },
      ownedBy: 'analyse_list_id',
    }),
  ],
});
