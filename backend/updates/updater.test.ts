/*
 * Runs the real updater on a temporary program folder, with the network, the windows, the trial
 * and the unpacking replaced. Each test steers these through the hooks in `outside` and reads the
 * result from the updater's state and the `current` file. The updater's state lives in its module
 * and carries over from test to test, so the later ones begin with `failInstall` to leave what the
 * previous one reached.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeAll, expect, it, vi } from 'vitest';
import { work } from '../core/processes/work.ts';
import { type Release, UpdateError } from './release.ts';
import {
  checkForUpdates,
  failInstall,
  installAtNextStart,
  installUpdate,
  stopUpdater,
  updateState,
} from './updater.ts';

/**
 * Hoisted, because vitest lifts the `vi.mock` calls above the imports, and their factories would
 * otherwise meet a variable that isn't initialized yet.
 */
const outside = vi.hoisted(() => ({
  folder: '',
  releases: async (_?: AbortSignal): Promise<Release[]> => [],
  save: async () => true,
  restart: () => {},
}));

vi.mock('#desktop/program.ts', async (original) => ({
  ...(await original<object>()),
  // A getter, since the folder is known only once `beforeAll` has run, after the modules were
  // loaded.
  get programFolder() {
    return outside.folder;
  },
}));
vi.mock('../core/processes/process.ts', () => ({
  // Creates only the folder itself, and throws if it exists already.
  askProcess: () => ({ unpack: async (_: string, __: string, folder: string) => void mkdirSync(folder) }),
}));
vi.mock('../network/services.ts', async (original) => ({
  ...(await original<object>()),
  isServiceSetUp: () => true,
}));
vi.mock('../workstation/workstation.ts', () => ({
  keepWindowsOpen: () => {},
  saveAllWindows: () => outside.save(),
  restartApplication: () => outside.restart(),
}));
vi.mock('./release.ts', async (original) => ({
  ...(await original<object>()),
  // Only the fetching is replaced: `chooseRelease` stays real, so `release` below has to pass its
  // checks for platform, version and step.
  fetchReleases: (signal?: AbortSignal) => outside.releases(signal),
}));
vi.mock('./download.ts', () => ({ download: async () => {} }));
vi.mock('./servers.ts', () => ({ newestAllowedVersion: async () => null, serversAllow: async () => true }));
vi.mock('./trial.ts', () => ({ tryVersion: async () => {} }));
vi.mock('./trial-data.ts', () => ({ copyTrialData: async () => '', removeTrialData: () => {} }));

const release: Release = {
  version: '99.0.0',
  platform: `${process.platform}-${process.arch}`,
  file: 'x.zip',
  size: 1,
  sha512: '0'.repeat(128),
  lastStep: 100_000,
};
const ready = { status: 'ready', version: release.version };
const current = () => readFileSync(join(outside.folder, 'current'), 'utf8');

beforeAll(() => {
  outside.folder = mkdtempSync(join(tmpdir(), 'vuzo-updater-'));
  mkdirSync(join(outside.folder, 'versions'));
  writeFileSync(join(outside.folder, 'current'), '0.1.0\n');
  // Vitest runs a function returned from `beforeAll` as the teardown.
  return () => rmSync(outside.folder, { recursive: true });
});

it('installs what is ready, whatever a check finds meanwhile, and not during an import', async () => {
  outside.releases = async () => [release];
  await checkForUpdates();
  expect(updateState()).toEqual(ready);

  outside.releases = async () => {
    throw new UpdateError('signature', 'somebody else signed it');
  };
  await checkForUpdates();
  expect(updateState()).toEqual(ready);

  // An import that begins while somebody is asked whether to save.
  let endImport = () => {};
  outside.save = async () => {
    // The import starts only inside the save, so a check for running work made before saving can't
    // see it. Its promise stays pending until `endImport` is called.
    void work('import-run', null, () => new Promise<void>((end) => (endImport = end)));
    return true;
  };
  await installUpdate(release.version);
  expect([updateState(), current()]).toEqual([ready, '0.1.0\n']);
  endImport();

  // The file host answers late, when the install has begun. The version must not be unpacked again then.
  const file = join(outside.folder, 'versions', release.version, 'unpacked-once');
  // A marker: if the version's folder were removed and unpacked again, this file would be gone at
  // the end.
  writeFileSync(file, '');
  const late = Promise.withResolvers<Release[]>();
  outside.releases = () => late.promise;
  const checking = checkForUpdates();
  // The check began before the install, but gets its answer here, in the middle of it, and
  // finishes before the save returns.
  outside.save = async () => {
    late.resolve([release]);
    await checking;
    return true;
  };
  outside.restart = vi.fn();
  await installUpdate(release.version);
  expect(outside.restart).toHaveBeenCalled();
  // The space shows that a second version follows, the earlier one, which `setCurrentVersion`
  // writes there so that it watches the first start.
  expect(current()).toMatch(/^99\.0\.0 /);
  expect(existsSync(file)).toBe(true);
});

it('promises a version for the next start only while it is ready', async () => {
  writeFileSync(join(outside.folder, 'current'), '0.1.0\n');
  failInstall(release.version, 'it did not start');
  // The array is evaluated in order, so the file is read after the refused call has ended.
  expect([await installAtNextStart(release.version), current()]).toEqual([false, '0.1.0\n']);
  outside.releases = async () => [release];
  await checkForUpdates();
  expect(await installAtNextStart(release.version)).toBe(true);
  expect(current()).toMatch(/^99\.0\.0 /);
});

it('ends with the application, even while the file host is silent', async () => {
  failInstall(release.version, 'it did not start');
  // Settles only through the abort signal. If `stopUpdater` didn't abort the request, awaiting
  // `checking` would hang until the test timed out; it also has to resolve although the fetch
  // rejects.
  outside.releases = (signal) =>
    new Promise((_, fail) => signal?.addEventListener('abort', () => fail(signal.reason)));
  const checking = checkForUpdates();
  await stopUpdater();
  await checking;
});
