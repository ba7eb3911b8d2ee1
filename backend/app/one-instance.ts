import { createHash } from 'node:crypto';
import { realpathSync, rmSync } from 'node:fs';
import { connect, createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import Sqlite from 'better-sqlite3';

export interface InstanceLock {
  /** This back end is ending: whoever starts now waits for its end, and takes over. */
  leave(): void;
  release(): void;
}

/** As long as a back end takes to end, at the most. */
const PATIENCE = 20_000;

/**
 * One back end per data folder. The first one holds a lock there, which the system takes back from a killed process,
 * and listens. A second start asks it to show its window, says what came of it, and ends: it is answered nothing.
 */
export async function acquireInstanceLock(
  dataFolder: string,
  show: () => string,
): Promise<InstanceLock | null> {
  const folder = realpathSync.native(dataFolder);
  const address = addressOf(folder);
  for (const end = Date.now() + PATIENCE; Date.now() < end; await wait(200)) {
    const lock = takeLock(join(folder, 'running.lock'));
    if (lock) {
      // Whoever listened here was killed and left the name behind.
      if (process.platform !== 'win32') rmSync(address, { force: true });
      const server = await listen(address, show);
      return { leave: () => server.close(), release: () => lock.close() };
    }
    const outcome = await askToShow(address);
    if (outcome) {
      console.log(`Vuzo already runs on this data folder; ${outcome}.`);
      return null;
    }
  }
  throw new Error(`The data folder ${dataFolder} is held by a program that does not answer.`);
}

/** The lock of an empty database: the one kind that every system knows and no killed process leaves behind. */
function takeLock(file: string): Sqlite.Database | null {
  let lock: Sqlite.Database | undefined;
  try {
    lock = new Sqlite(file, { timeout: 0 });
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
  const name = `vuzo-${createHash('sha256').update(folder).digest('hex').slice(0, 24)}`;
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
