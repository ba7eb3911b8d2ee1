/*
 * Builds the object through which the schema steps of one doctor's database reach the
 * installation: error reports, encryption, client settings and document paths. The doctor is bound
 * when it is built, while settings and paths are looked up only when a step calls for them.
 */
import { join } from 'node:path';
import { reportError } from '#backend/core/calls/reports.ts';
import type { DoctorCode } from '#backend/core/data/doctor-code.ts';
import {
  getDbPath,
  getIsClient,
  getLang,
  getReferral,
  setLang,
  setReferral,
  userDataFile,
} from '#backend/core/data/installation.ts';
import { desktop } from '#backend/core/processes/desktop.ts';
import { version } from '#backend/core/processes/version.ts';
import type { MigrationContext } from './steps/makers.ts';

/** What the schema steps need from this installation. */
export function migrationContextOf(doctor: DoctorCode): MigrationContext {
  return {
    version,
    report: (error, type) => reportError(error, type, doctor),
    secure: {
      // Asks for `desktop()` at each use, so building the context doesn't need it.
      encrypt: (text) => desktop().secure.encrypt(text),
      decrypt: (sealed) => desktop().secure.decrypt(sealed),
    },
    completeClientSettings() {
      if (!getIsClient()) return;
      if (!getLang()) setLang('fr');
      // Only null counts as unset: a referral that is already '' stays, whereas an empty language
      // is replaced above.
      if (getReferral() === null) setReferral('');
    },
    storedDocuments: {
      // A uuid that starts with "3f" goes into the subfolder "3f".
      path: (uuid, extension) =>
        userDataFile('files', doctor, 'documents', uuid.slice(0, 2), `${uuid}.${extension}`),
      earlierPath: (patient, file, type) => legacyStoredFilePath(doctor, patient, file, type),
    },
  };
}

/** Where early releases stored a document: by patient, beside the database. */
export const legacyStoredFilePath = (doctor: DoctorCode, patientId: number, fileId: number, type: string) =>
  join(getDbPath(doctor), 'corvantide', String(patientId), `${fileId}.${type}`);
