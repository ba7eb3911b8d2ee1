/*
 * Checks opening, creating and migrating doctors' databases on real files, also when that fails or
 * is killed halfway. Each test has its own folder below .data, and the connections kept by doctor
 * code are closed after it, so that the next test opens its own file. Failures are judged by what
 * they leave behind as well as by the refusal. What needs another account or a sudden end runs in
 * a separate process, built into the test's folder.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { build } from 'vite';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import * as resources from '#backend/core/files/resources.ts';
import {
  closeAllDatabases,
  ensureDoctorDatabase,
  getDatabase,
  openDoctorDatabase,
} from './doctor-databases.ts';
import { recordedStep } from './migrations.ts';
import { LAST_STEP } from './steps/steps.ts';
import { databaseAt, testMigrationContext } from './testing.ts';

const top = join(import.meta.dirname, '../..');
let folder: string;
const file = () => join(folder, 'db.db');
/**
 * Latin-1 gives one character per byte, so binary files compare exactly. Null means no file, which
 * shows whether a refused opening created one.
 */
const content = () => (existsSync(file()) ? readFileSync(file(), 'latin1') : null);

beforeEach(() => {
  mkdirSync(join(top, '.data'), { recursive: true });
  folder = mkdtempSync(join(top, '.data', 'databases-'));
});
afterEach(() => {
  vi.restoreAllMocks();
  closeAllDatabases();
  rmSync(folder, { recursive: true });
});

test('makes a database where there is none, and finds it again', () => {
  const db = ensureDoctorDatabase('1', folder, testMigrationContext);
  expect(recordedStep(db)).toBe(LAST_STEP);
  expect(getDatabase('1')).toBe(db);
  db.run`INSERT INTO settings VALUES ('key', 'kept')`;
  // Without closing, the next call would return the connection in memory and prove nothing about
  // the file.
  expect(closeAllDatabases()).toEqual(['1']);

  expect(
    ensureDoctorDatabase('1', folder, testMigrationContext)
      .value`SELECT value FROM settings WHERE key = 'key'`,
  ).toBe('kept');
});

test('finds names and numbers however they were typed', () => {
  const db = ensureDoctorDatabase('1', folder, testMigrationContext);
  expect(db.get`
    SELECT remove_diacritics('Käthe Élise') AS name, remove_diacritics(NULL) AS none,
      extract_digits('+352 621-12') AS digits, extract_digits('aucun') AS no_digits, length(make_uuid()) AS bytes`).toEqual(
    {
      name: 'Kathe Elise',
      none: null,
      digits: '35262112',
      no_digits: null,
      bytes: 16,
    },
  );
});

const notPrepared = (reason: RegExp) =>
  expect.objectContaining({
    code: 'database_not_prepared',
    detail: { reason: expect.stringMatching(reason) },
  });

test('no database is made without a template that an old one would go on without', () => {
  // Taken before the spy is in place, so that the replacement calls the real function and not
  // itself.
  const { readResource } = { ...resources };
  vi.spyOn(resources, 'readResource').mockImplementation((name) =>
    readResource(name.replace('lettre', 'gone')),
  );
  // The missing template is only reported during the migrations; newDatabase collects such reports
  // and throws the first before anything is written.
  expect(() => ensureDoctorDatabase('1', folder, testMigrationContext)).toThrow(notPrepared(/gone\.html/));
  expect(readdirSync(folder)).toEqual([]);
});

test('a creation that fails says why and leaves nothing behind', () => {
  const reports: Error[] = [];
  const failing = {
    ...testMigrationContext,
    report: (error: unknown) => reports.push(error as Error),
    completeClientSettings: () => {
      throw new Error('no such folder');
    },
  };
  expect(() => ensureDoctorDatabase('1', folder, failing)).toThrow(
    notPrepared(/^migration 39 on .*: no such folder$/),
  );
  // The refusal keeps only the message. The stack, which tells where it failed, goes to the
  // report, and just once.
  expect(reports.map(({ stack }) => stack)).toEqual([
    expect.stringMatching(/no such folder\n +at .*completeClientSettings/),
  ]);
  expect(readdirSync(folder)).toEqual([]);
  expect(getDatabase('1')).toBeUndefined();
});

