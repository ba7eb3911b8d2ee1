/*
 * Joins export and import into one feature of the application: their operations, the steps at
 * start and at the closing of a window, and what they add to other features. The lists of leaveOut
 * name tables by group that are not exchanged, among them the exchange's own bookkeeping.
 */
import { defineFeature } from '../core/feature.ts';
import { leaveOut } from '../db/exchange-tables.ts';
import { historyReaders, originalIds } from '../record/record.ts';
import { listDocumentAuthors } from './authors.ts';
import { exportOperations } from './export/export-operations.ts';
import { removeAllUnfinished } from './export/unfinished.ts';
import { originalIdOf } from './identities.ts';
import { importOperations } from './import/import-operations.ts';
import { closeSessionsOf, removeUnpacked } from './import/import-sessions.ts';

/**
 * The start step handles its own errors for each doctor, so a drive that is away only leaves a
 * warning.
 */
export const exchange = defineFeature({
  operations: { ...exportOperations, ...importOperations },
  changes: ['exchange'],
  prepare: removeUnpacked,
  windowClosed: closeSessionsOf,
  start: removeAllUnfinished,
  extensions: [
    historyReaders.add({ authors: listDocumentAuthors }),
    originalIds.add(originalIdOf),
    // The tables below the features.
    ...leaveOut('apart', 'settings'),
    ...leaveOut(
      'practice',
      'exchange_authors',
      'exchange_former_installs',
      'exchange_ids',
      'exchange_install',
      'exchange_log',
      'exchange_sent',
      'migrations',
      'version_history',
    ),
    ...leaveOut('traffic', 'created_once', 'outbox'),
    ...leaveOut('unused', 'spellcheck_words'),
  ],
});

/**
 * Merged into the shared interface. The event carries no data.
 */
declare module '../core/events.ts' {
  interface Changes {
    /** Something was exported or imported. */
    exchange: undefined;
  }
}

/**
 * Both exportFailed and importFailed must stay, as refuseFailure builds them from the direction.
 */
declare module '../core/refusal.ts' {
  interface Refusals {
    exchange:
      | 'badPeriod'
      | 'clientMode'
      | 'colleagueBackupFailed'
      | 'exchange_drive_gone'
      | 'exchange_file_too_large'
      | 'exchange_not_writable'
      | 'exchange_running'
      | 'exportFailed'
      | 'importBusy'
      | 'importFailed'
      | 'newerSchema'
      | 'noPreviousExport'
      | 'notAPackage'
      | 'passwordTooShort'
      | 'sessionExpired'
      | 'unsupportedVersion'
      | 'wrongPackagePassword';
  }
}
