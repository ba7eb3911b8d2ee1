import { appendFileSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { addDays, localDay, localMoment } from '#shared/dates.ts';
import { userDataFile } from '../../core/data/installation.ts';

const KEPT_DAYS = 30;
const LARGEST_BYTES = 5 * 1024 ** 2;

/**
 * Writes each decision about an image to the day's log, so that a missing one can be explained later. It names patients,
 * so it goes to the console as "info", which the general log leaves out.
 */
export function logImaging(text: string): void {
  console.info('[external-scan]', text);
  const today = localDay();
  const folder = userDataFile('external-scan-log');
  const path = join(folder, `${today}.log`);
  try {
    const size = statSync(path, { throwIfNoEntry: false })?.size;
    if (size === undefined) {
      mkdirSync(folder, { recursive: true });
      const oldest = addDays(today, -KEPT_DAYS);
      for (const name of readdirSync(folder)) if (name < oldest) rmSync(join(folder, name), { force: true });
    }
    if ((size ?? 0) < LARGEST_BYTES)
      appendFileSync(path, `${localMoment()} [main] ${text}\n`, { mode: 0o600 });
  } catch (error) {
    console.error('[external-scan] cannot write the log file:', error);
  }
}