// SQLite takes an empty file for a valid empty database, so that one is refused for lacking a
// migrations table. The repeated text is no database at all. Both count as damaged.
test.each<[string, () => void]>([
  ['database_missing', () => {}],
  ['database_damaged', () => writeFileSync(file(), 'Cher patient, '.repeat(1000))],
  ['database_damaged', () => writeFileSync(file(), '')],
  ['database_newer', () => writeFileSync(file(), databaseAt(LAST_STEP + 1).connection.serialize())],
])('%s: the file is refused and stays as it is', (code, prepare) => {
  prepare();
  const before = content();
  expect(() => openDoctorDatabase('1', folder)).toThrow(code);
  expect(content()).toBe(before);
});

test('a full disk is told, and the old database stays', () => {
  writeFileSync(file(), databaseAt(45).connection.serialize());
  const db = openDoctorDatabase('1', folder);
  // The file can't grow by a single page, which SQLite reports as full. The limit belongs to this
  // connection, which ensureDoctorDatabase reuses and closes on failure, so the last line opens
  // the file without it.
  db.script(`PRAGMA max_page_count = ${db.value`PRAGMA page_count`}`);

  expect(() => ensureDoctorDatabase('1', folder, testMigrationContext)).toThrow('disk_full');
  expect(recordedStep(openDoctorDatabase('1', folder))).toBe(45);
});

test('a database that this account may not write is refused', async () => {
  writeFileSync(file(), databaseAt(45).connection.serialize(), { mode: 0o444 });
  const before = content();
  // The folder from mkdtemp admits only its owner, so another account would fail there and not at
  // the file.
  chmodSync(folder, 0o755);
  // Root may write whatever the file's mode, so under root the process gets another account's
  // number.
  const nobody = process.getuid?.() === 0 ? ['65534'] : [];
  const output = await runProcess(await buildProcess(), [folder, ...nobody]);

  expect(output).toContain('database_read_only');
  expect(content()).toBe(before);
  expect(readdirSync(folder)).toEqual(['db.db', 'program']);
});

test('a process killed at any moment leaves a database that opens and is brought up to date', async () => {
  const old = databaseAt(45);
  old.run`INSERT INTO settings VALUES ('key', 'kept')`;
  const bytes = old.connection.serialize();
  const program = await buildProcess();
  const attempts = Array.from({ length: 16 }, (_, attempt) => String(attempt));
  const outputs = await Promise.all(
    attempts.map((attempt) => {
      const own = join(folder, attempt);
      mkdirSync(own);
      if (isUpgrade(attempt)) writeFileSync(join(own, 'db.db'), bytes);
      // Attempt 0 is killed within 6 ms of its first output, attempt 15 after 90 to 96, so the
      // kills hit different stages.
      return runProcess(program, [own], (Number(attempt) + Math.random()) * 6);
    }),
  );
  // At least four processes must have ended without reporting an open database, or the kills came
  // too late to test anything.
  expect(outputs.filter((output) => !output.includes('open\n')).length).toBeGreaterThan(3);

  for (const attempt of attempts) {
    const db = ensureDoctorDatabase(attempt, join(folder, attempt), testMigrationContext);
    expect(recordedStep(db)).toBe(LAST_STEP);
    // Unlike quick_check, this also compares the indexes with their tables.
    expect(db.value`PRAGMA integrity_check`).toBe('ok');
    if (isUpgrade(attempt)) expect(db.value`SELECT value FROM settings WHERE key = 'key'`).toBe('kept');
  }
});

/** The others are new databases. */
const isUpgrade = (attempt: string) => Number(attempt) % 2 === 0;

async function buildProcess(): Promise<string> {
  const outDir = join(folder, 'program');
  const entry = join(import.meta.dirname, 'testing-process.ts');
  await build({ configFile: false, root: top, logLevel: 'error', build: { ssr: entry, outDir } });
  return join(outDir, 'testing-process.js');
}

/** Runs a process to its end, or kills it this many milliseconds after it began its work. */
async function runProcess(program: string, args: string[], killAfter?: number): Promise<string> {
  const child = spawn(process.execPath, [program, ...args], { stdio: ['ignore', 'pipe', 'inherit'] });
  let output = '';
  child.stdout.on('data', (text) => {
    output += text;
  });
  // Listened for before the kill, so the event can't be missed. Unlike exit, close comes once the
  // output has ended too.
  const ended = once(child, 'close');
  if (killAfter !== undefined) {
    await once(child.stdout, 'data');
    await wait(killAfter);
    // SIGKILL can't be caught, so the process has no chance to roll back or tidy up.
    child.kill('SIGKILL');
  }
  await ended;
  return output;
}
