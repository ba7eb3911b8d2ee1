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

declare module '../core/refusal.ts' {
  interface Refusals {
    imports:
      | 'import_incomplete'
      | 'import_not_loaded'
      | 'import_not_reviewed'
      | 'import_not_recognised'
      | 'import_unreadable';
  }
}
