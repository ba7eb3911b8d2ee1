/*
 * Checks what becomes of a new version that ends at once, in a temporary program folder with a
 * fake `node`. `runVersion` must leave it in place, while `watchFirstStart` must remove it.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, it, vi } from 'vitest';
import { runVersion, watchFirstStart } from './first-start.ts';

/**
 * `vi.mock` is moved above the imports, so what its factory uses has to be hoisted too.
 */
const installed = vi.hoisted(() => ({ folder: '' }));
vi.mock('#desktop/program.ts', async (original) => ({
  ...(await original<object>()),
  // A getter, because the folder is only created further down.
  get programFolder() {
    return installed.folder;
  },
  ownEnvironment: () => process.env,
}));
installed.folder = mkdtempSync(join(tmpdir(), 'first-start-'));
afterAll(() => rmSync(installed.folder, { recursive: true }));

it.runIf(process.platform !== 'win32')(
  'takes back what doesn’t start, unless it is a service’s window',
  async () => {
    const version = join(installed.folder, 'versions', '9.0.0');
    mkdirSync(version, { recursive: true });
    // Stands in for the program and ends with code 7, which both expectations look for.
    writeFileSync(join(version, 'node'), '#!/bin/sh\nexit 7\n', { mode: 0o755 });
    writeFileSync(join(installed.folder, 'current'), '9.0.0 8.0.0\n');
    // Throws instead of ending the test run, and so makes the exit code visible.
    vi.spyOn(process, 'exit').mockImplementation((code) => {
      throw new Error(`exit ${code}`);
    });
    vi.spyOn(console, 'error').mockReturnValue();

    await expect(runVersion('9.0.0', [])).rejects.toThrow('exit 7');
    expect(readFileSync(join(installed.folder, 'current'), 'utf8')).toBe('9.0.0 8.0.0\n');
    expect(existsSync(version)).toBe(true);

    expect(await watchFirstStart('9.0.0', installed.folder, [])).toBe('it ended (7)');
    expect(existsSync(version)).toBe(false);
  },
);
