import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

let own: string | undefined;

/**
 * The folder for the temporary profiles of the browsers that this process starts. A browser's end removes its profile,
 * but not after a kill, so those of processes that are gone are removed here.
 */
export function profilesFolder(): string {
  if (own) return own;
  for (const name of readdirSync(tmpdir())) {
    const [, pid] = /^vuzo-profiles-(\d+)-/.exec(name) ?? [];
    if (pid && !isAlive(Number(pid))) remove(join(tmpdir(), name));
  }
  const folder = mkdtempSync(join(tmpdir(), `vuzo-profiles-${process.pid}-`));
  process.on('exit', () => remove(folder));
  own = folder;
  return folder;
}

/** A leftover of somebody else's account stays. */
function remove(folder: string): void {
  try {
    rmSync(folder, { recursive: true, force: true });
  } catch {}
}

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}
