/*
 * Tests with database files on the disk how a practice's own database is told from a copy in its
 * place, by comparing the mark inside it with those in `marks.json`. After `markedPractice`, the
 * tests rearrange the database, its `-wal` log or the marks, and open it again through
 * `databaseOf`, where copies are noticed. The last number of `invoices` shows the outcome: it
 * stays 0 for the practice's own database and rises by 200 when an older copy or a backup is taken
 * over.
 */
import {
  copyFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  renameSync,
  rmdirSync,
  rmSync,
  utimesSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { testPractice } from '../app/testing.ts';
import { takeSnapshot } from '../backup/writer.ts';
import { setDbPath, setDoctorName, setIsMulti, userDataFile } from '../core/data/installation.ts';
import { writeJson } from '../core/files/files.ts';
import { marksFile, marksOfCopy, setMark } from './copies.ts';
import {
  closeAllDatabases,
  databaseOf,
  removeLostLogs,
  renewMarks,
  takeUnchecked,
} from './doctor-databases.ts';
import { lastNumber, nextNumber } from './numbers.ts';
import { readSetting, storeSetting } from './settings.ts';
import { UNKNOWN_SINCE } from './take-over.ts';

function markedPractice() {
  const { doctor, db, folder } = testPractice();
  setDoctorName('Dr Weber', doctor);
  // Puts the same mark into the database and `marks.json`. Without a recorded one, `beginUse` has
  // nothing to compare.
  renewMarks();
  return { doctor, folder, file: db.file };
}

test('an older copy that somebody puts into the database’s place goes on above all lost numbers', async () => {
  const { doctor, folder, file } = markedPractice();
  // Brings the log into the main file, as only that one is copied.
  databaseOf(doctor).script('PRAGMA wal_checkpoint(TRUNCATE)');
  copyFileSync(file, join(folder, 'copy.db'));
  // As the application does when it ends.
  renewMarks();
  closeAllDatabases();
  copyFileSync(join(folder, 'copy.db'), file);
  const copy = databaseOf(doctor);
  expect(lastNumber(copy, 'invoices')).toBe(200);
  // The yearly numbers must jump as well, not only the row ids: 201 follows the 200 that were
  // skipped.
  expect(nextNumber(copy, `invoices of ${new Date().getFullYear()}`)).toBe(201);
  expect(lastNumber(copy, 'patients')).toBeGreaterThan(1_000_000);
  expect(readSetting(copy, UNKNOWN_SINCE)).toMatch(/^\d{4}-/);

  // A backup that was made since the last mark is a copy, too.
  const snapshot = await takeSnapshot(file, join(folder, 'work'));
  closeAllDatabases();
  renameSync(snapshot, file);
  // The second take-over adds its 200 to those of the first.
  expect(lastNumber(databaseOf(doctor), 'invoices')).toBe(400);
});

test('wherever a crash interrupts a new mark, the practice’s own database is no copy', () => {
  const { doctor } = markedPractice();
  // The two moments of a crash in `renewMark`: `marks.json` already names the old and the new mark
  // while the database has the old one, or the database has the new one while the file still names
  // both.
  for (const marksAround of [
    (mark: string) => [mark, 'not written yet'],
    (mark: string) => ['the one before', mark],
  ]) {
    // Read afresh in each round, since every opening gives the database a new mark.
    const mark = databaseOf(doctor).value<string>`SELECT mark FROM exchange_install`!;
    closeAllDatabases();
    writeJson(userDataFile('doctors', doctor, 'marks.json'), { marks: marksAround(mark) });
    expect(lastNumber(databaseOf(doctor), 'invoices')).toBe(0);
  }
});

test('a database that was restored on a drive can be restored on another computer too, and come back', () => {
  const { doctor, file } = markedPractice();
  const drive = mkdtempSync(join(tmpdir(), 'vuzo-drive-'));
  onTestFinished(() => rmSync(drive, { recursive: true }));
  closeAllDatabases();
  copyFileSync(file, join(drive, 'db.db'));
  setIsMulti(false);
  setDbPath(drive);
  // What a restore leaves behind: no valid mark and the path of the replaced database. No mark can
  // fit, so the first opening takes the database over, and the number rises above 0.
  writeJson(marksFile(doctor), marksOfCopy(doctor, join(drive, 'restore.kept', 'db.db')));
  const last = lastNumber(databaseOf(doctor), 'invoices');
  expect(last).toBeGreaterThan(0);
  // Stands for a visit to another computer. `replaced` is gone from `marks.json` since the first
  // opening, and outside the data folder a strange mark alone makes no copy, so the numbers must
  // not jump again.
  setMark(databaseOf(doctor), 'of the other computer');
  closeAllDatabases();
  expect(lastNumber(databaseOf(doctor), 'invoices')).toBe(last);
});

test.each([
  ['with what the log needs elsewhere', 500],
  ['to which the log fits', 0],
])('after a crash, an older copy %s isn’t mixed with the log of the lost database', (_, rows) => {
  const { doctor, folder, file } = markedPractice();
  const db = databaseOf(doctor);
  copyFileSync(file, join(folder, 'yesterday.db'));
  const write = (day: string, many: number) =>
    db.transaction(() => {
      for (let n = 0; n < many; n++) storeSetting(db, `${day} ${n}`, 'x'.repeat(500));
    });
  // With 500 rows, `renewMarks` moves pages into the main file that yesterday's copy lacks, and
  // the later log builds on them. With 0, the log would fit the copy, and the lost changes would
  // slip into it without an error.
  write('this morning', rows);
  // Marks are compared as text that begins with the time. An hour's distance makes the copy's mark
  // older for certain; within one second, the random part would decide.
  vi.useFakeTimers({ now: Date.now() + 3_600_000, toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  renewMarks();
  write('this afternoon', 500);
  // Taken while the database is open, because closing it normally moves the log into the main file
  // and removes it.
  copyFileSync(`${file}-wal`, join(folder, 'log'));
  closeAllDatabases();
  copyFileSync(join(folder, 'yesterday.db'), file);
  copyFileSync(join(folder, 'log'), `${file}-wal`);
  // Copying gave the log the real time, an hour before the latest mark, and it would pass for one
  // that came with the copy. `new Date()` is the faked time here.
  utimesSync(`${file}-wal`, new Date(), new Date());

  const copy = databaseOf(doctor);
  expect(copy.value`PRAGMA integrity_check`).toBe('ok');
  expect(readSetting(copy, 'this afternoon 1')).toBeNull();
  expect(readSetting(copy, UNKNOWN_SINCE)).toMatch(/^\d{4}-/);
  expect(lastNumber(copy, 'invoices')).toBe(200);
  const aside = () => readdirSync(dirname(file)).filter((name) => /^db\.db\..*-wal$/.test(name));
  expect(aside()).toHaveLength(1);
  expect(takeUnchecked()).toEqual([doctor]);
  removeLostLogs();
  expect(aside()).toHaveLength(1);
  // Past the 30 days for which a log is kept; the call just before had to leave it alone.
  vi.setSystemTime(Date.now() + 31 * 86_400_000);
  removeLostLogs();
  expect(aside()).toEqual([]);
  expect(readSetting(copy, UNKNOWN_SINCE)).not.toBeNull();
});

test('after a crash, the practice’s own log stays', () => {
  const { doctor, folder, file } = markedPractice();
  const db = databaseOf(doctor);
  renewMarks();
  storeSetting(db, 'typed last', 'kept');
  // Copying both files while the database is open gives the state after a crash: the setting is in
  // the log alone. The mark in the main file equals `inFile`, so the log must be used and not put
  // aside.
  for (const end of ['', '-wal']) copyFileSync(file + end, join(folder, `crashed${end}`));
  closeAllDatabases();
  for (const end of ['', '-wal']) copyFileSync(join(folder, `crashed${end}`), file + end);
  expect(readSetting(databaseOf(doctor), 'typed last')).toBe('kept');
  expect(lastNumber(databaseOf(doctor), 'invoices')).toBe(0);
});

test('after a crash, a backup from after the last mark isn’t mixed with the lost log either', async () => {
  const { doctor, folder, file } = markedPractice();
  const db = databaseOf(doctor);
  storeSetting(db, 'shown', 'before');
  renewMarks();
  const snapshot = await takeSnapshot(file, join(folder, 'work'));
  storeSetting(db, 'shown', 'since');
  copyFileSync(`${file}-wal`, join(folder, 'log'));
  closeAllDatabases();
  renameSync(snapshot, file);
  copyFileSync(join(folder, 'log'), `${file}-wal`);
  // The first start fails before the log is put aside.
  vi.useFakeTimers({ now: Date.now(), toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  // The name that `keepLogFromCopy` will choose, which can be foretold because the clock stands
  // still.
  const aside = `${file}.${new Date().toISOString().slice(0, 19).replaceAll(':', '-')}-wal`;
  // A folder of that name makes the renaming of the log fail.
  mkdirSync(aside);
  expect(() => databaseOf(doctor)).toThrow('database_not_prepared');
  // By now `marks.json` lists no valid marks, as that is written before the log is moved. So the
  // second start still sees a copy, and puts the log aside before it opens the database.
  rmdirSync(aside);

  const copy = databaseOf(doctor);
  expect(copy.value`PRAGMA integrity_check`).toBe('ok');
  expect(readSetting(copy, 'shown')).toBe('before');
  expect(lastNumber(copy, 'invoices')).toBe(200);
});

test('an older copy keeps the log that was copied with it', () => {
  const { doctor, folder, file } = markedPractice();
  storeSetting(databaseOf(doctor), 'in the log', 'kept');
  const yesterday = new Date(Date.now() - 86_400_000);
  for (const end of ['', '-wal']) {
    copyFileSync(file + end, join(folder, `yesterday${end}`));
    utimesSync(join(folder, `yesterday${end}`), yesterday, yesterday);
  }
  vi.useFakeTimers({ now: Date.now() + 3_600_000, toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  renewMarks();
  closeAllDatabases();
  for (const end of ['', '-wal']) {
    copyFileSync(join(folder, `yesterday${end}`), file + end);
    // Set once more, as copying gives a new date. A log older than the latest mark in the main
    // file counts as the copy's own: its setting is kept, while the numbers still jump by 200.
    utimesSync(file + end, yesterday, yesterday);
  }
  expect(readSetting(databaseOf(doctor), 'in the log')).toBe('kept');
  expect(lastNumber(databaseOf(doctor), 'invoices')).toBe(200);
});
