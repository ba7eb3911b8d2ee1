import { mkdir, rm } from 'node:fs/promises';
import { userInfo } from 'node:os';
import { join } from 'node:path';
import { isDpaAccepted } from '../agreements/agreements.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import {
  getBackupsPath,
  getDbPath,
  getIsClient,
  getMachineHash,
  heldDoctors,
  userDataFile,
} from '../core/data/installation.ts';
import type { DoctorData } from '../core/database.ts';
import { announce } from '../core/events.ts';
import { requireAnswer } from '../core/files/disk-answers.ts';
import { readJson, writeJson } from '../core/files/files.ts';
import { SerialQueue } from '../core/processes/queue.ts';
import { refuse } from '../core/refusal.ts';
import { checkDatabaseFiles, databaseOf, takeUnchecked } from '../db/doctor-databases.ts';
import { backupIdOf } from './destinations/space.ts';
import { listBackupDrives } from './drives.ts';
import { deriveBackupKeys } from './keys.ts';
import { backupProcess } from './process.ts';
import type { Retention } from './rotation.ts';
import { backupPassword, ensureRecoveryPhrase, isOn, type SwitchName } from './settings.ts';
import { codeOf, type Outcome, type Target } from './writer.ts';

interface DestinationKind {
  database: SwitchName;
  documents: SwitchName;
  retention: Retention;
  secret(data: DoctorData): Promise<string> | string;
  /** Where it writes now; null is the remote service. */
  roots(data: DoctorData): Promise<(string | null)[]> | (string | null)[];
}

const remote = ({ db }: DoctorData) => (isDpaAccepted(db) ? [null] : refuse('dpa_not_accepted'));

const destinationKinds = {
  folder: {
    database: 'isLocalBackupsEnabled',
    documents: 'isLocalFilesBackupsEnabled',
    retention: [12, 14, 12],
    secret: ensureRecoveryPhrase,
    async roots({ doctor }) {
      await requireAnswer(getBackupsPath(doctor));
      await mkdir(getBackupsPath(doctor), { recursive: true });
      return [getBackupsPath(doctor)];
    },
  },
  drives: {
    database: 'isFlashDriveBackupsEnabled',
    documents: 'isFlashDriveBackupsEnabled',
    retention: [3, 7, 3],
    secret: ensureRecoveryPhrase,
    roots: async ({ doctor }) => (await listBackupDrives(doctor)) ?? refuse('backup_drive_missing'),
  },
  remote: {
    database: 'isSendBackupsV2',
    documents: 'isSendFilesBackupsV2',
    retention: [24, 30, 24],
    secret: ensureRecoveryPhrase,
    roots: remote,
  },
  password: {
    database: 'isSendBackups',
    documents: 'isSendBackups',
    retention: [24, 30, 24],
    secret: ({ db }) => backupPassword.read(db) ?? refuse('backup_password_missing'),
    roots: remote,
  },
} satisfies Record<string, DestinationKind>;
type Destination = keyof typeof destinationKinds;
const destinations = Object.keys(destinationKinds) as Destination[];

interface Status extends Outcome {
  succeededAt?: string;
  /** When the database was last written there. */
  databaseAt?: string;
}

/** Not in the database: it describes this computer's destinations, and must be readable when the database isn't. */
const statusFile = (doctor: DoctorCode) => userDataFile('doctors', doctor, 'backup-status.json');

function readStatuses(doctor: DoctorCode): Partial<Record<Destination, Status>> {
  try {
    return Object(readJson(statusFile(doctor)));
  } catch {
    return {};
  }
}

export function backupStatuses({ db, doctor }: DoctorData) {
  const statuses = readStatuses(doctor);
  return destinations.map((destination) => {
    const { database, documents } = destinationKinds[destination];
    return { destination, isOn: isOn(db, database) || isOn(db, documents), ...statuses[destination] };
  });
}

/**
 * "full" copies the database and new documents. "json" copies new documents, and the database where it is overdue.
 * "check" is a full one that checks the database even if no destination takes it.
 */
type RunKind = 'json' | 'full' | 'check';
const OVERDUE_MS = 70 * 60_000;
/** A first upload of all documents can take days, and must not hold up the other destinations and doctors. */
const DOCUMENTS_MS = 8 * 60_000;
const runs = new SerialQueue<DoctorCode>();

export async function backUpAllDoctors(kind: RunKind): Promise<void> {
  if (getIsClient()) return;
  for (const doctor of heldDoctors())
    await backUp(doctor, kind).catch((error) => console.error(`${kind} backup of ${doctor} failed:`, error));
}

