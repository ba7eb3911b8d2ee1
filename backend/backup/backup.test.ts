import fs, { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import { openSecureStorage } from '#desktop/native/secure.ts';
import { remoteBackup, type StoredPayloads } from '#stand-ins/remote-backup.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import { testPractice } from '../app/testing.ts';
import { setDesktop } from '../core/desktop.ts';
import { getDbPath, setDoctorName } from '../core/installation.ts';
import { closeAllDatabases, databaseOf } from '../db/doctor-databases.ts';
import { readDocument, storeDocument } from '../files/files.ts';
import { filesRestores, resumeFilesRestores, stopFilesRestores } from './restore/files-restores.ts';
import { applyStagedRestores, failedRestores } from './restore/stage.ts';

/** A doctor with three documents, backed up once to the folder, a drive and the remote service. */
async function backedUpPractice() {
  const practice = testPractice();
  const { ask, db, doctor, folder } = practice;
  const keyring = () => Promise.reject(new Error('none'));
  setDesktop({ secure: await openSecureStorage({ keyFile: join(folder, 'key'), keyring }) } as Desktop);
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
}, 60_000);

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
