/*
 * Measures the updater's own checksum and unpacking against `sha512sum` and `unzip`, on a package
 * that it builds first. One figure is the time that the work takes, the other the longest stall of
 * this process's event loop meanwhile. Both variants write to the same target folder, which is
 * emptied before each run.
 */
import { execFile, execFileSync } from 'node:child_process';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { compare, type Figure, timed } from '../../tools/compare.ts';
import { askProcess } from '../core/processes/process.ts';
import type { updateTasks } from './tasks.child.ts';

const ROUNDS = 5;
const run = promisify(execFile);

/** A real package is verified and unpacked while the practice works, against the system's own programs. */
export async function bench(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-update-bench-'));
  try {
    const top = join(import.meta.dirname, '..', '..');
    // The version must be the one given to `unpack` below, which takes only entries under
    // `/versions/9.9.9/`.
    execFileSync(process.execPath, [join(top, 'tools/package.mjs'), '--out', folder, '--version', '9.9.9']);
    const archive = join(folder, readdirSync(folder).find((name) => name.endsWith('.zip'))!);
    const tasks = askProcess<typeof updateTasks>('updates-tasks', {});
    const target = join(folder, 'unpacked');
    const ours = async () => {
      await tasks.sha512(archive);
      await tasks.unpack(archive, '9.9.9', target);
    };
    const bare = async () => {
      await run('sha512sum', [archive]);
      await run('unzip', ['-q', archive, '-d', target]);
    };
    const afresh =
      (measure: (work: () => Promise<void>) => Promise<number>, work: () => Promise<void>) => () => {
        // Removed before the measuring begins, so it doesn't count. Without it `unpack` couldn't
        // rename its finished folder onto the full one, and `unzip` would meet existing files.
        rmSync(target, { recursive: true, force: true });
        return measure(work);
      };
    return [
      await compare('update-verify-and-unpack', afresh(timed, ours), afresh(timed, bare), ROUNDS),
      await compare(
        'update-longest-wait-of-a-call',
        afresh(longestWait, ours),
        afresh(longestWait, bare),
        ROUNDS,
      ),
    ];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** How long a call that arrives at the worst moment waits for this process. */
async function longestWait(work: () => Promise<void>): Promise<number> {
  let longest = 0;
  let last = performance.now();
  // A blocked event loop delays the tick: if something holds it for 40 ms, the gap between two
  // ticks grows to about 40, while an idle loop stays near 1.
  const watch = setInterval(() => {
    longest = Math.max(longest, performance.now() - last);
    last = performance.now();
  }, 1);
  await work();
  clearInterval(watch);
  return longest;
}
