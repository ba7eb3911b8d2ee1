import { spawnSync } from 'node:child_process';
import { join } from 'node:path';

/** Workers, child processes and journeys run from `dist/`, so that a test run starts by building what has changed. */
export function setup(): void {
  const { status } = spawnSync(process.execPath, [join(import.meta.dirname, 'build.mjs')], {
    // Under the test runner's own setting, React's development version would get into the build.
    env: { ...process.env, NODE_ENV: 'production' },
    // The standard output belongs to the reporter.
    stdio: ['ignore', 2, 2],
  });
  if (status !== 0) throw new Error('The tests have not started, because the build failed; see above.');
}
