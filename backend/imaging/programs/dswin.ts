/*
 * Brings the practice program to the front, or starts it if it isn't running, and probes its state
 * for a path that is given. Both ways ask the desktop for the window first, by the file name of
 * the program alone. A path learned from a running program is stored, so that a later start can
 * use it.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { win32 } from 'node:path';
import { dswinSearchText, type ImagingLinkResult } from '#shared/imaging/programs.ts';
import { isThere } from '../../core/files/disk-answers.ts';
import { desktop } from '../../core/processes/desktop.ts';
import { changeProgram, getImagingLinkConfig } from './config.ts';
import type { ImagingPatient } from './patient.ts';
import { failed } from './vdds.ts';

const STANDARD_PATH = 'C:\\TDAMP\\DS\\DSWIN.EXE';

/** Finds the program's window, and brings it to the front if asked. Null where the system can't tell. */
async function findWindow(exePath: string, raise: boolean) {
  // Null means that there is no answer, which differs from an answer that the program isn't
  // running.
  if (process.platform !== 'win32') return null;
  const name = win32.basename(exePath) || win32.basename(STANDARD_PATH);
  return desktop()
    .system.findProgram({ name, raise })
    .catch((error) => {
      console.warn(`[imaging-link] the window of ${name} can't be found:`, error.message);
      return null;
    });
}

export async function probeDswin(given: string) {
  const exePath = given.trim() || STANDARD_PATH;
  const found = await findWindow(given.trim(), false);
  return {
    canFindWindows: found !== null,
    running: found?.running ?? false,
    runningExePath: found?.exePath ?? null,
    exePath,
    exeExists: await isThere(exePath),
  };
}

/** DS-Win takes no patient. It comes to the front, and the search text waits on the clipboard. */
export async function openDswin({ surname, name }: ImagingPatient): Promise<ImagingLinkResult> {
  if (!dswinSearchText(surname, name)) return failed('no-name');
  const { exePath } = getImagingLinkConfig().programs.dswin;
  const found = await findWindow(exePath, true);
  // Without an answer nothing is started, since the program may be running already.
  if (!found) return { ok: true, state: 'not-focused' };
  if (found.running) {
    // Only fills an empty setting; a path that was entered is kept.
    if (found.exePath && !exePath) changeProgram('dswin', { exePath: found.exePath });
    return { ok: true, state: !found.found ? 'hidden' : found.focused ? 'focused' : 'not-focused' };
  }
  const path = exePath || STANDARD_PATH;
  if (!(await isThere(path))) return failed('dswin-not-found', path);
  try {
    const started = spawn(path, { cwd: win32.dirname(path), detached: true, stdio: 'ignore' });
    // spawn reports a failed start as an event and not by throwing. Waiting here turns that event
    // into a rejection, which the catch below answers.
    await once(started, 'spawn');
    started.unref();
    return { ok: true, state: 'started' };
  } catch (error) {
    return failed('dswin-start-failed', (error as Error).message);
  }
}
