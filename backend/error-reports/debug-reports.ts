/*
 * Sends two kinds of diagnostic report to the error service: a heartbeat from watched machines and
 * a snapshot of the installation. Each passes its own consent check before anything is posted, and
 * a failed post is logged, not thrown. The snapshot merges fields from extensions with local
 * settings and one entry per consenting doctor, and its helpers turn their own failures into nulls
 * so that one bad database or disk doesn't cost the whole snapshot.
 */
import { version as osVersion } from 'node:os';
import { extensionPoint } from '#shared/extension-point.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import {
  getDbPath,
  getIsClient,
  getIsDuty,
  getIsFullWithNullForSetuppingProcess,
  getIsOnDutyNow,
  getLang,
  getMachineHash,
  getServerIpAndPort,
  isSendReports,
  userDataFile,
} from '../core/data/installation.ts';
import { extensionsOf } from '../core/feature.ts';
import { freeBytesAt } from '../core/files/free-space.ts';
import type { Call } from '../core/operation.ts';
import { version } from '../core/processes/version.ts';
import { databaseOf } from '../db/doctor-databases.ts';
import { recordedStep } from '../db/migrations.ts';
import { getMultiPorts, type PracticeServerPort } from '../network/ports.ts';
import { reportOperations } from './operations.ts';
import { canReport, mayReport, post, reportOf } from './send-report.ts';

/** The hash prefixes of the machines that support monitors while looking for a fault. */
const watchedMachines = () => (process.env.VUZO_WATCHED_MACHINES ?? '').split(',').filter(Boolean);

/** Sends a heartbeat, from monitored machines only. */
export async function sendDebugHeartbeat(): Promise<void> {
  // An empty prefix would match every hash, which is why watchedMachines drops empty entries: an
  // unset variable splits into one empty string.
  const isWatched = watchedMachines().some((start) => getMachineHash().startsWith(start));
  // Null stands for the whole installation, so one doctor's consent isn't enough.
  if (!isWatched || !mayReport(null)) return;
  await post('/api/report', reportOf('ok', 'debug', null)).catch((error: Error) =>
    console.error('Failed to send error to server:', error.message),
  );
}

/** What later features add to the snapshot. */
export const snapshotFields = extensionPoint<(doctor: DoctorCode) => Promise<object>>();

/** Sends a snapshot of the installation to support when a doctor's account is opened. */
export async function sendDebugSnapshot(doctor: DoctorCode, ask: Call['ask'], password: string | null) {
  // Checks only that reporting is possible here; the doctor's consent is asked for below, and a
  // failure of that question is logged like a failed post.
  if (!canReport()) return;
  try {
    // The doctor's consent is stored where his data are.
    if (!(await ask(reportOperations['get-error-reports'], {}, doctor, password))) return;
    // The extensions' fields are spread first, so a fixed field of the same name wins. If one
    // extension rejects, Promise.all rejects and no snapshot is sent.
    await post('/api/debug', {
      data: {
        ...Object.assign(
          {},
          ...(await Promise.all(extensionsOf(snapshotFields).map((fields) => fields(doctor)))),
        ),
        appPath: userDataFile(),
        dbPath: getIsClient() ? null : getDbPath(doctor),
        isFull: getIsFullWithNullForSetuppingProcess(),
        isMulti: true,
        isDuty: getIsDuty(),
        isOnDutyNow: getIsOnDutyNow(),
        appName: process.execPath.toLowerCase(),
        serverIpAndPort: getServerIpAndPort(),
        lang: getLang(),
        codePrestataire: null,
        migrationVersion: null,
        eHealthId: null,
        multiDoctorsData: getMultiPorts()
          .filter(({ codePrestataire }) => isSendReports(codePrestataire))
          .map(describeDoctor),
        diskFreeSpaceGb: getSystemDiskFreeGb(),
      },
      machine_hash: getMachineHash(),
      version,
      os: osVersion(),
    });
  } catch (error) {
    console.error('Failed to send debug to server:', (error as Error).message);
  }
}

/**
 * A database that can't be opened or read still yields an entry with its port, so the doctor
 * doesn't vanish from the list.
 */
function describeDoctor({ codePrestataire, port }: PracticeServerPort) {
  try {
    const db = databaseOf(codePrestataire);
    const eHealthId = db.value<string | null>`
      SELECT health_id FROM doctors WHERE deleted_at IS NULL ORDER BY id DESC LIMIT 1`;
    return { codePrestataire, port, migrationVersion: recordedStep(db), eHealthId: eHealthId ?? null };
  } catch {
    return { codePrestataire, port, migrationVersion: null, eHealthId: null };
  }
}

function getSystemDiskFreeGb(): number | null {
  // The trailing backslash matters on Windows, where a bare drive letter means the current
  // directory of that drive and not its root.
  const disk = process.platform === 'win32' ? `${process.env.SystemDrive ?? 'C:'}\\` : '/';
  try {
    // Rounds to whole units of 1024³ bytes: 1.5 becomes 2, and 0.4 becomes 0, which differs from
    // the null of a failed read.
    return Math.round(freeBytesAt(disk) / 1024 ** 3);
  } catch (error) {
    console.error('The free space of the disk could not be read:', (error as Error).message);
    return null;
  }
}
