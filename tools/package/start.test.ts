/*
 * Runs the macOS start script against a made-up application in a temporary home and checks which
 * version it starts. Each version's `node` is a small shell script that prints its arguments,
 * which `start` returns as a list. The steps of the test build on one another, because the copy
 * under Application Support outlives each new `install`.
 */
import { execFileSync } from 'node:child_process';
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, it } from 'vitest';

/**
 * The accent and the spaces make the test fail if the script doesn't quote its paths.
 */
const home = mkdtempSync(join(tmpdir(), 'été mac-'));
const contents = join(home, 'Applications', 'Vuzo.app', 'Contents');
const copy = join(home, 'Library', 'Application Support', 'Vuzo program');
afterAll(() => rmSync(home, { recursive: true }));

/** A version whose Node.js only tells its options. */
function addVersion(folder: string, version: string): void {
  mkdirSync(join(folder, 'versions', version), { recursive: true });
  writeFileSync(join(folder, 'versions', version, 'node'), '#!/bin/sh\nprintf "%s\\n" "$@"\n', {
    mode: 0o755,
  });
}

/** Replaces the application, as somebody does who installs it by hand. */
function install(version: string): void {
  rmSync(contents, { recursive: true, force: true });
  addVersion(contents, version);
  writeFileSync(join(contents, 'current'), `${version}\n`);
  mkdirSync(join(contents, 'MacOS'));
  cpSync(join(import.meta.dirname, 'start.sh'), join(contents, 'MacOS', 'vuzo'));
}

const start = (script: string) =>
  execFileSync('sh', [script, '--demo'], { env: { ...process.env, HOME: home }, encoding: 'utf8' })
    .trim()
    .split('\n')
    .slice(1);
const mainOf = (version: string) => join(copy, 'versions', version, 'dist/backend/main.mjs');

it.runIf(process.platform !== 'win32')('runs and updates a copy outside of a signed application', () => {
  const script = join(contents, 'MacOS', 'vuzo');
  install('1.9.0');
  expect(start(script)).toEqual([mainOf('1.9.0'), '--demo']);

  addVersion(copy, '1.9.1');
  // With two versions in `current`, the second is started and told of the first by
  // `--after-update`.
  writeFileSync(join(copy, 'current'), '1.9.1 1.9.0\n');
  // The application restarts itself through the copy.
  expect(start(join(copy, 'MacOS', 'vuzo'))).toEqual([mainOf('1.9.0'), '--after-update', '1.9.1', '--demo']);
  writeFileSync(join(copy, 'current'), '1.9.1\n');
  expect(start(script)).toEqual([mainOf('1.9.1'), '--demo']);
  expect(readFileSync(join(contents, 'current'), 'utf8')).toBe('1.9.0\n');

  // Versions compare by number: as text, 1.10.0 would come before 1.9.1. Installing 1.9.0
  // afterwards doesn't take the copy back.
  install('1.10.0');
  expect(start(script)).toEqual([mainOf('1.10.0'), '--demo']);
  install('1.9.0');
  expect(start(script)).toEqual([mainOf('1.10.0'), '--demo']);
});
