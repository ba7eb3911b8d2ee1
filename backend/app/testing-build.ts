import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'vite';
import { onTestFinished } from 'vitest';

const top = join(import.meta.dirname, '../..');

/** Builds the back end for tests that kill it, and returns the program's path. */
export async function buildProcess(): Promise<string> {
  mkdirSync(join(top, '.data'), { recursive: true });
  const outDir = mkdtempSync(join(top, '.data', 'process-'));
  onTestFinished(() => rmSync(outDir, { recursive: true }));
  const entry = join(import.meta.dirname, 'testing-process.ts');
  await build({ configFile: false, root: top, logLevel: 'error', build: { ssr: entry, outDir } });
  return join(outDir, 'testing-process.js');
}
