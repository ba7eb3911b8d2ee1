/*
 * Lets the settings window read and replace the watched folders, start a round at once, and ask
 * whether the last round had problems. Saving goes in a fixed order: check the folders if this
 * runs as a service, write the rows, then ask for a round, which thus reads the new rows. A
 * refusal in the check leaves the old setting as it was.
 */
import { readdir } from 'node:fs/promises';
import { listOf } from '../../core/calls/fields.ts';
import { requireAnswer } from '../../core/files/disk-answers.ts';
import { operation } from '../../core/operation.ts';
import { isService } from '../../core/processes/service-mode.ts';
import { refuse } from '../../core/refusal.ts';
import { doctorsOfThisComputer } from '../../labs/labs.ts';
import { getImagingFolders, type ImagingFolder, imagingFolder, setImagingFolders } from './settings.ts';
import { watcherRounds } from './watcher.ts';

const needs = 'settings.access';

/** The folders of this computer's imaging programs. A client answers them itself. */
export const folderOperations = {
  'get-imaging-folders': operation('computer', {
    needs,
    reads: ['installation', 'imaging-folders'],
    run: () => ({
      rows: getImagingFolders().rows,
      doctors: doctorsOfThisComputer(),
      last: watcherRounds.last,
    }),
  }),

  'set-imaging-folders': operation('computer', {
    needs,
    input: { rows: listOf(imagingFolder, 200) },
    paths: [['rows', '*', 'path']],
    async run({ rows }) {
      if (isService()) await checkFolders(rows);
      // Only rows is passed, so the stored moved list survives and folders that were removed here
      // aren't taken over again.
      setImagingFolders({ rows });
      watcherRounds.startSoon();
    },
  }),

  'collect-images-now': operation('computer', {
    needs,
    run() {
      watcherRounds.startSoon();
      return { success: true };
    },
  }),

  'is-image-watcher-failing': operation('computer', {
    needs: 'start-page',
    reads: 'imaging-folders',
    run: () => Boolean(watcherRounds.last?.problems.length),
  }),
};

/** What the person sees in a folder may be closed to the service's account. */
async function checkFolders(rows: readonly ImagingFolder[]): Promise<void> {
  for (const { active, path } of rows) {
    // An inactive row may be saved with an empty or unreachable path.
    if (!active) continue;
    // Stands before the try, or the catch would turn this refusal into imaging_folder_unreadable.
    if (!path.trim()) refuse('imaging_folder_required');
    try {
      await requireAnswer(path);
      await readdir(path);
    } catch {
      refuse('imaging_folder_unreadable', { path });
    }
  }
}
