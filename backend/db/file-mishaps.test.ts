import { spawnSync } from 'node:child_process';
import {
  copyFileSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statfsSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { testPractice } from '../app/testing.ts';
import { Database } from '../core/database.ts';
import { checkDatabaseFiles, closeAllDatabases, databaseOf } from './doctor-databases.ts';
import { readingConnection } from './reading.ts';

const write = 'set-backup-switch';
const change = { name: 'isLocalBackupsEnabled', value: true } as const;

test.each([
  ['deleted', (file: string) => rmSync(file)],
  [
    'replaced',
    (file: string) => {
      renameSync(file, `${file}.old`);
      writeFileSync(file, 'another database');
    },
  ],
  ['gone with its folder', (file: string) => rmSync(dirname(file), { recursive: true })],
])(
  'a database that is %s while it is open takes no more writes, and what it held is saved',
  async (_, lose) => {
    const { ask, db } = testPractice();
    await checkDatabaseFiles();
    lose(db.file);
    // Acknowledged before anybody could notice.
    db.run`UPDATE doctors SET name = 'Typed after the loss'`;
    await expect(ask('back-up-now')).rejects.toThrow('database_replaced');
    await expect(ask(write, change)).rejects.toThrow('database_replaced');

    expect(await ask('get-doctor')).toMatchObject({ name: 'Typed after the loss' });
    expect(statSync(`${db.file}-wal`, { throwIfNoEntry: false })?.size ?? 0).toBe(0);
    const state = await ask('get-database-problem');
    const saved = new Database(state!.savedAs!, { readonly: true });
    expect(saved.value`SELECT name FROM doctors`).toBe('Typed after the loss');
    saved.close();
  },
);

test('writes go on once the file is back', async () => {
  const { ask, db } = testPractice();
  const folder = dirname(db.file);
  renameSync(folder, `${folder}0`);
  await checkDatabaseFiles();
  await expect(ask(write, change)).rejects.toThrow('database_replaced');
  // As if it had been on a drive that was pulled.
  db.connection.close();
  renameSync(`${folder}0`, folder);
  await checkDatabaseFiles();
  await ask(write, change);
  expect(await ask('get-database-problem')).toBeNull();
});

test.each(['patients', 'users'])('damage to the table "%s" is called by its name', async (table) => {
  const { ask, db } = testPractice();
  const { file } = db;
  const pages = db.all<{ at: number }>`
    SELECT rootpage - 1 AS at FROM sqlite_schema WHERE tbl_name = ${table} AND rootpage`;
  const size = db.value<number>`PRAGMA page_size`!;
  closeAllDatabases();
  const bytes = readFileSync(file);
  for (const { at } of pages) bytes.fill(7, at * size, (at + 1) * size);
  writeFileSync(file, bytes);
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await expect(ask('search-patients', { q: 'Weber' })).rejects.toThrow('database_damaged');
  if (table === 'patients')
    expect(await ask('get-database-problem')).toMatchObject({ code: 'database_damaged' });
});

/** Only root may mount a small disk. */
const disk = join(tmpdir(), `vuzo-disk-${process.pid}`);
const hasDisk = () => {
  mkdirSync(disk, { recursive: true });
  return spawnSync('mount', ['-t', 'tmpfs', '-o', 'size=8m', 'none', disk]).status === 0;
};

test.runIf(process.platform === 'linux' && process.getuid?.() === 0)(
  'a database on a full disk can be read, and takes writes again once there is room',
  async ({ skip }) => {
    if (!hasDisk()) return skip();
    onTestFinished(() => {
      closeAllDatabases();
      // The reader may still rest there.
      spawnSync('umount', ['--lazy', disk]);
      rmSync(disk, { recursive: true });
    });
    const { ask, db, doctor } = testPractice();
    closeAllDatabases();
    const folder = dirname(db.file);
    copyFileSync(db.file, join(disk, 'db.db'));
    rmSync(folder, { recursive: true });
    symlinkSync(disk, folder);
    const { bavail, bsize } = statfsSync(disk);
    writeFileSync(join(disk, 'filler'), Buffer.alloc(bavail * bsize));

    expect(await ask('get-doctor')).toMatchObject({ name: 'Médecin' });
    const reader = readingConnection(databaseOf(doctor).file);
    expect(reader.value`SELECT name FROM doctors`).toBe('Médecin');
    await expect(ask(write, change)).rejects.toThrow('disk_full');
    expect(await ask('get-database-problem')).toMatchObject({ code: 'disk_full' });

    rmSync(join(disk, 'filler'));
    spawnSync('mount', ['-o', 'remount,size=50m', disk]);
    await checkDatabaseFiles();
    await ask(write, change);
  },
);
