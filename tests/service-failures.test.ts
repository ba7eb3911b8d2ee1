/*
 * Puts one obstacle after another in the way of a hand-over to the service, and checks that the
 * failure is named and that the practice is still answered. The tests share one computer and run
 * in order, so each obstacle has to be taken away again before the next case. The last test hands
 * over for real, works through the service, and takes the practice back. Faults of the companion
 * are written to a file in its state folder, and other obstacles are made in the data folder or
 * beside it.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { writeJson } from '#backend/core/files/files.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import { served } from './practice.ts';
import { serviceComputer } from './service-computer.ts';

let computer: Awaited<ReturnType<typeof serviceComputer>>;
beforeAll(async () => {
  computer = await serviceComputer();
  await computer.start();
});
afterAll(() => computer.stop());

const inData = (...names: string[]) => join(computer.data, ...names);
/**
 * Works in three steps: this call keeps the faults, the function it returns writes them, and the
 * function returned by that one removes them. The table of troubles is built while the module
 * loads, before `beforeAll` has set the companion's state folder, so nothing may be written or
 * looked up at the first step.
 */
const companionFails = (faults: object) => () => {
  const file = join(process.env.VUZO_COMPANION_STATE!, 'faults.json');
  writeJson(file, faults);
  return () => rmSync(file);
};
/**
 * The path is worked out in the inner function, because `computer` isn't set yet when the table is
 * built. A content that itself needs `inData` must be wrapped in a further function, as for the
 * other disk.
 */
const withFile = (names: string[], content: object) => () => {
  writeJson(inData(...names), content);
  return () => rmSync(inData(...names));
};
/**
 * A key of the usual form, 32 bytes in base64, which takes the place of the stored keys in the
 * case of the unreadable secrets.
 */
const keyOfOthers = Buffer.alloc(32, 1).toString('base64');
const documentsDisk = ['doctors', served.code, 'documentsDisk.json'];

/** Prepares a failure, and returns what ends it. */
const troubles: Record<string, [prepare: () => () => void, told: object, password?: string]> = {
  'a wrong password': [() => () => {}, { step: 'register', errorCode: 'wrong_password' }, 'wrong'],
  'a declined prompt': [companionFails({ register: 'decline' }), { errorCode: 'uac_declined' }],
  'a companion that crashes': [companionFails({ register: 'crash' }), { indeterminate: true }],
  'a service that can’t start': [
    companionFails({ 'service-control start': { success: false, errorCode: 'x', message: 'no disk' } }),
    { step: 'start', message: 'no disk', undone: true },
  ],
  'a companion that lies': [
    companionFails({ 'service-control start': 'lie' }),
    { step: 'start', errorCode: 'service_silent', undone: true },
  ],
  'a foreign folder in the way': [
    () => {
      // A sibling of the data folder: for `vuzo` it is `vuzo-windows`. `mkdirSync` throws if it
      // exists, so this case also needs the earlier ones to have left no such folder.
      const folder = `${computer.data}-windows`;
      mkdirSync(folder);
      return () => rmSync(folder, { recursive: true });
    },
    { reason: 'window_folder_foreign' },
  ],
  'a folder out of reach': [
    withFile(['regibox.json'], { regibox: { enabled: true, path: '/nowhere', rows: [] } }),
    { reason: 'folder_unreachable', path: '/nowhere', doctor: 'Regibox', undone: true },
  ],
  'another disk': [
    () => withFile(documentsDisk, { folder: inData(), diskId: '0'.repeat(32) })(),
    { reason: 'disk_mismatch', doctor: 'Dr Anna Weber', undone: true },
  ],
  'secrets that the service can’t open': [
    () => {
      // The whole file is kept in memory, so that ending the trouble puts back the same keys and
      // the later cases can read their secrets.
      const keys = JSON.parse(readFileSync(inData('secure-storage.json'), 'utf8'));
      writeJson(inData('secure-storage.json'), { keys: [keyOfOthers], inKeyring: [] });
      return () => writeJson(inData('secure-storage.json'), keys);
    },
    { reason: 'secrets_unreadable', undone: true },
  ],
};

