/*
 * Declares the imports feature as one object: the operations that can be called, the work done at
 * start and stop, two timed jobs, the demo data and the tables it adds to shared lists. The
 * operation groups are spread into a single object, so two groups that used the same name would
 * leave only the later one. The two module declarations at the end widen shared interfaces with
 * this feature's own key and exist only for the type checker.
 */
import { defineFeature } from '../core/feature.ts';
import { leaveOut } from '../db/exchange-tables.ts';
import { patientTables } from '../patients/patients.ts';
import { dbswinOperations } from './dbswin/operations.ts';
import { seedDemo } from './demo.ts';
import { gecamedOperations } from './gecamed/operations.ts';
import { doctenaOperations } from './lists/doctena-operations.ts';
import { personListOperations } from './lists/operations.ts';
import { discardStagedLists } from './lists/staged-list.ts';
import { importOperations } from './operations.ts';
import { praxisOperations } from './praxis/operations.ts';
import { forgetOldAnswers } from './review/kept-answers.ts';
import { removeLeftCopies } from './run/replace-everything.ts';
import { discardLeftExport, importRunOperations } from './run-operations.ts';
import { closeStagedExport } from './staging/staging.ts';
import { syncOperations } from './sync/operations.ts';
import { runScheduledSynchronisations } from './sync/synchronise.ts';
import { tableOperations } from './tables/operations.ts';
import { uploadOperations } from './upload.ts';

export const imports = defineFeature({
  operations: {
    ...dbswinOperations,
    ...importOperations,
    ...importRunOperations,
    ...uploadOperations,
    ...gecamedOperations,
    ...personListOperations,
    ...doctenaOperations,
    ...syncOperations,
    ...praxisOperations,
    ...tableOperations,
  },
  changes: ['imports'],
  // Forgetting old answers happens here as well as in the job at 03:23, so a process that is not
  // running at that hour still does it when it next starts. The other job runs at minute 11 of
  // each hour.
  start() {
    discardLeftExport();
    discardStagedLists();
    forgetOldAnswers();
    // Not awaited: start returns while the copies may still be being removed.
    void removeLeftCopies();
  },
  jobs: [
    { name: 'synchronise-patients', when: '11 * * * *', run: runScheduledSynchronisations },
    { name: 'forget-import-answers', when: '23 3 * * *', run: forgetOldAnswers },
  ],
  stop: closeStagedExport,
  demo: { step: 'imports', weight: 1, seed: seedDemo },
  extensions: [
    patientTables.add({ table: 'import_people', category: null }),
    patientTables.add({ table: 'import_identities', category: null }),
    ...leaveOut(
      'practice',
      'import_identities',
      'import_journal',
      'import_journal_tables',
      'import_people',
      'import_references',
      'import_runs',
    ),
  ],
});

/**
 * Merges the key into the shared interface, matching the name listed under changes above. The type
 * undefined means that the event carries no details.
 */
declare module '../core/events.ts' {
  interface Changes {
    /** An export was loaded or reviewed, a question answered, or a run has begun or ended. */
    imports: undefined;
  }
}
/**
 * The synchronisation codes stand under the same key as those of the imports, so both are refusals
 * of one feature.
 */
declare module '../core/refusal.ts' {
  interface Refusals {
    imports:
      | 'import_copy_too_long'
      | 'import_custom_dump'
      | 'import_damaged'
      | 'import_databases_disk_short'
      | 'import_disk_short'
      | 'import_doctype'
      | 'import_final'
      | 'import_incomplete'
      | 'import_list_reviewed'
      | 'import_memo_missing'
      | 'import_not_loaded'
      | 'import_not_reviewed'
      | 'import_not_recognised'
      | 'import_on_server'
      | 'import_other_list'
      | 'import_rounded_numbers'
      | 'import_running'
      | 'import_source_gone'
      | 'import_unreadable'
      | 'sync_failed'
      | 'sync_no_connection'
      | 'sync_no_table'
      | 'sync_not_set_up';
  }
}
