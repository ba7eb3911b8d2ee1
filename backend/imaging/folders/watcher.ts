/*
 * Looks for new images in a separate process and files what it finds through the inbox operations.
 * Each round first takes over older settings, then picks the usable folders and hands them to the
 * child together with taker, through which the child asks for known keys and delivers images. The
 * database work thus stays in this process, and the child can be ended by the timeout or the
 * signal.
 */
import { createReadStream } from 'node:fs';
import { userDataFile } from '../../core/data/installation.ts';
import { announce } from '../../core/events.ts';
import { askProcess } from '../../core/processes/process.ts';
import { type Problem, Rounds } from '../../core/processes/rounds.ts';
import { doctorsOfThisComputer, runAsCollector } from '../../labs/labs.ts';
import { inboxOperations } from '../inbox/operations.ts';
import type { ImageTaker } from './collect-images.ts';
import { moveImagingFoldersToThisComputer } from './older-settings.ts';
import { getImagingFolders } from './settings.ts';
import type { watcherTasks } from './watcher.child.ts';

/** A network folder can hang for ever, and only a process can be killed for that. */
const TIMEOUT_MS = 10 * 60_000;

/** Every minute, and after a change of the settings: looks for new images in the folders of this computer's programs. */
export const watcherRounds = new Rounds('external_scan_worker', collect, () =>
  announce('imaging-folders', null),
);

function collect(signal: AbortSignal): Promise<Problem[]> | null {
  const doctors = doctorsOfThisComputer();
  // Must come before the folders are read, so that rows taken over now are watched in this very
  // round.
  moveImagingFoldersToThisComputer(doctors);
  // Rows still being edited, with no type or a blank path, are skipped, as are those of doctors
  // who aren't on this computer.
  const folders = getImagingFolders().rows.filter(
    ({ doctor, type, path, active }) =>
      active && type && path.trim() && doctors.some((code) => code === doctor),
  );
  if (!folders.length) return null;
  const round = { folders, workFolder: userDataFile('imaging-watcher'), session: watcherRounds.session };
  const watcher = askProcess<typeof watcherTasks>('imaging-watcher', { timeoutMs: TIMEOUT_MS, signal });
  return watcher.collectImages(round, taker);
}

const taker: ImageTaker = {
  knownKeys: (doctor) => runAsCollector(inboxOperations['get-external-scan-keys'], {}, doctor),
  async deliver(doctor, fields, spoolPath) {
    // A stream error without a listener would end the whole process. The stream is destroyed in
    // any case, so a refused delivery doesn't leave the spool file open.
    const upload = createReadStream(spoolPath).on('error', () => {});
    await runAsCollector(inboxOperations['save-external-scan'], fields, doctor, { upload }).finally(() =>
      upload.destroy(),
    );
  },
};
