import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import fs, { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { basename, join } from 'node:path';
import { Readable } from 'node:stream';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import { openSecureStorage } from '#desktop/native/secure.ts';
import { remoteBackup, type StoredPayloads } from '#stand-ins/remote-backup.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import { addDoctor, askAs, testPractice } from '../app/testing.ts';
import { getDbPath, setDoctorName, setIsClient } from '../core/data/installation.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { programFile } from '../core/processes/worker.ts';
import { closeAllDatabases, databaseOf } from '../db/doctor-databases.ts';
import { writeSetting } from '../db/settings.ts';
import { UNKNOWN_SINCE } from '../db/take-over.ts';
import { readDocument, storeDocument } from '../files/files.ts';
import { folderSpace } from './destinations/folder.ts';
import { deriveBackupKeys } from './keys.ts';
import { filesRestores, resumeFilesRestores, stopFilesRestores } from './restore/files-restores.ts';
import { applyStagedRestores, failedRestores } from './restore/stage.ts';
import { backUpAfterCrash } from './runs.ts';
import { writeBackup } from './writer.ts';

/** Each key file stands for a computer of its own. */
async function useKeyFile(keyFile: string) {
  const keyring = () => Promise.reject(new Error('none'));
  setDesktop({ secure: await openSecureStorage({ keyFile, keyring }) } as Desktop);
}

/** A doctor with three documents, backed up once to the folder, a drive and the remote service. */
async function backedUpPractice() {
  const practice = testPractice();
  const { ask, db, doctor, folder } = practice;
  await useKeyFile(join(folder, 'key'));
  const drive = join(folder, 'drive');
  mkdirSync(drive);
  vi.stubEnv('IS_TEST', '1').stubEnv('E2E_REMOVABLE_DRIVES', JSON.stringify([drive]));
  onTestFinished(async () => {
    await stopFilesRestores();
    applyStagedRestores();
    failedRestores.clear();
  });
  const stored: StoredPayloads = new Map();
  const service = await testStandIn('VUZO_BACKUP_SERVICE', remoteBackup(stored));
  setIsClient(false);
  setDoctorName('Dr Weber', doctor);
  db.run`UPDATE dpa SET accepted_at = '2026-01-01'`;
  for (const name of ['isLocalBackupsEnabled', 'isSendBackupsV2', 'isSendFilesBackupsV2'] as const)
    await ask('set-backup-switch', { name, value: true });
  const paths = [];
  for (const text of ['un', 'deux', 'trois']) {
    const id = await storeDocument(practice, {
      source: 'upload',
      parts: [{ name: 'a.pdf', bytes: Buffer.from(`%PDF-1.4 ${text}`) }],
    });
    paths.push((await readDocument(practice, id)).path);
  }
  const errors = async () => (await ask('back-up-now')).slice(0, 3).map(({ error }) => error ?? 'ok');
  expect(await errors()).toEqual(['ok', 'ok', 'ok']);
  const seed = await ask('show-recovery-phrase');
  const { items } = await ask('list-backups-by-seed', { seed: ` ${seed.toUpperCase()}\n` });
  const order = { seed, id: items[0]!.id, doctorCode: doctor as string, doctorName: 'Dr Weber' };
  return { ...practice, drive, service, stored, paths, errors, order };
}

test('a destination that fails stops no other, and saved documents are not sent again', async () => {
  const { ask, drive, service, errors } = await backedUpPractice();
  service.requests.length = 0;
  rmSync(drive, { recursive: true });
  expect(await errors()).toEqual(['ok', 'backup_drive_missing', 'ok']);
  expect(service.requests.filter(({ url }) => /documents\/\w+\/./.test(url.pathname))).toEqual([]);
  mkdirSync(drive);
  service.next('refuse');
  expect(await errors()).toEqual(['ok', 'ok', 'service_refused']);
  expect(await ask('get-backup-alerts')).toMatchObject({ isFailing: true, isPhraseUnseen: false });
});

test('after a crash the whole database is checked, also if it is backed up nowhere', async () => {
  const { ask, db, doctor } = testPractice();
  await useKeyFile(join(getDbPath(doctor), 'key'));
  setIsClient(false);
  setDoctorName('Dr Weber', doctor);
  db.script('CREATE TABLE probe (word TEXT); CREATE INDEX probe_word ON probe (word)');
  db.script("INSERT INTO probe VALUES ('before'); PRAGMA wal_checkpoint(TRUNCATE)");
  const size = db.value<number>`PRAGMA page_size`!;
  const at = (db.value<number>`SELECT rootpage FROM sqlite_schema WHERE name = 'probe_word'`! - 1) * size;
  const { file } = db;
  const index = readFileSync(file).subarray(at, at + size);
  db.run`UPDATE probe SET word = 'after'`;
  db.script('PRAGMA wal_checkpoint(TRUNCATE)');
  // The crash leaves a log, and a page of an index is older than its table: opening doesn't notice that.
  db.run`UPDATE doctors SET name = 'Typed last'`;
  const log = readFileSync(`${file}-wal`);
  closeAllDatabases();
  const bytes = readFileSync(file);
  index.copy(bytes, at);
  writeFileSync(file, bytes);
  writeFileSync(`${file}-wal`, log);

  expect(await ask('get-doctor')).toMatchObject({ name: 'Typed last' });
  expect(await ask('get-database-problem')).toBeNull();
  await backUpAfterCrash();
  expect(await ask('get-database-problem')).toMatchObject({ code: 'database_damaged' });
});

test('documents whose disk doesn’t answer hold up no other, and are told', async () => {
  const practice = await backedUpPractice();
  const { ask, drive } = practice;
  const file = {
    source: 'upload',
    parts: [{ name: 'a.pdf', bytes: Buffer.from('%PDF-1.4 quatre') }],
  } as const;
  const last = await storeDocument(practice, file);
  // Newer ones are copied first. As many as Node.js has threads for files would hold up all others.
  const silent: string[] = [];
  for (let count = 0; count < 5; count++)
    silent.push((await readDocument(practice, await storeDocument(practice, file))).path);
  for (const path of silent) rmSync(path);
  // Pipes to which nobody writes: opening one waits for ever.
  execFileSync('mkfifo', silent);
  expect((await ask('back-up-now'))[1]).toMatchObject({ silentDocuments: 5, missingDocuments: 0 });
  expect(await ask('get-backup-alerts')).toMatchObject({ isDiskSilent: true, isFailing: false });
  const saved = fs.readdirSync(drive, { recursive: true }).join();
  expect(saved).toContain(basename((await readDocument(practice, last)).path, '.pdf'));

  for (const path of silent) rmSync(path);
  expect((await ask('back-up-now'))[1]).toMatchObject({ silentDocuments: 0, missingDocuments: 5 });
});

test('a wrong phrase, another doctor, and a damaged or missing backup change nothing', async () => {
  const { ask, doctor, stored, service, order } = await backedUpPractice();
  const refusalOf = (change: object) =>
    ask('restore-backup-by-seed', { ...order, ...change }).catch(({ code }) => code);
  expect(await refusalOf({ seed: order.seed.replace(/^\w+/, 'faute') })).toBe('recovery_phrase_invalid');
  expect(await refusalOf({ doctorCode: '20000002' })).toBe('backup_of_other_doctor');
  expect(await refusalOf({ id: '../x' })).toBe('invalid_input');
  expect(await refusalOf({ id: 'a/b' })).toBe('backup_missing');
  service.next('cut');
  expect(await refusalOf({})).toBe('service_not_sent');
  const { bytes } = [...stored].find(([path]) => path.startsWith('/backups'))![1];
  bytes[bytes.length >> 1]! ^= 1;
  expect(await refusalOf({})).toBe('backup_damaged');
  expect(fs.readdirSync(join(getDbPath(doctor), '..'))).toEqual([doctor]);
  expect(existsSync(join(getDbPath(doctor), 'restore.tmp'))).toBe(false);
});

test('a restore that stops at any move, and then fails to undo itself, leaves the old database or the new one', async () => {
  const { ask, db, doctor, order, folder } = await backedUpPractice();
  db.run`UPDATE doctors SET name = 'After the backup'`;
  await ask('restore-backup-by-seed', order);
  closeAllDatabases();
  const saved = ['multi-corvan-tide', 'doctors', 'restore-ticket.json'].map(
    (name) => [join(folder, name), join(folder, 'saved', name)] as const,
  );
  for (const [live, copy] of saved) fs.cpSync(live, copy, { recursive: true });
  const name = () => databaseOf(doctor).value`SELECT name FROM doctors`;
  const { renameSync } = fs;
  vi.spyOn(console, 'error').mockImplementation(() => {});

  const seen = new Set();
  for (let moves = 0; !seen.has('Médecin'); moves++) {
    closeAllDatabases();
    for (const [live, copy] of saved) {
      rmSync(live, { recursive: true, force: true });
      fs.cpSync(copy, live, { recursive: true });
    }
    let left = moves;
    const broken = vi.spyOn(fs, 'renameSync').mockImplementation((from, to) => {
      if (left-- <= 0) throw new Error('disk failure');
      renameSync(from, to);
    });
    syncBuiltinESMExports();
    applyStagedRestores();
    broken.mockRestore();
    syncBuiltinESMExports();
    if (existsSync(join(getDbPath(doctor), 'restore.tmp', 'applying'))) {
      expect(name).toThrow('restore_not_undone');
      seen.add('closed');
    }
    applyStagedRestores();
    seen.add(name());
  }
  expect(seen).toEqual(new Set(['After the backup', 'closed', 'Médecin']));
});

test('documents come back after an outage, on demand first, and a damaged one is counted', async () => {
  const practice = await backedUpPractice();
  const { ask, doctor, drive, folder, paths, service, stored, order } = practice;
  for (const path of [...paths, drive, join(folder, 'backups')]) rmSync(path, { recursive: true });
  const oldest = [...stored].find(([path]) => paths[0]!.includes(path.slice(-32)))![1];
  oldest.bytes = oldest.bytes.subarray(0, 30);
  // The search for the source, then the list of documents.
  service.next('refuse');
  service.next('refuse');
  await ask('restore-files-by-seed', order);
  const restore = filesRestores.get(doctor)!;
  await restore.run();
  expect(restore.status).toMatchObject({ state: 'failed', lastError: 'server_error' });
  await expect(ask('restore-files-by-seed', order)).rejects.toThrow('files_restore_in_progress');
  const jobFile = join(folder, 'doctors', doctor, 'files-restore.json');
  expect(readFileSync(jobFile, 'utf8')).not.toContain(restore.job.encryptionKey);

  expect(readFileSync((await readDocument(practice, 2)).path, 'utf8')).toBe('%PDF-1.4 deux');
  expect(service.requests.at(-1)!.headers['x-zuv-restore']).toBe('on-demand');
  const thumbnail = await readDocument(practice, 3, { isThumbnail: true });
  expect(readFileSync(thumbnail.path, 'utf8')).toBe('%PDF-1.4 trois');

  // A restart, with the job file damaged.
  await stopFilesRestores();
  writeFileSync(jobFile, '{');
  resumeFilesRestores();
  await filesRestores.get(doctor)!.run();
  expect(filesRestores.get(doctor)!.status).toMatchObject({
    state: 'done',
    total: 3,
    restored: 2,
    missing: 1,
  });
  expect(paths.map(existsSync)).toEqual([false, true, true]);
  expect(existsSync(jobFile)).toBe(false);
});

test('documents come from the place that has them, and wait for a drive that was pulled', async () => {
  const { ask, doctor, drive, folder, paths, stored, order } = await backedUpPractice();
  // The newest database is now at the service, which has no documents.
  for (const path of [...stored.keys()]) if (path.startsWith('/documents')) stored.delete(path);
  for (const path of paths) rmSync(path);
  await ask('restore-files-by-seed', order);
  const restore = filesRestores.get(doctor)!;
  await restore.run();
  expect(restore.status).toMatchObject({ state: 'done', restored: 3 });

  for (const path of paths) rmSync(path);
  await ask('restore-backup-by-seed', {
    ...order,
    root: drive,
    id: (await ask('list-own-backups', {})).items.find(({ root }) => root === drive)!.id,
  });
  // The mount point stays behind, empty.
  const otherLetter = join(folder, 'other-letter');
  fs.renameSync(drive, otherLetter);
  mkdirSync(drive);
  applyStagedRestores();
  resumeFilesRestores();
  const resumed = filesRestores.get(doctor)!;
  await resumed.run();
  expect(resumed.status).toMatchObject({ state: 'failed', lastError: 'backup_drive_missing' });
  vi.stubEnv('E2E_REMOVABLE_DRIVES', JSON.stringify([otherLetter]));
  await resumed.run();
  expect(resumed.status).toMatchObject({ state: 'done', restored: 3 });
});

test('a drive that is pulled during a copy says so, and nothing is written into its mount point', async () => {
  const drive = join(testPractice().folder, 'drive');
  mkdirSync(drive);
  async function* pulledMidway() {
    yield 'first half';
    await vi.waitUntil(() => fs.readdirSync(drive, { recursive: true }).join().includes('.zuv'), 60_000);
    fs.renameSync(drive, `${drive}-pulled`);
    mkdirSync(drive);
    yield 'second half';
  }
  const copy = folderSpace(drive, 'key').putBackup('a-b/c.zuv', {
    size: 21,
    bytes: Readable.from(pulledMidway()),
  });
  await expect(copy).rejects.toThrow('backup_drive_missing');
  expect(fs.readdirSync(drive)).toEqual([]);
});

test('a full drive gets the newest backup in place of an expired one, and the documents in any case', async () => {
  const { doctor, folder, drive } = await backedUpPractice();
  const keys = await deriveBackupKeys('another secret');
  const snapshot = join(folder, 'snapshot');
  writeFileSync(snapshot, 'a database');
  const backups = () =>
    fs.readdirSync(drive, { recursive: true, encoding: 'utf8' }).filter(isOfThisKey).sort();
  const isOfThisKey = (name: string) => /a-b.+zuv$/.test(name);
  const { writeFile } = fs.promises;
  const full = vi.spyOn(fs.promises, 'writeFile').mockImplementation(async (path, ...rest) => {
    if (isOfThisKey(`a-b/${path}`) && backups().length >= 2)
      throw Object.assign(new Error('full'), { code: 'ENOSPC' });
    return writeFile(path, ...rest);
  });
  syncBuiltinESMExports();
  onTestFinished(() => {
    full.mockRestore();
    syncBuiltinESMExports();
  });
  const run = (hour: number, hours: number) =>
    writeBackup({
      doctor,
      databaseFile: join(getDbPath(doctor), 'db.db'),
      id: `a-b/2026-01-01T${hour}-00-00Z.zuv`,
      snapshot,
      root: drive,
      keys,
      withDatabase: true,
      withDocuments: hour > 11,
      retention: [hours, 1, 1],
      documentsMs: 60_000,
    });
  for (const hour of [10, 11]) expect(await run(hour, 2)).toEqual({});
  expect(await run(12, 3)).toMatchObject({ error: 'disk_full', missingDocuments: 0 });
  expect(
    fs.readdirSync(drive, { recursive: true }).filter((name) => /^[\da-f]{32}$/.test(basename(String(name)))),
  ).toHaveLength(6);
  expect(await run(12, 2)).toMatchObject({ error: undefined });
  expect(backups().map((name) => name.slice(-13, -11))).toEqual(['11', '12']);
});

test('a damaged copy of a document is replaced, unless it is the one here that is damaged', async () => {
  const { drive, paths, errors } = await backedUpPractice();
  const copies = paths.map((path) => {
    const uuid = basename(path, '.pdf');
    const name = fs
      .readdirSync(drive, { recursive: true, encoding: 'utf8' })
      .find((each) => basename(each) === uuid);
    return join(drive, name!);
  });
  const whole = copies.map((copy) => readFileSync(copy));
  writeFileSync(copies[0]!, '');
  writeFileSync(copies[1]!, whole[1]!.subarray(0, 30));
  writeFileSync(paths[2]!, '');
  expect(await errors()).toEqual(['ok', 'ok', 'ok']);
  expect(copies.map((copy) => readFileSync(copy))).toEqual(whole);
});

test('documents that a run has no time for are counted, and go with the next one', async () => {
  const { doctor, drive } = await backedUpPractice();
  const keys = await deriveBackupKeys('another secret');
  const run = (documentsMs: number) =>
    writeBackup({
      doctor,
      databaseFile: join(getDbPath(doctor), 'db.db'),
      id: 'a-b/c',
      snapshot: null,
      root: drive,
      keys,
      withDatabase: false,
      withDocuments: true,
      retention: [1, 1, 1],
      documentsMs,
    });
  expect(await run(0)).toMatchObject({ pendingDocuments: 3 });
  expect(await run(60_000)).toMatchObject({ pendingDocuments: 0 });
});

test('a backup under the password restores on another computer, which asks again for the other secret', async () => {
  const { ask, folder, order } = await backedUpPractice();
  const password = 'Twenty-Characters+20';
  await ask('set-backup-password', { value: password });
  await ask('set-send-backups', { value: true });
  await ask('back-up-now');
  for (const [seed, kept, lost] of [
    [password, 'get-backup-password', 'show-recovery-phrase'],
    [order.seed, 'show-recovery-phrase', 'get-backup-password'],
  ] as const) {
    await useKeyFile(join(folder, kept));
    const { id, root } = (await ask('list-backups-by-seed', { seed })).items[0]!;
    await ask('restore-backup-by-seed', { ...order, seed, id, root });
    applyStagedRestores();
    expect(await ask(kept)).toBe(seed);
    await expect(ask(lost)).rejects.toThrow('sealed_elsewhere');
  }
});

test('an older copy misses what colleagues had noted where none of them is', async () => {
  const { db, doctor, ask } = testPractice();
  writeSetting(db, doctor, UNKNOWN_SINCE, '2026-01-01 08:00:00');
  expect(await ask('get-older-copy')).toMatchObject({ isAlone: true });
  addDoctor();
  expect(await ask('get-older-copy')).toMatchObject({ isAlone: false });
});

test('a restore needs the right while the users can be read, and nobody once they are damaged', async () => {
  const { db, doctor, order, userWithout } = await backedUpPractice();
  const secretary = await userWithout('settings.access');
  const restoreAsNobody = () => askAs(null, null)('restore-backup-by-seed', order);
  await expect(secretary('restore-backup-by-seed', order)).rejects.toThrow('permission_denied');
  await expect(restoreAsNobody()).rejects.toThrow('unknown_person');

  const pages = db.all<{
    rootpage: number;
  }>`SELECT rootpage FROM sqlite_master WHERE tbl_name = 'users' AND rootpage`;
  const size = db.value<number>`PRAGMA page_size`!;
  closeAllDatabases();
  const file = join(getDbPath(doctor), 'db.db');
  const damaged = readFileSync(file);
  for (const { rootpage } of pages) damaged.fill(7, (rootpage - 1) * size, rootpage * size);
  writeFileSync(file, damaged);
  await restoreAsNobody();
  applyStagedRestores();
  expect(databaseOf(doctor).value`PRAGMA integrity_check`).toBe('ok');
  expect(existsSync(join(getDbPath(doctor), 'restore.kept', 'db.db'))).toBe(true);
});

/** Seventeen reach every step of a restore. */
const KILLS = Number(process.env.VUZO_KILLS ?? 2);

/** NODE_OPTIONS for a process that kills itself before its nth move or removal of a backup's or a restore's file. */
const killedAt = (step: number) =>
  `--import=data:text/javascript,${encodeURIComponent(`
    import fs from 'node:fs';
    import { syncBuiltinESMExports } from 'node:module';
    let left = ${step};
    for (const [owner, name] of [[fs, 'renameSync'], [fs, 'rmSync'], [fs.promises, 'rename'], [fs.promises, 'rm']]) {
      const original = owner[name];
      owner[name] = (...all) => {
        if (/backup|restore/.test(all.join()) && left-- === 0) process.kill(process.pid, 'SIGKILL');
        return original(...all);
      };
    }
    syncBuiltinESMExports();`)}`;

test('after a kill during a backup and another during its restore, the practice is whole', {
  timeout: KILLS * 150_000,
}, async () => {
  const { ask, doctor, folder, order } = await backedUpPractice();
  const name = () => databaseOf(doctor).value`SELECT name FROM doctors`;
  const rename = (to: string) => databaseOf(doctor).run`UPDATE doctors SET name = ${to}`;
  const backedUp = ['Médecin'];
  vi.spyOn(console, 'error').mockImplementation(() => {});

  for (let kill = 0; kill < KILLS; kill++) {
    const step = (5 + kill * 10) % 17;
    rename(`Backup ${kill}`);
    backedUp.push(`Backup ${kill}`);
    // First while the copy is put into its place, then while it is made.
    vi.stubEnv('NODE_OPTIONS', killedAt((kill + 1) % 2));
    const [{ error } = {}] = await ask('back-up-now');
    vi.stubEnv('NODE_OPTIONS', undefined);
    expect(error).toBe('fault');
    const { items } = await ask('list-own-backups', { limit: 100 });
    expect(new Set(items.map(({ root }) => root)).size).toBe(3);

    rename('Not restored');
    const { id, root } = items[kill % items.length]!;
    await ask('restore-backup-by-seed', { ...order, id, root });
    closeAllDatabases();
    const start = spawn(process.execPath, [programFile('main.mjs'), '--headless', '--data', folder], {
      env: { ...process.env, NODE_OPTIONS: killedAt(step) },
      stdio: ['ignore', 'pipe', 'ignore'],
    });
    start.stdout.on('data', (line) => String(line).includes('Vuzo runs') && start.kill('SIGKILL'));
    expect(await once(start, 'exit')).toEqual([null, 'SIGKILL']);
    applyStagedRestores();
    expect(['Not restored', ...backedUp]).toContain(name());
    expect(databaseOf(doctor).value`PRAGMA integrity_check`).toBe('ok');
  }
});
