import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { programFolder, readCurrentVersion } from '#desktop/program.ts';
import { heldDoctors } from '../core/data/installation.ts';
import { foldersIn } from '../core/files/files.ts';
import { isServiceClient } from '../core/processes/service-mode.ts';
import { version } from '../core/processes/version.ts';
import { Refusal } from '../core/refusal.ts';
import { databaseOf } from '../db/doctor-databases.ts';
import { type StartMessage, setCurrentVersion, versionFolder } from './first-start.ts';

/** By then the system has written the new version's files to the disk: a power cut can't empty them any more. */
const FLUSHED_MS = 60_000;
const PATIENCE_MS = 185_000;

/**
 * Called before anything shows. On the first start after an update it opens every database, and throws if one could
 * not be migrated: the earlier version then takes over.
 */
export function checkFirstStart(): void {
  if (!earlierVersion()) return;
  for (const doctor of heldDoctors()) {
    try {
      databaseOf(doctor);
    } catch (error) {
      // What is missing or damaged is so for both versions.
      if (!(error instanceof Refusal) || error.code === 'database_not_prepared') throw error;
    }
    tell('opens-data');
  }
}

/** Called at the end of a start. After an update it tells the earlier version that all is well, and later makes this one final. */
export function confirmFirstStart(): void {
  const earlier = earlierVersion();
  // The practice's server decides, not its windows.
  if (!earlier || isServiceClient()) return;
  tell('started');
  setTimeout(() => {
    setCurrentVersion(version);
    void removeOtherVersions([version, earlier]);
  }, FLUSHED_MS).unref();
}

/**
 * Resolves once no earlier version can take over any more, and to false if that takes too long. A service that started
 * before would be watched as the update's first start, and its failure would take the update back.
 */
export async function isUpdateSettled(): Promise<boolean> {
  for (const end = performance.now() + PATIENCE_MS; earlierVersion(); await wait(500))
    if (performance.now() > end) return false;
  return true;
}

/** The version that was installed before, while this one hasn't proved itself. */
function earlierVersion(): string | undefined {
  const current = programFolder ? readCurrentVersion(programFolder) : undefined;
  return current?.version === version ? current.earlier : undefined;
}

function tell(message: StartMessage): void {
  if (process.connected) process.send?.(message, undefined, {}, () => {});
}

/** Keeps the earlier one for the case that a later start fails. */
async function removeOtherVersions(kept: string[]): Promise<void> {
  for (const folder of foldersIn(join(programFolder!, 'versions'))) {
    if (kept.includes(folder)) continue;
    await rm(versionFolder(folder), { recursive: true, force: true }).catch((error) =>
      console.warn(`[updates] ${folder} was not removed:`, error.message),
    );
  }
}
