import { randomUUID } from 'node:crypto';
import { copyFileSync, mkdtempSync, opendirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { z } from 'zod';
import { openNative } from '#desktop/native/native.ts';
import { documentsDiskId } from '../../core/files/documents-disk.ts';
import { readJsonIfWhole, writeJson } from '../../core/files/files.ts';
import { Refusal } from '../../core/refusal.ts';
import { type FolderToProve, type HandOverFailure, readHandOver } from './record.ts';

/**
 * Before the practice is handed over, the service proves under its own account that it reaches every folder and can
 * open the stored secrets. It needs neither the lock, nor a port, nor a database for that.
 */
const progress = z.object({
  id: z.string(),
  /** The folder that it is at. */
  index: z.number(),
  state: z.enum([
    'checking',
    'ok',
    'folder_unreachable',
    'disk_mismatch',
    'folder_not_writable',
    'secrets_unreadable',
  ]),
});
type State = z.output<typeof progress>['state'];

const progressFile = (server: string) => join(server, 'hand-over-check.json');

/** Run by the service, while the application still serves. */
export async function proveFolders(server: string): Promise<void> {
  const { check, phase } = readHandOver(server);
  if (!check || phase !== 'staged') return;
  const { id, folders, sealed } = check;
  const say = (index: number, state: State) => writeJson(progressFile(server), { id, index, state });
  say(-1, 'checking');
  if (!(await canOpen(sealed, server))) return say(-1, 'secrets_unreadable');
  for (const [index, folder] of folders.entries()) {
    say(index, 'checking');
    const state = await checkFolder(folder);
    if (state !== 'ok') return say(index, state);
  }
  say(folders.length, 'ok');
}

/** On a copy of the key file, since the application may be writing its own. */
async function canOpen(sealed: string, server: string): Promise<boolean> {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-keys-'));
  try {
    copyFileSync(join(server, 'secure-storage.json'), join(folder, 'secure-storage.json'));
    const native = await openNative({ dataFolder: folder, applicationName: 'Vuzo' });
    native.secure.decrypt(sealed);
    await native.close();
    return true;
  } catch (error) {
    console.error('[service] the stored secrets cannot be read:', (error as Error).message);
    return false;
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

export async function checkFolder({ path, disk, isWritten }: FolderToProve): Promise<State> {
  try {
    const folder = opendirSync(path);
    folder.readSync();
    folder.closeSync();
    if (disk) await documentsDiskId(join(path, 'files'), disk);
  } catch (error) {
    return error instanceof Refusal ? 'disk_mismatch' : 'folder_unreachable';
  }
  if (!isWritten) return 'ok';
  const attempt = join(path, `${randomUUID()}.tmp`);
  try {
    writeFileSync(attempt, 'Vuzo', { flag: 'wx' });
    rmSync(attempt);
    return 'ok';
  } catch {
    return 'folder_not_writable';
  }
}

/** A network drive that doesn't answer holds the service up for about half a minute. */
const SILENCE_MS = 60_000;

/** Run by the application: null once the service has proved everything. */
export async function awaitFolderCheck(
  server: string,
  isGone: () => Promise<boolean>,
): Promise<HandOverFailure | null> {
  const { id, folders } = readHandOver(server).check!;
  let [index, state]: [number, State] = [-2, 'checking'];
  let end = Date.now() + SILENCE_MS;
  for (let turn = 1; state === 'checking' && Date.now() < end; turn++) {
    await wait(50);
    // It may have ended without a word.
    if (turn % 40 === 0 && (await isGone())) break;
    const read = progress.safeParse(readJsonIfWhole(progressFile(server))).data;
    if (read?.id !== id) continue;
    if (read.index !== index) end = Date.now() + SILENCE_MS;
    [index, state] = [read.index, read.state];
  }
  rmSync(progressFile(server), { force: true });
  if (state === 'ok') return null;
  const at = folders[index];
  if (state === 'secrets_unreadable') return { step: 'profile', errorCode: 'profile_failed', reason: state };
  if (!at) return { step: 'start', errorCode: 'service_silent' };
  const reason = state === 'checking' ? 'folder_unreachable' : state;
  return {
    step: 'profile',
    errorCode: 'profile_failed',
    reason,
    path: at.path,
    doctor: at.owner,
  };
}
