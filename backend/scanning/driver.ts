import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import type { ScanSettings } from '#shared/files/scanner.ts';

export interface ScannerDriver {
  list(): Promise<{ deviceId: string; name: string }[]>;
  capabilities(deviceId: string): Promise<{ feeder: boolean; flatbed: boolean; duplex: boolean }>;
  /** Writes JPEG files into `folder`. Refuses with a scanner error code if no page was taken. */
  scan(request: ScanSettings & { deviceId?: string }, folder: string): Promise<Scan>;
}

export interface Scan {
  paths: string[];
  /** False if a fault or the page limit ended the run, so that sheets may be missing. */
  isComplete: boolean;
}

export interface Outcome {
  /** The exit code, or null if the program didn't start or was ended. */
  code: number | null;
  isTimedOut: boolean;
  stdout: string;
  stderr: string;
}

/** Runs a program without a shell, and never rejects: a failed run may still have scanned pages. */
export const runProgram = (program: string, args: string[], timeout: number): Promise<Outcome> =>
  new Promise((resolve) => {
    execFile(
      program,
      args,
      { timeout, maxBuffer: 64 * 2 ** 20, windowsHide: true },
      (error, stdout, stderr) =>
        resolve({
          code: error ? (typeof error.code === 'number' ? error.code : null) : 0,
          isTimedOut: error?.killed === true,
          stdout,
          stderr: stderr || (error?.message ?? ''),
        }),
    );
  });

/** Returns the JSON output of a successful run as a list. A single object is a list of one. */
export function recordsOf({ code, stdout, stderr }: Outcome): Record<string, unknown>[] {
  if (code !== 0) throw new Error(stderr);
  return [JSON.parse(stdout.trim() || '[]')].flat().filter(Boolean);
}

export function capabilitiesOf(outcome: Outcome) {
  const [{ feeder, flatbed, duplex } = {}] = recordsOf(outcome);
  return { feeder: feeder === true, flatbed: flatbed === true, duplex: duplex === true };
}

export const linesOf = ({ stdout }: Outcome): string[] => stdout.split('\n').map((line) => line.trim());
export const pagesOf = (outcome: Outcome): string[] => linesOf(outcome).filter((line) => existsSync(line));
export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');