/** A backup checks the whole database, and what a crash has damaged must not wait for the next hour. */
export async function backUpAfterCrash(): Promise<void> {
  for (const doctor of takeUnchecked())
    await backUp(doctor, 'check').catch((error) =>
      console.error(`the backup of ${doctor} after a crash failed:`, error),
    );
}

export const backUp = (doctor: DoctorCode, kind: RunKind): Promise<void> =>
  runs.run(doctor, async () => {
    await checkDatabaseFiles();
    const db = databaseOf(doctor);
    // The file at its path is another one, and must not push the good backups out.
    if (db.readOnly?.code === 'database_replaced') throw db.readOnly;
    await runBackup({ doctor, db }, kind);
  });

async function runBackup(data: DoctorData, kind: RunKind): Promise<void> {
  const { db, doctor } = data;
  const statuses = readStatuses(doctor);
  const startedAt = new Date().toISOString();
  const fail = (destination: Destination, error: Outcome['error']) => {
    statuses[destination] = { ...statuses[destination], error };
  };

  const targets: (Target & { destination: Destination })[] = [];
  for (const destination of destinations) {
    const { database, documents, retention, secret, roots }: DestinationKind = destinationKinds[destination];
    const isOverdue = !(Date.now() - Date.parse(statuses[destination]?.databaseAt ?? '') < OVERDUE_MS);
    const withDatabase =
      isOn(db, database) && (kind !== 'json' || isOverdue || !!statuses[destination]?.error);
    const withDocuments = isOn(db, documents);
    if (!withDatabase && !withDocuments) continue;
    try {
      const places = await roots(data);
      const keys = await deriveBackupKeys(await secret(data));
      targets.push(
        ...places.map((root) => ({ destination, root, keys, withDatabase, withDocuments, retention })),
      );
    } catch (error) {
      fail(destination, codeOf(error));
    }
  }

  const { outcomes, copyError } = await writeTo(data.doctor, targets, kind === 'check');
  if (copyError === 'database_damaged') db.noticeDamage();
  for (const [index, { destination, withDatabase }] of targets.entries()) {
    // With several drives, a failure on any of them shows.
    const all = outcomes.filter((_, other) => targets[other]!.destination === destination);
    const failed = all.find(({ error }) => error);
    const worst =
      all.find((each) => each.silentDocuments || each.pendingDocuments || each.missingDocuments) ??
      outcomes[index];
    const databaseAt = withDatabase ? startedAt : statuses[destination]?.databaseAt;
    if (failed) fail(destination, failed.error);
    else statuses[destination] = { ...worst, succeededAt: startedAt, databaseAt };
  }
  // The doctor may have been removed meanwhile, and his folder must not come back.
  if (!heldDoctors().includes(doctor)) return;
  writeJson(statusFile(doctor), statuses);
  announce('backups', doctor);
}

/** Each destination has a process of its own, so that one that hangs stops no other. */
async function writeTo(
  doctor: DoctorCode,
  targets: Target[],
  isChecked: boolean,
): Promise<{ outcomes: Outcome[]; copyError: Outcome['error'] }> {
  const databaseFile = join(getDbPath(doctor), 'db.db');
  const workFolder = join(getDbPath(doctor), 'backup.tmp');
  const id = backupIdOf(machineFolder(), new Date());
  const process = backupProcess();
  const copy = (): Promise<{ snapshot?: string; error?: Outcome['error'] }> =>
    process.takeSnapshot(databaseFile, workFolder).then(
      (snapshot) => ({ snapshot }),
      (error) => ({ error: codeOf(error) }),
    );
  const copying = isChecked || targets.some(({ withDatabase }) => withDatabase) ? copy() : undefined;
  async function write(target: Target): Promise<Outcome> {
    const { snapshot = null, error } = (target.withDatabase && (await copying)) || {};
    const order = { ...target, doctor, databaseFile, id, snapshot, documentsMs: DOCUMENTS_MS };
    const outcome = await process.writeBackup(order);
    return error ? { ...outcome, error } : outcome;
  }
  const outcomes = await Promise.all(
    targets.map((target) => write(target).catch((error) => ({ error: codeOf(error) }))),
  );
  const copyError = (await copying)?.error;
  await rm(workFolder, { recursive: true, force: true });
  return { outcomes, copyError };
}

/** This computer's folder at each destination. */
function machineFolder(): string {
  return `${getMachineHash().slice(0, 8)}-${accountName().replace(/[^\w-]/g, '_')}`;
}

/** A system account may have no entry in the list of users. */
function accountName(): string {
  try {
    return userInfo().username;
  } catch {
    return '';
  }
}
