/*
 * Checks that the back end goes on answering while a folder that it uses hangs. `hang` replaces
 * functions of `fs` and `fs.promises`, so that calls on the given folders never finish, and fakes
 * the timers; `waitFor` turns that clock on until an answer arrives. The tests prepare their
 * folders and settings before they call `hang`. At the end they look at the recorded calls: none
 * may block, and none may be made twice.
 */
import fs, { mkdirSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import { openSecureStorage } from '#desktop/native/secure.ts';
import { makeCheckedCopy } from '../backup/backup.ts';
import { getBackupsPath } from '../core/data/installation.ts';
import { isThere } from '../core/files/disk-answers.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { setFilesBaseFolder, storeDocument } from '../files/files.ts';
import { removeLeftCopies } from '../imports/run/replace-everything.ts';
import { testPractice } from './testing.ts';

/**
 * Lets these folders hang as a network drive does whose server is gone: an asynchronous call keeps its thread for ever,
 * and a synchronous one would stop the whole back end, so it fails here. Returns what was called on them.
 */
function hang(folders: readonly string[]) {
  const calls = { waiting: [] as string[], blocking: [] as string[] };
  // Compares only the beginning, so everything below a folder hangs too. A path given as a Buffer
  // or URL goes to the real function.
  const isHanging = (path: unknown) =>
    typeof path === 'string' && folders.some((folder) => path.startsWith(folder));
  for (const owner of [fs, fs.promises] as unknown as Record<string, (...input: unknown[]) => unknown>[])
    for (const [name, original] of Object.entries(owner)) {
      // Constants, classes such as `Stats`, stream makers and watchers stay as they are.
      if (typeof original !== 'function' || /^[A-Z_]|^create|^(un)?watch/.test(name)) continue;
      vi.spyOn(owner, name).mockImplementation((...input) => {
        // Looks at two arguments, because calls such as `rename` and `copyFile` take a second
        // path.
        if (!input.slice(0, 2).some(isHanging)) return original.apply(owner, input);
        // Noted before anything is thrown, so a blocking call shows up even if its caller catches
        // the error.
        calls[name.endsWith('Sync') ? 'blocking' : 'waiting'].push(`${name} ${input[0]}`);
        if (name.endsWith('Sync')) throw new Error(`${name} would block`);
        return new Promise(() => {});
      });
    }
  // Named imports from `node:fs` see the replacements only after this call, and the originals only
  // after the one in the clean-up.
  syncBuiltinESMExports();
  onTestFinished(() => {
    vi.useRealTimers();
    vi.restoreAllMocks();
    syncBuiltinESMExports();
  });
  // `setImmediate` stays real, as `waitFor` needs it to let other work go on.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  return calls;
}

/** Turns the clock on until the answer is there. */
async function waitFor<Answer>(answer: Promise<Answer>): Promise<Answer> {
  let isThere = false;
  // `finally` passes a rejection on, so the caller of `waitFor` still sees a refusal.
  const settled = answer.finally(() => (isThere = true));
  for (let seconds = 0; !isThere && seconds < 120; seconds++) {
    await vi.advanceTimersByTimeAsync(1000);
    // What else the answer needs takes real time.
    await new Promise((resolve) => setImmediate(() => fs.stat('/', resolve)));
  }
  // Reports an answer that is still missing after 120 seconds of the faked clock, instead of
  // waiting for it below.
  expect(isThere).toBe(true);
  return settled;
}

test('while the documents’ drive hangs, they are refused, and everything else answers', async () => {
  const practice = testPractice();
  const { ask, doctor, folder } = practice;
  const disk = join(folder, 'network');
  mkdirSync(disk);
  await setFilesBaseFolder(practice, disk);
  const bytes = Buffer.from('%PDF-1.4');
  const fileId = await storeDocument(practice, { source: 'scan', parts: [{ name: 'a.pdf', bytes }] });
  const { task } = await ask('create-task', { title: 'Rappeler' });

  const calls = hang([disk]);
  const opened = Promise.allSettled(Array.from({ length: 10 }, () => ask('read-file', { fileId })));
  expect(await ask('get-file', { fileId })).toMatchObject({ name: 'a.pdf' });
  expect(await waitFor(ask('get-task', { uuid: task.uuid }))).toMatchObject({ title: 'Rappeler' });
  for (const outcome of await waitFor(opened))
    expect(outcome).toMatchObject({ reason: { code: 'disk_silent' } });

  // From now on, nobody waits.
  await expect(ask('read-file', { fileId })).rejects.toThrow('disk_silent');
  await expect(ask('delete-file', { fileId })).rejects.toThrow('FILES_DISK_UNAVAILABLE');
  await expect(
    storeDocument(practice, { source: 'scan', parts: [{ name: 'b.pdf', bytes }] }),
  ).rejects.toThrow('disk_silent');
  // Ten reads, a deletion and a new document have led to a single `stat` on the drive.
  expect(calls).toEqual({ blocking: [], waiting: [`stat ${join(disk, 'files', doctor)}`] });
});

test('no other folder that somebody has chosen holds anybody up', async () => {
  const { ask, doctor, folder } = testPractice();
  const secure = await openSecureStorage({
    keyFile: join(folder, 'key'),
    keyring: () => Promise.reject(new Error('none')),
  });
  setDesktop({ secure } as Desktop);
  const [labs, sidexis] = [join(folder, 'labs'), join(folder, 'sidexis')];
  // The parent folder hangs, and with it the doctor's own backup folder below.
  const backups = dirname(getBackupsPath(doctor));
  await ask('set-regibox-collection', { enabled: false, path: labs });
  await ask('set-imaging-program', { program: 'sidexis', mailboxPath: join(sidexis, 'mailbox.sdx') });
  await ask('set-imaging-program', { program: 'dswin', exePath: join(sidexis, 'DSWIN.EXE') });
  await ask('set-backup-switch', { name: 'isLocalBackupsEnabled', value: true });

  const calls = hang([labs, sidexis, backups]);
  const patient = { id: 1, surname: 'Weber', name: 'Anne', birthDate: '1980-01-01' };
  // The collection is asked for twice at once, so a second look at the same folder would show up
  // as a repeated call.
  const answers = await waitFor(
    Promise.all([
      ask('get-regibox-collection'),
      ask('get-regibox-collection'),
      ask('open-in-imaging-program', { program: 'sidexis', patient }),
      ask('probe-imaging-programs'),
      ask('back-up-now'),
    ]),
  );
  expect(await waitFor(isThere(backups))).toBe(false);
  expect(await ask('list-own-backups', {})).toMatchObject({ items: [] });
  await expect(makeCheckedCopy(doctor, 'import')).rejects.toThrow('disk_silent');
  // Nobody turns the clock on here, so this has to return without waiting for a hanging folder.
  await removeLeftCopies();
  expect(answers).toMatchObject([
    { path: labs, found: false },
    { found: false },
    { ok: false, errorCode: 'mailbox-not-found' },
    { sidexis: { mailboxExists: false }, dswin: { exeExists: false } },
    expect.arrayContaining([expect.objectContaining({ destination: 'folder', error: 'disk_silent' })]),
  ]);
  expect(calls.blocking).toEqual([]);
  // Equal numbers mean that no function was called twice on the same path; different functions may
  // share one.
  expect(new Set(calls.waiting).size).toBe(calls.waiting.length);
});
