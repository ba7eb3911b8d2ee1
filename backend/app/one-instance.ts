import { createHash } from 'node:crypto';
import { rmSync } from 'node:fs';
import { connect, createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';

/**
 * One back end per data folder. The first one listens at an address made from the folder; a second start
 * finds it there, asks it to show its window and ends. Answers nothing when another one runs.
 */
export async function beTheOnlyOne(dataFolder: string, show: () => void): Promise<Server | null> {
  const address = addressOf(dataFolder);
  for (let attempt = 0; attempt < 3; attempt++) {
    const server = await listen(address, show);
    if (server) return server;
    if (await askToShow(address)) return null;
    // Whoever listened here was killed and left the name behind.
    if (process.platform !== 'win32') rmSync(address, { force: true });
  }
  throw new Error(`The data folder ${dataFolder} is held by a program that does not answer.`);
}

function addressOf(dataFolder: string): string {
  const name = `vuzo-${createHash('sha256').update(resolve(dataFolder)).digest('hex').slice(0, 24)}`;
  return process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : join(tmpdir(), `${name}.sock`);
}

function listen(address: string, show: () => void): Promise<Server | null> {
  return new Promise((settle, fail) => {
    const server = createServer((caller) => {
      caller.on('error', () => {});
      caller.end('shown');
      show();
    });
    server.once('error', (error: NodeJS.ErrnoException) =>
      error.code === 'EADDRINUSE' ? settle(null) : fail(error),
    );
    server.listen(address, () => settle(server));
  });
}

function askToShow(address: string): Promise<boolean> {
  return new Promise((settle) => {
    const caller = connect(address);
    caller.setTimeout(5000, () => caller.destroy());
    caller.on('data', () => settle(true));
    caller.on('error', () => settle(false));
    caller.on('close', () => settle(false));
  });
}
