// npm test: sets up what is missing, then formatting, types, walls, unit tests and journeys.
import { spawnSync } from 'node:child_process';
import { appendFileSync, existsSync, mkdirSync, mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { needBrowser, setUp, top, wantTestTools } from './setup.mjs';

await setUp();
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

const vitest = bin('vitest/vitest.mjs');
const list = join(mkdtempSync(join(tmpdir(), 'vuzo-')), 'failed-tests.json');
process.env.VUZO_FAILED_TESTS = list;
if (!passes('tests', vitest, 'run', ...process.argv.slice(2))) {
  const again = journeysToRepeat();
  const files = Object.keys(again);
  if (!files.length) process.exit(1);
  console.log(`Once more, alone: ${files.join(', ')}`);
  run('second run', vitest, 'run', '--project', 'journeys', '--no-file-parallelism', ...files);
  noteRepeated(again);
}

/**
 * On a busy machine, a journey can fail by its timing. Many failures, or one elsewhere, have another reason. Returns
 * the names of the failed tests by file.
 */
function journeysToRepeat() {
  if (!existsSync(list)) return {};
  const failed = Object.entries(JSON.parse(readFileSync(list, 'utf8')));
  const journeys = failed.map(([file, tests]) => [relative(top, file), tests]);
  const isTiming = journeys.length <= 6 && journeys.every(([file]) => dirname(file) === 'tests');
  return isTiming ? Object.fromEntries(journeys) : {};
}

/** A journey that needs its second run again and again has a fault of its own, so their names are collected. */
function noteRepeated(journeys) {
  const names = Object.entries(journeys).flatMap(([file, tests]) =>
    (tests.length ? tests : ['an error outside its tests']).map((test) => `${file}: ${test}`),
  );
  const log = join(top, '.data', 'repeated-journeys.txt');
  mkdirSync(dirname(log), { recursive: true });
  appendFileSync(log, names.map((name) => `${new Date().toISOString()} ${name}\n`).join(''));
  console.log(`Passed only in a second run, see ${relative(top, log)}:\n  ${names.join('\n  ')}`);
}

function run(...step) {
  if (!passes(...step)) process.exit(1);
}

function passes(what, script, ...options) {
  const started = performance.now();
  const { status } = spawnSync(process.execPath, [script, ...options], { cwd: top, stdio: 'inherit' });
  console.log(`${status === 0 ? '✓' : '✗'} ${what} (${((performance.now() - started) / 1000).toFixed(1)} s)`);
  return status === 0;
}
