import { randomUUID } from 'node:crypto';
import { copyFileSync, existsSync, mkdirSync, readdirSync, renameSync, rmdirSync, rmSync } from 'node:fs';
import { copyFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { DoctorCode } from '../../core/data/doctor-code.ts';
import {
  getIsClient,
  getIsMulti,
  getSingleDbPath,
  heldDoctors,
  knownDoctors,
  removalMark,
  returnMark,
  setIsClient,
  setIsMulti,
  userDataFile,
} from '../../core/data/installation.ts';
import { seal } from '../../core/data/sealed.ts';
import { Database } from '../../core/database.ts';
import { flushFolder, foldersIn, readJson, writeJson } from '../../core/files/files.ts';
import { refuse } from '../../core/refusal.ts';
import { isUnopenedCopy, marksFile, marksOfCopy } from '../../db/copies.ts';
import { closeDatabase, keepDatabaseClosed } from '../../db/doctor-databases.ts';
import { LAST_STEP } from '../../db/steps/steps.ts';
import { type BackupKeys, isPhrase } from '../keys.ts';
import { backupProcess } from '../process.ts';
import { refuseKnownError } from '../writer.ts';
import { jobFileOf, newJob, storedFormOf } from './job-file.ts';

/*
 * An open database can't be replaced. So a restore is staged beside it, and the next start applies the stage before
 * any database opens. The marker "ready" says that a stage is whole, "applying" that files may have moved, and "rollback"
 * that somebody has changed his mind.
 */

/** A doctor's database, where it is or will be. */
interface Place {
  doctor: DoctorCode;
  folder: string;
}
const ownPlace = (doctor: DoctorCode): Place => ({
  doctor,
  folder: userDataFile('multi-corvan-tide', doctor),
});
/** An installation for one doctor has its database elsewhere, and stays one. */
const singlePlace = (): Place | undefined =>
  getIsMulti() ? undefined : heldDoctors().map((doctor) => ({ doctor, folder: getSingleDbPath() }))[0];
const placeOf = (doctor: DoctorCode): Place => {
  const single = singlePlace();
  return single?.doctor === doctor ? single : ownPlace(doctor);
};

const stageOf = ({ folder }: Place, ...name: string[]) => join(folder, 'restore.tmp', ...name);
/** The replaced database stays here until the next restore. */
const keptOf = ({ folder }: Place, ...name: string[]) => join(folder, 'restore.kept', ...name);
/** The texts that colleagues have written since, and whom the cards stand for outside. */
type Compared = 'texts' | 'links';
/** Says that the replaced database may know this better. */
const comparisonMark = (place: Place, what: Compared) => keptOf(place, `compare-${what}`);
/** Names the stages that the next start may apply: a backup, or the copies of several doctors. */
const ticketFile = () => userDataFile('restore-ticket.json');

/** The doctors whose last restore did not complete. */
export const failedRestores = new Set<DoctorCode>();
let isBusy = false;
/** The copies that the next start brings back. */
let stagedCopies: Ticket[] = [];

interface Ticket {
  doctor?: string;
  id?: string;
}

export interface RestoreOrder {
  doctor: DoctorCode;
  doctorName: string | null;
  root: string | null;
  id: string;
  keys: BackupKeys;
  /** The phrase or password behind the keys. */
  secret: string;
}

/** Stages a backup, whose documents come back after the restart. */
export async function stageDatabaseRestore({
  doctor,
  doctorName,
  secret,
  ...source
}: RestoreOrder): Promise<void> {
  const place = placeOf(doctor);
  if (stagedCopies.length) refuse('Database restore in progress');
  await stage(place, async (staged) => {
    await backupProcess()
      .fetchDatabase({ ...source, doctor, staged, lastStep: LAST_STEP })
      .catch(refuseKnownError);
    resealSecret(staged, secret);
    const job = newJob(doctor, source.keys, source.root);
    writeJson(stageOf(place, 'job.json'), storedFormOf(job));
    if (doctorName) writeJson(stageOf(place, 'name'), { name: doctorName });
  });
}

/**
 * Stages a copy that this computer has made of the doctor's database. His documents are still here. The copies of several
 * doctors can come back with one start.
 */
export async function stageCopy(doctor: DoctorCode, copy: string): Promise<void> {
  const others = stagedCopies.filter((ticket) => ticket.doctor !== doctor);
  const ticket = await stage(
    placeOf(doctor),
    async (staged) => {
      await copyFile(copy, staged).catch(refuseKnownError);
      await backupProcess().checkCopy(staged).catch(refuseKnownError);
    },
    others,
  );
  stagedCopies = [...others, ticket];
  isBusy = false;
}

async function stage(
  place: Place,
  fill: (staged: string) => Promise<void>,
  others: readonly Ticket[] = [],
): Promise<Ticket> {
  const { doctor, folder } = place;
  if (getIsClient()) refuse('Database restore requires the computer that holds the database');
  if (!getIsMulti() && knownDoctors().length && singlePlace()?.doctor !== doctor)
    refuse('restore_needs_several_doctors');
  // A stage that is still marked holds the only way back to the old database.
  if (isBusy || existsSync(stageOf(place, 'applying'))) refuse('Database restore in progress');
  isBusy = true;
  try {
    rmSync(stageOf(place), { recursive: true, force: true });
    mkdirSync(stageOf(place), { recursive: true });
    await fill(stageOf(place, 'db.db'));
    const id = randomUUID();
    const has = (name: string) => existsSync(stageOf(place, name));
    writeJson(stageOf(place, 'ready'), { id, seed: has('name'), isCopy: !has('job.json') });
    flushFolder(folder);
    const ticket = { doctor, id };
    writeJson(ticketFile(), [...others, ticket]);
    return ticket;
  } catch (error) {
    removeStage(place);
    isBusy = false;
    throw error;
  }
}

/** The secret just typed is sealed for this computer, so that backups go on under it. */
const resealSecret = (file: string, secret: string) =>
  changeDatabase(
    file,
    (db) => db.run`UPDATE settings SET value = ${seal(secret)}
      WHERE key = ${isPhrase(secret) ? 'backupSeed' : 'backupPassword'}`,
  );

function changeDatabase(file: string, change: (db: Database) => void): void {
  const db = new Database(file);
  try {
    change(db);
  } finally {
    db.close();
  }
}

/** Runs at start. A stage is applied only with its ticket, and a ticket is good for one start. */
export function applyStagedRestores(): void {
  isBusy = false;
  stagedCopies = [];
  const tickets = takeTickets();
  const own = foldersIn(userDataFile('multi-corvan-tide')).flatMap((name) => DoctorCode.parse(name) ?? []);
  // Listed first: a restore on a new computer changes what this installation is.
  for (const place of [...own.map(ownPlace), singlePlace() ?? []].flat()) {
    if (!existsSync(stageOf(place))) continue;
    const { doctor } = place;
    closeDatabase(doctor);
    try {
      if (['applying', 'rollback'].some((marker) => existsSync(stageOf(place, marker))))
        throw new Error('Restore already attempted');
      if (existsSync(stageOf(place, 'ready')))
        apply(place, tickets.find((ticket) => ticket.doctor === doctor)?.id);
    } catch (error) {
      console.error('[database-restore]', doctor, error);
      failedRestores.add(doctor);
      if (existsSync(stageOf(place, 'applying')) && !rollBack(place)) continue;
    }
    removeStage(place);
  }
}

function takeTickets(): Ticket[] {
  if (!existsSync(ticketFile())) return [];
  try {
    // An earlier version wrote a single one.
    const tickets = [readJson(ticketFile())].flat().map((ticket): Ticket => Object(ticket));
    rmSync(ticketFile());
    flushFolder(userDataFile());
    return tickets;
  } catch (error) {
    console.error('[database-restore]', error);
    return [];
  }
}

interface Marker {
  id?: string;
  seed?: boolean;
  isCopy?: boolean;
  /** The replaced database is itself a copy that was never opened. What it had replaced stays in its place. */
  isSecond?: boolean;
}

/** The files that a restore swaps, as its marker says. One without `staged` is only moved aside. */
function swapsOf(
  place: Place,
  { seed: withName, isCopy, isSecond }: Marker,
): { live: string; staged?: string; previous: string }[] {
  const { doctor, folder } = place;
  const database = (name: string) => ({
    live: join(folder, name),
    previous: isSecond ? stageOf(place, `old-${name}`) : keptOf(place, name),
  });
  const marks = {
    live: marksFile(doctor),
    staged: stageOf(place, 'marks.json'),
    previous: stageOf(place, 'old-marks.json'),
  };
  const name = {
    live: userDataFile('doctors', doctor, 'name'),
    staged: stageOf(place, 'name'),
    previous: stageOf(place, 'old-name'),
  };
  const job = [
    { live: `${jobFileOf(doctor)}.bak`, previous: stageOf(place, 'old-job.bak') },
    { live: jobFileOf(doctor), staged: stageOf(place, 'job.json'), previous: stageOf(place, 'old-job.json') },
  ];
  return [
    ...(isCopy ? [] : job),
    ...(withName ? [name] : []),
    marks,
    database('db.db-wal'),
    database('db.db-shm'),
    { ...database('db.db'), staged: stageOf(place, 'db.db') },
    { live: removalMark(doctor), previous: returnMark(doctor) },
  ];
}

function move(from: string, to: string): void {
  mkdirSync(dirname(to), { recursive: true });
  try {
    renameSync(from, to);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
    // The database of a single doctor may be on a removable drive.
    copyFileSync(from, `${to}.tmp`);
    renameSync(`${to}.tmp`, to);
    rmSync(from);
  }
  for (const path of [to, from]) flushFolder(dirname(path));
}

function apply(place: Place, ticketId: string | undefined): void {
  const found: Marker = Object(readJson(stageOf(place, 'ready')));
  if (!ticketId || found.id !== ticketId) throw new Error('Restore already attempted');
  const marker: Marker = { ...found, isSecond: isUnopenedCopy(place.doctor) };
  writeJson(stageOf(place, 'ready'), marker);
  writeJson(stageOf(place, 'marks.json'), marksOfCopy(place.doctor, keptOf(place, 'db.db')));
  const swaps = swapsOf(place, marker);
  for (const { staged } of swaps)
    if (staged && !existsSync(staged)) throw new Error(`Missing restore file: ${staged}`);
  const staysSingle = place.folder === singlePlace()?.folder;
  if (!marker.isSecond) rmSync(keptOf(place), { recursive: true, force: true });
  move(stageOf(place, 'ready'), stageOf(place, 'applying'));
  for (const { live, staged, previous } of swaps) {
    if (existsSync(live)) move(live, previous);
    if (staged) move(staged, live);
  }
  if (existsSync(keptOf(place, 'db.db'))) {
    writeJson(comparisonMark(place, 'links'), {});
    // Whoever undoes an import wants its texts gone.
    if (marker.isCopy) rmSync(comparisonMark(place, 'texts'), { force: true });
    else writeJson(comparisonMark(place, 'texts'), {});
  }
  if (!staysSingle) setIsMulti(true);
  setIsClient(false);
  rmSync(stageOf(place, 'applying'));
  flushFolder(stageOf(place));
}

/** The database that was replaced, if nobody has compared the two yet. */
export function databaseToCompare(doctor: DoctorCode, what: Compared): string | null {
  const place = placeOf(doctor);
  return existsSync(comparisonMark(place, what)) ? keptOf(place, 'db.db') : null;
}

/** A colleague's database was away: the next start compares again. */
export const compareAgain = (doctor: DoctorCode): void =>
  writeJson(comparisonMark(placeOf(doctor), 'texts'), { isAgain: true });

export const isComparedAgain = (doctor: DoctorCode): boolean =>
  Object(readJson(comparisonMark(placeOf(doctor), 'texts'))).isAgain === true;

export const markAsCompared = (doctor: DoctorCode, what: Compared): void =>
  rmSync(comparisonMark(placeOf(doctor), what), { force: true });

/** Undoes `apply` from any point, and can itself be repeated. If it fails, the doctor stays closed until it works. */
function rollBack(place: Place): boolean {
  const { doctor } = place;
  try {
    const marker = Object(readJson(stageOf(place, 'applying')));
    for (const { live, staged, previous } of swapsOf(place, marker).toReversed()) {
      if (staged && !existsSync(staged) && existsSync(live)) move(live, staged);
      if (existsSync(previous)) move(previous, live);
    }
    rmSync(stageOf(place, 'applying'));
    flushFolder(stageOf(place));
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
function removeStage(place: Place): void {
  rmSync(stageOf(place), { recursive: true, force: true });
  for (const folder of [keptOf(place), place.folder]) removeIfEmpty(folder);
}

function removeIfEmpty(folder: string): void {
  if (existsSync(folder) && readdirSync(folder).length === 0) rmdirSync(folder);
}
