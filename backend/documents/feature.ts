/*
 * Registers the documents with the rest of the program. Each kind gets a history reader and an
 * exchange table, both derived from its entry in `recordKinds`, so a new kind needs no line here.
 */
import { type DocumentKind, documentKinds } from '#shared/documents/kinds/kinds.ts';
import { recordKinds } from '#shared/records/kinds.ts';
import { defineFeature } from '../core/feature.ts';
import { exchangeTables, leaveOut } from '../db/exchange-tables.ts';
import { historyReaders, patientDocuments } from '../record/record.ts';
import { seedDemo } from './demo/demo.ts';
import { documentOperations } from './operations.ts';
import { formDocuments } from './patient-documents.ts';
import { formStore } from './store.ts';

/**
 * Only kinds with `isSentToCns` declare a reference: `replaced_by_id` points to another row of the
 * same table.
 */
export const documents = defineFeature({
  operations: documentOperations,
  changes: ['documentTemplates'],
  demo: { step: 'certificates', weight: 1, seed: seedDemo },
  extensions: [
    ...(Object.keys(documentKinds) as DocumentKind[]).map((kind) =>
      historyReaders.add({ [recordKinds[kind].member]: formStore(kind).list }),
    ),
    ...formDocuments.map(patientDocuments.add),
    ...(Object.keys(documentKinds) as DocumentKind[]).map((kind) =>
      exchangeTables.add({
        table: recordKinds[kind].table,
        category: 'documents',
        localTimes: ['created_at'],
        refs: 'isSentToCns' in recordKinds[kind] ? { replaced_by_id: recordKinds[kind].table } : {},
      }),
    ),
    ...leaveOut('apart', 'template_history', 'templates'),
  ],
});

/**
 * Merges the event name into the core's `Changes` interface; `undefined` means that the event
 * carries no data.
 */
declare module '../core/events.ts' {
  interface Changes {
    documentTemplates: undefined;
  }
}
