import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'vite';
import { onTestFinished } from 'vitest';

const top = join(import.meta.dirname, '../..');

/** Builds the back end, or another program, for tests that kill it, and returns the program's path. */
export async function buildProcess(entry = join(import.meta.dirname, 'testing-process.ts')): Promise<string> {
  mkdirSync(join(top, '.data'), { recursive: true });
  const outDir = mkdtempSync(join(top, '.data', 'process-'));
  onTestFinished(() => rmSync(outDir, { recursive: true }));
  await build({ configFile: false, root: top, logLevel: 'error', build: { ssr: entry, outDir } });
  return join(outDir, 'testing-process.js');
}

/** Starts the built back end on a test practice's folder, for a test that kills it. Resolves once it is ready. */
export async function startBackEnd(program: string, folder: string) {
  const backEnd = spawn(process.execPath, [program, folder, '10000001'], {
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  // A kill breaks the pipe under the calls that haven't been read.
  backEnd.stdin.on('error', () => {});
  await once(backEnd.stdout, 'data');
  return backEnd;
}
