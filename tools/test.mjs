// npm test: sets up what is missing, then formatting, types, walls, unit tests and journeys.
import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { needBrowser, setUp, top, wantTestTools } from './setup.mjs';

setUp();
const { buildAll } = await import('./build.mjs');

const bin = (name) => join(top, 'node_modules', name);
run('format and lint', bin('@biomejs/biome/bin/biome'), 'check', '.');
run('types', bin('typescript/bin/tsc'));
run('walls', join(top, 'tools', 'walls.mjs'));
run('translations', join(top, 'tools', 'translations.mjs'));
run('unused code', bin('knip/bin/knip.js'), '--reporter', 'compact');
await buildAll();
await needBrowser();
await wantTestTools();
run('tests', bin('vitest/vitest.mjs'), 'run', ...process.argv.slice(2));

function run(what, script, ...options) {
  const started = performance.now();
  const { status } = spawnSync(process.execPath, [script, ...options], { cwd: top, stdio: 'inherit' });
  console.log(`${status === 0 ? '✓' : '✗'} ${what} (${((performance.now() - started) / 1000).toFixed(1)} s)`);
  if (status !== 0) process.exit(1);
}
