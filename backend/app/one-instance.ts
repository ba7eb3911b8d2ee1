import { mkdirSync, realpathSync, rmSync } from 'node:fs';
import { connect, createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { DATA_HELD } from '#desktop/program.ts';
import { sha256Hex } from '../core/data/sha256.ts';
import { Connection } from '../core/data/sqlite.ts';

export interface InstanceLock {
  /** The data folder that it holds. */
  folder: string;
  /** Marks this back end as shutting down: a new start waits for it to exit, then takes over. */
  leave(): void;
  release(): void;
}

/** The longest that a shutdown may take. */
const PATIENCE = 20_000;

/**
 * Allows one back end per data folder. The first holds a lock, which the system releases if the process is killed. A
 * second start asks the first to show its window, prints the outcome, and gets no lock. Which folder is due can change
 * until the lock is held.
 */
export async function acquireInstanceLock(
  dueFolder: () => string,
  show: () => string,
): Promise<InstanceLock | null> {
  for (const end = Date.now() + PATIENCE; Date.now() < end; await wait(200)) {
    const dataFolder = dueFolder();
    mkdirSync(dataFolder, { recursive: true });
    const folder = realpathSync.native(dataFolder);
    const address = addressOf(folder);
    const lock = takeLock(join(folder, 'running.lock'));
    if (lock && dueFolder() !== dataFolder) lock.close();
    else if (lock) {
      // Remove the socket file that a killed process left behind.
      if (process.platform !== 'win32') rmSync(address, { force: true });
      const server = await listen(address, show);
      return { folder: dataFolder, leave: () => server.close(), release: () => lock.close() };
    }
    const outcome = await askToShow(address);
    if (outcome) {
      console.log(`Vuzo already runs on this data folder; ${outcome}.`);
      return null;
    }
  }
  const message = `The data folder ${dueFolder()} is held by a program that does not answer.`;
  throw Object.assign(new Error(message), { exitCode: DATA_HELD });
}

/** For the service, which has no window to show. Waits while its turn may still come, and returns null if it won't. */
export async function waitForInstanceLock(
  folder: string,
  turn: () => 'now' | 'later' | 'never',
): Promise<InstanceLock | null> {
  for (; turn() !== 'never'; await wait(25)) {
    const lock = turn() === 'now' ? takeLock(join(folder, 'running.lock')) : null;
    if (lock && turn() === 'now') return { folder, leave: () => {}, release: () => lock.close() };
    lock?.close();
  }
  return null;
}

/** Locks an empty SQLite file: such a lock is portable, and a killed process never leaves it behind. */
function takeLock(file: string): Connection | null {
  let lock: Connection | undefined;
  try {
    lock = new Connection(file, { create: true, timeout: 0, unsafe: true });
    lock.exec('PRAGMA journal_mode = OFF; BEGIN EXCLUSIVE');
    return lock;
  } catch (error) {
    lock?.close();
    const { code, message } = error as Error & { code?: string };
    if (code === 'SQLITE_BUSY') return null;
    throw new Error(`Vuzo cannot write to its data folder: ${file}: ${message}`, { cause: error });
  }
}

function addressOf(folder: string): string {
  const name = `vuzo-${sha256Hex(folder).slice(0, 24)}`;
  return process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : join(tmpdir(), `${name}.sock`);
}

function listen(address: string, show: () => string): Promise<Server> {
  return new Promise((settle, fail) => {
    const server = createServer((caller) => {
      caller.on('error', () => {});
      caller.end(show());
    });
    server.once('error', fail);
    server.listen(address, () => settle(server));
  });
}

function askToShow(address: string): Promise<string | null> {
  return new Promise((settle) => {
    const caller = connect(address);
    caller.setTimeout(5000, () => caller.destroy());
    caller.on('data', (outcome) => settle(String(outcome)));
    caller.on('error', () => settle(null));
    caller.on('close', () => settle(null));
  });
}
