import { existsSync, mkdirSync, readdirSync, renameSync, rmdirSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { Database } from '../../core/database.ts';
import { DoctorCode } from '../../core/doctor-code.ts';
import { flushFolder, foldersIn, readJson, writeJson } from '../../core/files.ts';
import {
  getIsClient,
  getIsMulti,
  knownDoctors,
  markDoctorRemoved,
  setIsClient,
  setIsMulti,
  userDataFile,
} from '../../core/installation.ts';
import { refuse } from '../../core/refusal.ts';
import { seal } from '../../core/sealed.ts';
import { closeDatabase, keepDatabaseClosed } from '../../db/doctor-databases.ts';
import { LAST_STEP } from '../../db/steps/steps.ts';
import { type BackupKeys, isPhrase } from '../keys.ts';
import { backupProcess } from '../process.ts';
import { refuseKnownError } from '../writer.ts';
import { jobFileOf, newJob, storedFormOf } from './job-file.ts';

/*
 * An open database can't be replaced. So a restore is staged beside it, and the next start applies the stage before
 * any database opens. The marker "ready" says that a stage is whole, and "applying" that files may have moved.
 */

const doctorFolder = (doctor: DoctorCode) => userDataFile('multi-corvan-tide', doctor);
const stageOf = (doctor: DoctorCode, ...name: string[]) => join(doctorFolder(doctor), 'restore.tmp', ...name);
/** The replaced database stays here until the next restore. */
const keptOf = (doctor: DoctorCode, ...name: string[]) => join(doctorFolder(doctor), 'restore.kept', ...name);
/** Names the one stage that the next start may apply. */
const ticketFile = () => userDataFile('restore-ticket.json');

/** The doctors whose last restore did not complete. */
export const failedRestores = new Set<DoctorCode>();
let isBusy = false;

export interface RestoreOrder {
  doctor: DoctorCode;
  doctorName: string | null;
  root: string | null;
  id: string;
  keys: BackupKeys;
  /** The phrase or password behind the keys. */
  secret: string;
}

export async function stageDatabaseRestore({
  doctor,
  doctorName,
  secret,
  ...source
}: RestoreOrder): Promise<void> {
  if (getIsClient()) refuse('Database restore requires the computer that holds the database');
  if (!getIsMulti() && knownDoctors().length) refuse('restore_needs_several_doctors');
  // A stage that is still marked holds the only way back to the old database.
  if (isBusy || existsSync(stageOf(doctor, 'applying'))) refuse('Database restore in progress');
  isBusy = true;
  try {
    rmSync(stageOf(doctor), { recursive: true, force: true });
    mkdirSync(stageOf(doctor), { recursive: true });
    const staged = stageOf(doctor, 'db.db');
    await backupProcess()
      .fetchDatabase({ ...source, doctor, staged, lastStep: LAST_STEP })
      .catch(refuseKnownError);
    resealSecret(staged, secret);
    const job = newJob(doctor, source.keys, source.root);
    writeJson(stageOf(doctor, 'job.json'), storedFormOf(job));
    if (doctorName) writeJson(stageOf(doctor, 'name'), { name: doctorName });
    writeJson(stageOf(doctor, 'ready'), { id: job.jobId, seed: Boolean(doctorName), nextStartOnly: true });
    flushFolder(doctorFolder(doctor));
    writeJson(ticketFile(), { doctor, id: job.jobId });
  } catch (error) {
    removeStage(doctor);
    isBusy = false;
    throw error;
  }
}

/** The secret just typed is sealed for this computer, so that backups go on under it. */
function resealSecret(file: string, secret: string): void {
  const db = new Database(file);
  try {
    db.run`UPDATE settings SET value = ${seal(secret)}
      WHERE key = ${isPhrase(secret) ? 'backupSeed' : 'backupPassword'}`;
  } finally {
    db.close();
  }
}

/** Runs at start. A stage is applied only with its ticket, and a ticket is good for one start. */
export function applyStagedRestores(): void {
  isBusy = false;
  const ticket = takeTicket();
  for (const doctor of foldersIn(userDataFile('multi-corvan-tide')).flatMap(
    (name) => DoctorCode.parse(name) ?? [],
  )) {
    if (!existsSync(stageOf(doctor))) continue;
    closeDatabase(doctor);
    try {
      if (existsSync(stageOf(doctor, 'applying'))) throw new Error('Restore already attempted');
      if (existsSync(stageOf(doctor, 'ready')))
        apply(doctor, ticket?.doctor === doctor ? ticket.id : undefined);
    } catch (error) {
      console.error('[database-restore]', doctor, error);
      failedRestores.add(doctor);
      if (existsSync(stageOf(doctor, 'applying')) && !rollBack(doctor)) continue;
    }
    removeStage(doctor);
  }
}

function takeTicket(): { doctor?: string; id?: string } | undefined {
  if (!existsSync(ticketFile())) return undefined;
  try {
    const ticket = Object(readJson(ticketFile()));
    rmSync(ticketFile());
    flushFolder(userDataFile());
    return ticket;
  } catch (error) {
    console.error('[database-restore]', error);
    return undefined;
  }
}

/** The files that a restore swaps. One without `staged` is only moved aside. */
function swapsOf(
  doctor: DoctorCode,
  withName: boolean,
): { live: string; staged?: string; previous: string }[] {
  const database = (name: string) => ({
    live: join(doctorFolder(doctor), name),
    previous: keptOf(doctor, name),
  });
  const name = {
    live: userDataFile('doctors', doctor, 'name'),
    staged: stageOf(doctor, 'name'),
    previous: stageOf(doctor, 'old-name'),
  };
  return [
    { live: `${jobFileOf(doctor)}.bak`, previous: stageOf(doctor, 'old-job.bak') },
    {
      live: jobFileOf(doctor),
      staged: stageOf(doctor, 'job.json'),
      previous: stageOf(doctor, 'old-job.json'),
    },
    ...(withName ? [name] : []),
    database('db.db-wal'),
    database('db.db-shm'),
    { ...database('db.db'), staged: stageOf(doctor, 'db.db') },
  ];
}

function move(from: string, to: string): void {
  mkdirSync(dirname(to), { recursive: true });
  renameSync(from, to);
  for (const path of [to, from]) flushFolder(dirname(path));
}

function apply(doctor: DoctorCode, ticketId: string | undefined): void {
  const { id, seed } = Object(readJson(stageOf(doctor, 'ready')));
  if (!ticketId || id !== ticketId) throw new Error('Restore already attempted');
  const swaps = swapsOf(doctor, seed);
  for (const { staged } of swaps)
    if (staged && !existsSync(staged)) throw new Error(`Missing restore file: ${staged}`);
  rmSync(keptOf(doctor), { recursive: true, force: true });
  move(stageOf(doctor, 'ready'), stageOf(doctor, 'applying'));
  for (const { live, staged, previous } of swaps) {
    if (existsSync(live)) move(live, previous);
    if (staged) move(staged, live);
  }
  setIsMulti(true);
  setIsClient(false);
  markDoctorRemoved(doctor, false);
  rmSync(stageOf(doctor, 'applying'));
  flushFolder(stageOf(doctor));
}

/** Undoes `apply` from any point, and can itself be repeated. If it fails, the doctor stays closed until it works. */
function rollBack(doctor: DoctorCode): boolean {
  try {
    const { seed } = Object(readJson(stageOf(doctor, 'applying')));
    for (const { live, staged, previous } of swapsOf(doctor, seed).toReversed()) {
      if (staged && !existsSync(staged) && existsSync(live)) move(live, staged);
      if (existsSync(previous)) move(previous, live);
    }
    rmSync(stageOf(doctor, 'applying'));
    flushFolder(stageOf(doctor));
    removeIfEmpty(userDataFile('doctors', doctor));
    keepDatabaseClosed(doctor, false);
    return true;
  } catch (error) {
    console.error('[database-restore] not rolled back:', doctor, error);
    keepDatabaseClosed(doctor, true);
    return false;
  }
}

/** An empty folder would count as a doctor. */
function removeStage(doctor: DoctorCode): void {
  rmSync(stageOf(doctor), { recursive: true, force: true });
  for (const folder of [keptOf(doctor), doctorFolder(doctor)]) removeIfEmpty(folder);
}

function removeIfEmpty(folder: string): void {
  if (existsSync(folder) && readdirSync(folder).length === 0) rmdirSync(folder);
}
