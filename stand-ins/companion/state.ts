import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** The states of a Windows service. */
export const STOPPED = 1;
export const STOP_PENDING = 3;
export const RUNNING = 4;

export interface Registration {
  account: string;
  /** The folder of the package, or the main file of a build. */
  app: string;
  data: string;
}

/** The running service. */
export interface Host {
  pid: number;
  state: number;
  /** The process of the back end. */
  backEnd?: number;
}

export function stateFile(name: string): string {
  const folder = process.env.VUZO_COMPANION_STATE;
  if (!folder) throw new Error('VUZO_COMPANION_STATE names no folder');
  mkdirSync(folder, { recursive: true });
  return join(folder, name);
}

export function readState<State>(name: string): State | null {
  try {
    return JSON.parse(readFileSync(stateFile(name), 'utf8'));
  } catch (error) {
    if (Object(error).code === 'ENOENT') return null;
    throw error;
  }
}

/** At once, since other processes read it at any moment. */
export function writeState(name: string, state: unknown): void {
  const file = stateFile(name);
  writeFileSync(`${file}.${process.pid}`, JSON.stringify(state));
  renameSync(`${file}.${process.pid}`, file);
}

export function removeState(...names: string[]): void {
  for (const name of names) rmSync(stateFile(name), { force: true });
}

export function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
