/*
 * Ties the backups into the application: operations, start and stop, timed jobs, and what other
 * features get from here. Staged restores are applied in the prepare step, while start resumes the
 * restores of files and compares replaced databases. The jobs check the database files and back up
 * all doctors at two intervals, as JSON often and in full once an hour.
 */
import { randomInt } from 'node:crypto';
import { getBackupsPath, heldDoctors } from '../core/data/installation.ts';
import { normalizeUuidHex } from '../core/data/uuid.ts';
import { defineFeature } from '../core/feature.ts';
import { checkDatabaseFiles, databaseOf, removeLostLogs, renewMarks } from '../db/doctor-databases.ts';
import { snapshotFields } from '../error-reports/error-reports.ts';
import { missingFileSources } from '../files/files.ts';
import { listBackupDrives } from './drives.ts';
import { backupOperations } from './operations.ts';
import { filesRestores, resumeFilesRestores, stopFilesRestores } from './restore/files-restores.ts';
import { compareReplacedDatabases } from './restore/later-texts.ts';
import { restoreOperations } from './restore/operations.ts';
import { applyStagedRestores } from './restore/stage.ts';
import { backUpAfterCrash, backUpAllDoctors, backupStatuses } from './runs.ts';
import { setSwitch } from './settings.ts';

export const backup = defineFeature({
  operations: { ...backupOperations, ...restoreOperations },
  changes: ['backups', 'filesRestore'],
  prepare: applyStagedRestores,
  async start() {
    resumeFilesRestores();
    await compareReplacedDatabases();
  },
  // The check and the marks also run as jobs. Running them once more here keeps the marks from
  // being up to an hour old when the application ends.
  async stop() {
    await checkDatabaseFiles();
    renewMarks();
    await stopFilesRestores();
  },
  jobs: [
    { name: 'database_files', when: '*/10 * * * * *', run: checkDatabaseFiles },
    { name: 'backup_after_crash', when: '*/10 * * * * *', run: () => void backUpAfterCrash() },
    { name: 'database_marks', when: '0 * * * *', run: renewMarks },
    { name: 'lost_logs', when: '30 8,14 * * *', run: removeLostLogs },
    { name: 'backup_json', when: '*/10 * * * *', run: () => backUpAllDoctors('json') },
    // A random minute, so that not all practices reach the remote service at once.
    { name: 'backup_full', when: `${randomInt(60)} * * * *`, run: () => backUpAllDoctors('full') },
  ],
  extensions: [
    missingFileSources.add(async (doctor, { uuid }, path, purpose) =>
      Boolean(await filesRestores.get(doctor)?.fetchNow({ uuid: normalizeUuidHex(uuid)!, path }, purpose)),
    ),
    snapshotFields.add(async (doctor) => ({
      backupPath: getBackupsPath(doctor),
      drives: await listBackupDrives(null),
      backupsList: heldDoctors().includes(doctor) ? backupStatuses({ doctor, db: databaseOf(doctor) }) : [],
    })),
  ],
  demo: {
    step: 'backups',
    weight: 1,
    *seed({ doctors }) {
      // The demo backs up into its own folder, and leaves the user's drives alone.
      for (const data of doctors) {
        setSwitch(data, 'isFlashDriveBackupsEnabled', false);
        setSwitch(data, 'isLocalBackupsEnabled', true);
        setSwitch(data, 'isLocalFilesBackupsEnabled', true);
      }
      // The one step done, matching the weight of 1.
      yield 1;
    },
  },
});

/**
 * Adds to the shared interface by declaration merging, which exists for the type checker alone.
 * The type "undefined" means that the change carries no data.
 */
declare module '../core/events.ts' {
  interface Changes {
    /** A backup run has ended. */
    backups: undefined;
    filesRestore: undefined;
  }
}

/**
 * A code must be listed in this interface for the type checker to accept it as a refusal.
 */
declare module '../core/refusal.ts' {
  interface Refusals {
    backup:
      | 'Database restore in progress'
      | 'Database restore requires the computer that holds the database'
      | 'backup_damaged'
      | 'backup_drive_missing'
      | 'backup_missing'
      | 'backup_not_writable'
      | 'backup_of_other_doctor'
      | 'backup_password_missing'
      | 'backup_transfer_cut'
      | 'backups_list_invalid'
      | 'dpa_not_accepted'
      | 'files_restore_in_progress'
      | 'recovery_phrase_invalid'
      | 'restore_needs_several_doctors'
      | 'server_outdated';
  }
}
