import { execFile } from 'node:child_process';
import { join } from 'node:path';

export interface Outcome {
  /** The exit code, or null if the program didn't start or was ended. */
  code: number | null;
  isMissing: boolean;
  isTimedOut: boolean;
  stdout: string;
  stderr: string;
}

/** Runs a program without a shell, and never rejects: a failed run may have done part of its work. */
export const runProgram = (
  program: string,
  args: readonly string[],
  timeout: number,
  env: Record<string, string> = {},
): Promise<Outcome> =>
  new Promise((resolve) => {
    execFile(
      program,
      args,
      { timeout, env: { ...process.env, ...env }, maxBuffer: 64 * 2 ** 20, windowsHide: true },
      (error, stdout, stderr) => {
        const isTimedOut = error?.killed === true;
        const problem = isTimedOut ? `timed out after ${timeout} ms` : (error?.message ?? '');
        resolve({
          code: error ? (typeof error.code === 'number' ? error.code : null) : 0,
          isMissing: error?.code === 'ENOENT',
          isTimedOut,
          stdout,
          stderr: stderr || problem,
        });
      },
    );
  });

/** Returns what a successful run has written. */
export function outputOf({ code, stdout, stderr }: Outcome): string {
  if (code !== 0) throw new Error(stderr.trim());
  return stdout.trim();
}

/** Returns the JSON output of a successful run as a list. A single object is a list of one. */
export const recordsOf = (outcome: Outcome): Record<string, unknown>[] =>
  [JSON.parse(outputOf(outcome) || '[]')].flat().filter(Boolean);

interface PowerShellOptions {
  timeoutMs: number;
  /** 32 for what only 32-bit programs can load, such as old device drivers. */
  bitness?: 32 | 64;
  /** Windows and most COM components need a single-threaded apartment. */
  isSingleThreaded?: boolean;
}

/** Runs a script in the PowerShell that Windows brings along. Values enter it by `literal`. */
export function runPowerShell(
  script: string,
  { timeoutMs, bitness = 64, isSingleThreaded = false }: PowerShellOptions,
): Promise<Outcome> {
  const windows = process.env.SystemRoot ?? 'C:\\Windows';
  const program =
    bitness === 32
      ? join(windows, 'SysWOW64', 'WindowsPowerShell', 'v1.0', 'powershell.exe')
      : 'powershell.exe';
  const options = ['-NoProfile', '-NonInteractive', ...(isSingleThreaded ? ['-STA'] : [])];
  // Without the output format, the errors of an encoded script come as XML.
  options.push('-ExecutionPolicy', 'Bypass', '-OutputFormat', 'Text', '-EncodedCommand');
  const encoded = Buffer.from(PRELUDE + script, 'utf16le').toString('base64');
  return runProgram(program, [...options, encoded], timeoutMs);
}

const PRELUDE = `$ProgressPreference='SilentlyContinue';$ErrorActionPreference='Stop';\r
[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false\r
`;

/** Writes a text as a literal of PowerShell, which also ends one at a typographic quote. */
export const literal = (text: string): string => `'${text.replace(/['\u2018-\u201b]/g, '$&$&')}'`;