test('other workstations are let through the firewall, again once the imaging devices send elsewhere', async () => {
  await computer.ask('open-doctor', { doctor: served.code });
  const isClosed = () => computer.ask('is-firewall-closed') as Promise<unknown>;
  expect(await isClosed()).toBe(true);
  // The last pair of brackets writes the fault at once. `end` must run before the next request, or
  // that one would be declined as well.
  const end = companionFails({ 'allow-workstations': 'decline' })();
  expect(await computer.ask('allow-workstations')).toMatchObject({ errorCode: 'uac_declined' });
  end();
  expect(await computer.ask('allow-workstations')).toMatchObject({ success: true });
  expect(await isClosed()).toBe(false);
  // The new port isn't covered by what was allowed before, so the firewall counts as closed again.
  // Switching the receiver off takes this need away, and the earlier permission is enough.
  await computer.ask('save-dicom-receiver', { enabled: true, port: await freePort() });
  expect(await isClosed()).toBe(true);
  await computer.ask('save-dicom-receiver', { enabled: false });
  expect(await isClosed()).toBe(false);
});

test.each(Object.keys(troubles))('%s is named, and the practice is served as before', async (trouble) => {
  // A trouble without a password of its own uses `x`, with which the hand-over gets past the
  // account's check and reaches the prepared obstacle.
  const [prepare, told, password = 'x'] = troubles[trouble]!;
  const end = prepare();
  // The obstacle is removed as soon as the answer is there, even if the request fails, so that the
  // checks below and the next case run without it.
  const result = await computer.ask('hand-over-to-service', { password }).finally(end);
  expect(result).toMatchObject({ success: false, ...told });
  expect(await computer.isAnswered()).toBe(true);
  expect(await computer.ask('get-service-state')).toMatchObject({ role: 'server', state: 'off' });
});

test('the service’s windows see whom they add, and take the practice back although Windows still lists it', async () => {
  await computer.ask('hand-over-to-service', { password: 'x' });
  // The application exits by itself after a hand-over. The second start then joins the running
  // service as a client, and needs a new session.
  await computer.ended();
  await computer.start();
  await expect.poll(async () => (await computer.ask('get-service-state')).serving).toBe(true);
  await computer.ask('open-doctor', { doctor: served.code });
  const added = { codePrestataire: '90000034', title: 'Dr', name: 'Léa', surname: 'Thill' };
  expect(await computer.ask('add-doctor', added)).toBe(null);
  const doctors = async () => Object(await computer.ask('get-installation')).doctors.length;
  // The new doctor may take a moment to show up in the installation, so the count is asked for
  // again until it is 2.
  await expect.poll(doctors, { timeout: 10_000 }).toBe(2);

  // A colleague's work, which reads a file that never ends.
  const folder = inData('exports');
  mkdirSync(folder);
  // Opening a named pipe for reading waits until somebody writes to it, and nobody does. The scan
  // therefore stays `running` until it is cancelled, however fast the machine is.
  execFileSync('mkfifo', [join(folder, 'a.xml')]);
  void computer.ask('scan-gecamed-collisions', { folder });
  const key = 'gecamed-collisions';
  await expect.poll(() => computer.ask('get-work', { key })).toMatchObject({ state: 'running' });
  expect(await computer.ask('return-to-server')).toMatchObject({ errorCode: 'busy' });
  await computer.ask('cancel-work', { key });
  // The work must have ended before the practice is asked for again, since running work makes
  // `return-to-server` answer `busy`.
  await expect.poll(() => computer.ask('get-work', { key })).toMatchObject({ state: 'cancelled' });

  const listed = { exists: true, ownProgram: true, ownAccount: true, state: 1 };
  // The companion reports the service as not removed but marked for deletion, and still lists it.
  // The fault stays in place over the next start, so that the application must take the server's
  // role in spite of it.
  const end = companionFails({
    remove: { removed: false, markedForDelete: true },
    'service-status': { service: listed },
  })();
  expect(await computer.ask('return-to-server')).toMatchObject({ success: true });
  await computer.ended();
  await computer.start().finally(end);
  expect(await computer.ask('get-service-state')).toMatchObject({ role: 'server' });
  await expect.poll(computer.isAnswered, { timeout: 20_000 }).toBe(true);
});
