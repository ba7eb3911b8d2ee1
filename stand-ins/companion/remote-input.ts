/*
 * Listens on a named pipe on Windows or a socket path elsewhere, greets whoever connects, and
 * appends the received bytes unparsed to a state file. The process ends as soon as a connection
 * closes.
 */
import { appendFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { stateFile } from './state.ts';

/** Moves nothing: notes each event in "input.jsonl", until the back end hangs up. */
export function noteInput(id: string): void {
  process.stdout.write('started\n');
  const name = `vendaliss-input-${id}`;
  const pipe = process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : join(tmpdir(), name);
  createServer((socket) => {
    socket.write('ready\n');
    socket.on('data', (lines) => appendFileSync(stateFile('input.jsonl'), lines));
    socket.on('error', () => {});
    socket.on('close', () => process.exit());
  }).listen(pipe);
}
