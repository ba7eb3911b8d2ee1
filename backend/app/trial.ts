import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { showsFirstPage } from '#desktop/first-page.ts';
import { openDesktop } from '#desktop/open.ts';
import { getDbPath, heldDoctors, setUserDataFolder } from '../core/data/installation.ts';
import { installFeatures } from '../core/feature.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { endWithParent } from '../core/processes/process.ts';
import { databaseOf } from '../db/doctor-databases.ts';
import { features } from '../features.ts';
import type { TrialMessage } from '../updates/updates.ts';
import { answerWindow } from './app.ts';
import { screensFolder } from './start.ts';

/**
 * Tries this version on copies of the practice's data, on behalf of the one that is in use: it migrates and opens every
 * database, and shows the first page. No feature starts, so it sends nothing and runs no job.
 */
export async function runTrial(dataFolder: string): Promise<void> {
  endWithParent();
  const tell = (message: TrialMessage) =>
    new Promise<void>((sent) => process.send?.(message, undefined, {}, () => sent()));
  try {
    setUserDataFolder(dataFolder);
    let fault: string | undefined;
    const desktop = await openDesktop({
      screens: screensFolder(),
      dataFolder,
      headless: true,
      answer: (window, call, input, ...rest) => {
        if (call === 'report-error') fault = String(Object(input).message);
        return answerWindow(window, call, input, ...rest);
      },
    });
    setDesktop(desktop);
    installFeatures(features);
    for (const doctor of heldDoctors()) {
      // The version in use can't open it either, and left it out.
      if (!existsSync(join(getDbPath(doctor), 'db.db'))) continue;
      databaseOf(doctor);
      await tell({ alive: true });
    }
    await showsFirstPage(desktop.address());
    if (fault) throw new Error(fault);
    await tell({ passed: true });
  } catch (error) {
    await tell({ failed: (error as Error).message });
  }
  process.exit();
}
