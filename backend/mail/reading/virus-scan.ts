/*
 * Writes the file into a new temporary folder, has it scanned there and derives the outcome from
 * the exit code and from whether the file still exists. Once the folder is made, a failure to
 * write counts as a threat, and the folder is removed in every case.
 */
import { execFile } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';

type Outcome = 'clean' | 'threat' | 'unavailable';

/** Asks Windows Defender. A file that it removes at once, or can't finish scanning, counts as a threat. */
export async function scanWithDefender(name: string, bytes: Buffer): Promise<Outcome> {
  const scanner = join(process.env.ProgramFiles ?? 'C:\\Program Files', 'Windows Defender', 'MpCmdRun.exe');
  if (process.platform !== 'win32' || !existsSync(scanner)) return 'unavailable';
  const folder = await mkdtemp(join(tmpdir(), 'zuv-mail-scan-'));
  // Only the extension is taken from the given name, so the rest can't lead the path elsewhere.
  const path = join(folder, `scan-${randomUUID()}${extname(name)}`);
  try {
    await writeFile(path, bytes);
    return await new Promise<Outcome>((resolve) => {
      const options = ['-Scan', '-ScanType', '3', '-File', path, '-DisableRemediation'];
      execFile(scanner, options, { timeout: 60_000, windowsHide: true }, (error) => {
        // This comes first because a file that has disappeared is a threat even if the scanner
        // reports no error.
        if (error?.code === 2 || error?.killed || !existsSync(path)) resolve('threat');
        else resolve(error ? 'unavailable' : 'clean');
      });
    });
  } catch {
    return 'threat';
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}
