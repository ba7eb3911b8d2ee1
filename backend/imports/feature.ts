import { defineFeature } from '../core/feature.ts';
import { leaveOut } from '../db/exchange-tables.ts';
import { patientTables } from '../patients/patients.ts';

export const imports = defineFeature({
  extensions: [
    patientTables.add({ table: 'import_people', category: null }),
    patientTables.add({ table: 'import_references', category: null }),
    ...leaveOut(
      'practice',
      'import_journal',
      'import_journal_tables',
      'import_people',
      'import_references',
      'import_runs',
    ),
  ],
});
