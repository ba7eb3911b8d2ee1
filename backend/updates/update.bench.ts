import { execFileSync } from 'node:child_process';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { compare, type Figure, timed } from '../../tools/compare.ts';
import { askProcess } from '../core/process.ts';
import type { updateTasks } from './tasks.child.ts';

const ROUNDS = 5;
/** The longest that a call may wait for the updater. */
const LONGEST_WAIT_MS = 10;

/** A real package is verified and unpacked while the practice works. */
export async function bench(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-update-bench-'));
  try {
    const top = join(import.meta.dirname, '..', '..');
    execFileSync(process.execPath, [join(top, 'tools/package.mjs'), '--out', folder, '--version', '9.9.9']);
    const archive = join(folder, readdirSync(folder).find((name) => name.endsWith('.zip'))!);
    const tasks = askProcess<typeof updateTasks>('updates-tasks', {});
    const into = (name: string) => {
      rmSync(join(folder, name), { recursive: true, force: true });
      return join(folder, name);
    };
    let longestWait = 0;
    const time = await compare(
      'update-verify-and-unpack',
      async () => {
        const target = into('ours');
        let last = performance.now();
        const watch = setInterval(() => {
          longestWait = Math.max(longestWait, performance.now() - last);
          last = performance.now();
        }, 1);
        const duration = await timed(async () => {
          await tasks.sha512(archive);
          await tasks.unpack(archive, '9.9.9', target);
        });
        clearInterval(watch);
        return duration;
      },
      () => {
        const target = into('bare');
        return timed(async () => {
          execFileSync('sha512sum', [archive]);
          execFileSync('unzip', ['-q', archive, '-d', target]);
        });
      },
      ROUNDS,
    );
    const value = Number(longestWait.toFixed(1));
    return [
      time,
      {
        name: 'update-longest-wait-of-a-call',
        value,
        unit: 'ms',
        against: LONGEST_WAIT_MS,
        ratio: value / LONGEST_WAIT_MS,
      },
    ];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
