import { randomBytes } from 'node:crypto';
import { existsSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { z } from 'zod';
import { utcMoment } from '#shared/dates.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { userDataFile } from '../core/data/installation.ts';
import { Database } from '../core/database.ts';
import { readJsonIfWhole, writeJson } from '../core/files/files.ts';
import { isSound } from './database-file.ts';
import { isInDataFolder, markAsCopy, renewInstallId } from './install-id.ts';
import { readSequences, takeOver } from './take-over.ts';

/*
 * An older copy that somebody puts into the place of a database looks like the original. So the database and a file of the
 * installation hold the same mark, which often changes: a copy lacks the latest one.
 */

const marksSchema = z.object({
  /** Those that the database may have. */
  marks: z.array(z.string().nullable()),
  /** The database that a copy has replaced, or null if it is gone. */
  replaced: z.string().nullish(),
  /** The last numbers that were given by then: the same copy may come back a second time. */
  lastKnown: z.array(z.object({ name: z.string(), seq: z.number() })).optional(),
  /** The database's file has this mark or a later one, also without its log. */
  inFile: z.string().optional(),
});
type Marks = z.infer<typeof marksSchema>;

export const marksFile = (doctor: DoctorCode): string => userDataFile('doctors', doctor, 'marks.json');
/** The content of that file for a copy that replaces this database. */
export const marksOfCopy = (doctor: DoctorCode, replaced: string | null): Marks => ({
  marks: [],
  replaced,
  lastKnown: readMarks(doctor)?.lastKnown,
});

/** Whether the doctor's database is a restored copy that could not be opened yet. */
export function isUnopenedCopy(doctor: DoctorCode): boolean {
  const known = readMarks(doctor);
  return !!known?.replaced && known.marks.length === 0;
}

const readMarks = (doctor: DoctorCode): Marks | undefined =>
  marksSchema.safeParse(readJsonIfWhole(marksFile(doctor))).data;

const newMark = () => `${utcMoment()} ${randomBytes(8).toString('hex')}`;
const markOf = (db: Database) => db.value<string | null>`SELECT mark FROM exchange_install` ?? null;

/** Ends the marks of our own copies, which may be newer than that of the database. */
const COPY = ' copy';

/** Gives the database this mark, or a copy one of its own. */
export function setMark(db: Database, mark = newMark() + COPY): void {
  db.run`UPDATE exchange_install SET mark = ${mark}`;
}

/**
 * Run before a database with a log is opened. After a crash, a copy would be mixed with the log of the database that it
 * replaces, so that log is put aside.
 */
export function keepLogFromCopy(doctor: DoctorCode, file: string): void {
  const isForeign = isCopyBesideLog(doctor, file) || isSound(file, { readonly: true }) === false;
  // A file that is damaged by itself may need its log.
  if (!isForeign || !isSound(file, { immutable: true })) return;
  // First, so that it counts as a copy even if the computer fails in between. The next start then looks at the log again.
  writeJson(marksFile(doctor), { ...marksOfCopy(doctor, null), inFile: readMarks(doctor)?.inFile });
  const aside = `${file}.${new Date().toISOString().slice(0, 19).replaceAll(':', '-')}`;
  for (const end of ['-wal', '-shm']) if (existsSync(file + end)) renameSync(file + end, aside + end);
  console.warn(`[db] a copy has replaced the database of doctor ${doctor}, whose log is now ${aside}-wal`);
}

/** Whoever has kept the lost database can join it with its log until then. Both hold patients' data. */
const LOG_KEPT_MS = 30 * 24 * 3_600_000;

/** Removes the logs that were put aside a month ago. */
export function removeOldLogs(file: string): void {
  const folder = dirname(file);
  for (const name of readdirSync(folder)) {
    const [, day, time] = /^db\.db\.(\d{4}-\d\d-\d\d)T([\d-]{8})-(wal|shm)$/.exec(name) ?? [];
    if (time && Date.now() - Date.parse(`${day}T${time.replaceAll('-', ':')}Z`) > LOG_KEPT_MS)
      rmSync(join(folder, name));
  }
}

/** Marks begin with their moment. A log that is older than the latest one was copied together with the file. */
function isCopyBesideLog(doctor: DoctorCode, file: string): boolean {
  const { inFile } = readMarks(doctor) ?? {};
  if (!inFile || utcMoment(statSync(`${file}-wal`).mtime) < inFile.slice(0, 19)) return false;
  let alone: Database | undefined;
  try {
    alone = new Database(file, { immutable: true });
    const mark = markOf(alone);
    return mark !== null && (mark < inFile || mark.endsWith(COPY));
  } catch {
    return false;
  } finally {
    alone?.close();
  }
}

/** Finds out whether a database that was just opened is a copy, and lets it go on with numbers that nobody has. */
export function beginUse(doctor: DoctorCode, db: Database): void {
  if (db.readOnly) return;
  const known = readMarks(doctor);
  const isChecked = known?.replaced !== undefined || isInDataFolder(db);
  if (known && isChecked && !known.marks.includes(markOf(db))) {
    const mark = newMark();
    writeJson(marksFile(doctor), { ...known, marks: [mark] });
    db.transaction(() => {
      takeOver(db, known.replaced ?? null, known.lastKnown);
      markAsCopy(db);
      setMark(db, mark);
    });
    // A drive that people carry may come back with the mark of a restore on another computer.
    writeJson(marksFile(doctor), { marks: [mark], lastKnown: readSequences(db) });
  }
  renewInstallId(db);
  renewMark(doctor, db);
}

/** Run at each opening, by the clock, and at the end. What can't be written waits for the next time. */
export function renewMark(doctor: DoctorCode, db: Database): void {
  // The folder of a doctor who was removed must not come back.
  if (db.readOnly || !isInDataFolder(db) || !existsSync(userDataFile('doctors', doctor))) return;
  const mark = newMark();
  try {
    // Both until the database has the new one: a crash in between must not make it a copy.
    const lastKnown = readSequences(db);
    const before = readMarks(doctor)?.inFile;
    // The clock may have been set back.
    const inFile = before && [before, mark].sort()[0];
    writeJson(marksFile(doctor), { marks: [markOf(db), mark], lastKnown, inFile });
    setMark(db, mark);
    writeJson(marksFile(doctor), { marks: [mark], lastKnown, inFile: emptyLog(db) ? mark : inFile });
  } catch (error) {
    console.warn(`[db] the mark of doctor ${doctor} stays for now: ${(error as Error).message}`);
  }
}

/** Returns false if somebody still reads from it. */
function emptyLog(db: Database): boolean {
  const result = db.get<{ busy: number; log: number; checkpointed: number }>`PRAGMA wal_checkpoint(PASSIVE)`;
  return !!result && !result.busy && result.log === result.checkpointed;
}
