import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { resourcesFolder } from '../files/resources.ts';

export const COMPANION = 'zuv-winhelper.exe';

/**
 * Its exit code when the person declines the administrator prompt: Windows' number for a cancelled operation. Other
 * systems, where only a stand-in runs, cut exit codes to eight bits.
 */
export const DECLINED: number = process.platform === 'win32' ? 1223 : 1223 & 255;

export interface CompanionAnswer {
  /** The exit code, or null if it didn't start or was ended. */
  code: number | null;
  isTimedOut: boolean;
  output: Buffer;
  errors: string;
}

/**
 * Runs one command of the companion: the small program of ours that does on Windows what needs administrator rights,
 * another account or the service manager. Secrets reach it through its input only. Returns null if it isn't installed,
 * and never rejects.
 */
export async function companion(
  command: readonly string[],
  input: string | Uint8Array | null,
  timeoutMs: number,
): Promise<CompanionAnswer | null> {
  const child = startCompanion(command);
  if (!child) return null;
  const output: Buffer[] = [];
  let errors = '';
  let isTimedOut = false;
  child.stdout?.on('data', (piece: Buffer) => output.push(piece));
  child.stderr?.on('data', (piece: Buffer) => (errors += piece));
  // It may end without having read everything.
  child.stdin?.on('error', () => undefined);
  child.stdin?.end(input ?? undefined);
  const timer = setTimeout(() => {
    isTimedOut = true;
    child.kill('SIGKILL');
  }, timeoutMs);
  const code = await new Promise<number | null>((resolve) => {
    child.once('error', (error) => {
      errors ||= error.message;
      resolve(null);
    });
    child.once('close', resolve);
  });
  clearTimeout(timer);
  return { code, isTimedOut, output: Buffer.concat(output), errors };
}

/** For a command that goes on while its output is read. */
export function startCompanion(command: readonly string[]): ChildProcess | null {
  const program = companionProgram();
  if (!program) return null;
  // A stand-in is a script for Node.js.
  const isScript = /\.(ts|mjs)$/.test(program);
  const [file, args] = isScript ? [process.execPath, [program, ...command]] : [program, command];
  return spawn(file, args, { windowsHide: true, stdio: 'pipe' });
}

/** It lies beside the versions of the application, since it outlives each of them. `VUZO_COMPANION` names another one. */
export function companionProgram(): string | null {
  if (process.env.VUZO_COMPANION) return process.env.VUZO_COMPANION;
  for (let folder = resourcesFolder; folder !== dirname(folder); folder = dirname(folder))
    if (existsSync(join(folder, COMPANION))) return join(folder, COMPANION);
  return null;
}
