import { readdirSync, realpathSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { programFolder, readCurrentVersion, startCommand } from '#desktop/program.ts';
import type { UpdateDownloadState, UpdateFailure, UpdateFailureReason } from '#shared/updates/state.ts';
import { reportError } from '../core/calls/reports.ts';
import { announce } from '../core/events.ts';
import { askProcess } from '../core/processes/process.ts';
import { isServiceClient } from '../core/processes/service-mode.ts';
import { version as ownVersion } from '../core/processes/version.ts';
import { isWorkRunning } from '../core/processes/work.ts';
import { isServiceSetUp } from '../network/services.ts';
import { keepWindowsOpen, restartApplication, saveAllWindows } from '../workstation/workstation.ts';
import { download } from './download.ts';
import { notePatience, setCurrentVersion, versionFolder } from './first-start.ts';
import { chooseRelease, fetchReleases, type Release, UpdateError } from './release.ts';
import { newestAllowedVersion, serversAllow } from './servers.ts';
import type { updateTasks } from './tasks.child.ts';
import { tryVersion } from './trial.ts';
import { copyTrialData, removeTrialData } from './trial-data.ts';

const CHECK_MS = 7_200_000;
/** The first page opens first. */
const FIRST_CHECK_MS = 10_000;

let state: UpdateDownloadState = { status: 'idle' };
export const updateState = (): UpdateDownloadState => state;
const isInstalling = () => state.status === 'installing';

function setState(next: UpdateDownloadState): void {
  state = next;
  announce('updates', null);
}

let clock: NodeJS.Timeout | undefined;
let stopping = new AbortController();

/** They end with the application. */
const tasks = () => askProcess<typeof updateTasks>('updates-tasks', { signal: stopping.signal });

/** Looks for updates from now on, if this is an installed package that has a file host. */
export function startUpdater(): void {
  // The service's updater is asked instead.
  if (isServiceClient()) return;
  if (!programFolder || process.env.IS_TEST === '1' || isOutsideApplications()) {
    console.log('Auto-updater disabled for this launch');
    return;
  }
  stopping = new AbortController();
  removeTrialData();
  const check = () => void checkForUpdates();
  // A version that has just failed to start isn't offered again while that message is being read.
  const firstMs = state.status === 'failed' ? CHECK_MS : FIRST_CHECK_MS;
  clock = setTimeout(() => {
    check();
    clock = setInterval(check, CHECK_MS).unref();
  }, firstMs).unref();
}

export async function stopUpdater(): Promise<void> {
  clearTimeout(clock);
  stopping.abort();
  await checking;
}

/** macOS runs a program that was never moved out of the downloads from a temporary place, which can't be written. */
const isOutsideApplications = () =>
  process.platform === 'darwin' && !/\/Applications\//.test(realpathSync(startCommand()[0]!));

let checking: Promise<void> | undefined;

/** Downloads and tries a newer version, if there is one. Several calls share one check. */
export function checkForUpdates(): Promise<void> {
  if (!programFolder || isInstalling()) return Promise.resolve();
  checking ??= check().finally(() => {
    checking = undefined;
  });
  return checking;
}

async function check(): Promise<void> {
  if (!isServiceSetUp('fileHost')) return;
  console.log('Checking for updates...');
  let release: Release | null = null;
  try {
    release = chooseRelease(await fetchReleases(stopping.signal), await newestAllowedVersion());
    // Meanwhile somebody may have begun to install what was ready.
    if (isInstalling()) return;
    if (!release) return void (state.status === 'failed' && setState({ status: 'idle' }));
    if (state.status === 'ready' && state.version === release.version) return;
    await prepare(release);
    setState({ status: 'ready', version: release.version });
  } catch (error) {
    if (stopping.signal.aborted) return;
    console.error('Error in auto-updater:', error);
    // Without a connection there is nothing to say: the next check comes by itself.
    if (!release && !(error instanceof UpdateError && error.reason === 'signature')) return;
    reportError(error, 'updater');
    // What is ready stays so, whatever the file host says now.
    if (state.status === 'ready' || isInstalling()) return;
    const reason = reasonOf(error);
    setState({
      status: 'failed',
      failure: { kind: kinds[reason], reason, version: release?.version ?? null },
    });
  }
}

const kinds: Record<UpdateFailureReason, UpdateFailure['kind']> = {
  signature: 'verification',
  trial: 'verification',
  size: 'corrupt',
  checksum: 'corrupt',
  content: 'corrupt',
  download: 'other',
  disk_full: 'other',
  read_only: 'other',
  start: 'install',
};

function reasonOf(error: unknown): UpdateFailureReason {
  if (error instanceof UpdateError) return error.reason;
  const { code } = Object(error);
  if (code === 'ENOSPC') return 'disk_full';
  return ['EACCES', 'EPERM', 'EROFS'].includes(code) ? 'read_only' : 'download';
}

/** Brings a release so far that only a restart is missing: downloaded, verified, unpacked and tried on copies. */
async function prepare(release: Release): Promise<void> {
  const { version } = release;
  const archive = join(programFolder!, 'versions', `${version}.zip`);
  // At once: an earlier version that was ready can't be installed any more.
  setState({ status: 'downloading', version, progress: 0 });
  removeOtherDownloads(`${version}.zip`);
  if (!(await isDownloaded(archive, release))) await download(release, archive, setProgress, stopping.signal);
  setState({ status: 'verifying', version, progress: 100 });
  const folder = versionFolder(version);
  // Another user of this computer may work in it already.
  if (readCurrentVersion(programFolder!).version !== version) await unpack(archive, version, folder);
  try {
    const data = await copyTrialData(tasks().copyDatabase);
    const startedAt = performance.now();
    await tryVersion(folder, data, stopping.signal);
    notePatience(folder, performance.now() - startedAt);
  } finally {
    removeTrialData();
  }
}

async function unpack(archive: string, version: string, folder: string): Promise<void> {
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  try {
    await tasks().unpack(archive, version, folder);
  } catch (error) {
    if (stopping.signal.aborted || reasonOf(error) !== 'download') throw error;
    throw new UpdateError('content', (error as Error).message);
  }
}

function setProgress(progress: number): void {
  if (state.status === 'downloading' && state.progress !== progress) setState({ ...state, progress });
}

/** From an earlier run of the application. */
async function isDownloaded(archive: string, { size, sha512 }: Release): Promise<boolean> {
  if (statSync(archive, { throwIfNoEntry: false })?.size !== size) return false;
  return (await tasks().sha512(archive)) === sha512.toLowerCase();
}

function removeOtherDownloads(kept: string): void {
  const folder = join(programFolder!, 'versions');
  for (const name of readdirSync(folder))
    if (/\.(zip|part)$/.test(name) && name !== kept) rmSync(join(folder, name), { recursive: true });
}

/**
 * Restarts the application in the version that is ready, once every window has saved. Nothing happens if
 * somebody wants to stay, or if the practice server no longer allows that version.
 */
export async function installUpdate(version: string): Promise<void> {
  if (state.status !== 'ready' || state.version !== version) return;
  const ready = state;
  setState({ status: 'installing', version });
  keepWindowsOpen(true);
  try {
    if ((await serversAllow(version)) && (await saveAllWindows())) {
      setState({ status: 'installing', version, isRestarting: true });
      // Saving may have waited for somebody's answer.
      if (!isWorkRunning() && (await serversAllow(version))) {
        setCurrentVersion(version, ownVersion);
        restartApplication();
        return;
      }
    }
    setState(ready);
  } catch (error) {
    console.error('Error in auto-updater:', error);
    reportError(error, 'updater');
    failInstall(version, (error as Error).message);
  }
  keepWindowsOpen(false);
}

/**
 * For an installation without a window, which only the one who started it can restart. Returns false if that version
 * can't be installed any more.
 */
export async function installAtNextStart(version: string): Promise<boolean> {
  if (state.status !== 'ready' || state.version !== version || !(await serversAllow(version))) return false;
  setCurrentVersion(version, ownVersion);
  return true;
}

/** Also called by the earlier version when it takes over from one that didn't start. */
export function failInstall(version: string, message: string): void {
  setState({ status: 'failed', failure: { kind: 'install', reason: 'start', version, message } });
}
