import { spawn } from 'node:child_process';
import type { Readable } from 'node:stream';
import { text } from 'node:stream/consumers';
import { refuse } from '../../core/refusal.ts';
import { programFile } from '../../core/worker.ts';

export type WordText = Record<'body' | 'headers' | 'footnotes' | 'textboxes', string>;

/** Reads the text of a legacy ".doc" file in a process of its own, so that a hostile file can't stall the back end. */
export async function readWordDocumentText(bytes: Readable): Promise<WordText> {
  const program = programFile('documents-word-text.child.mjs');
  const reader = spawn(process.execPath, ['--max-old-space-size=256', program], {
    stdio: ['pipe', 'pipe', 'ignore'],
    timeout: 20_000,
    killSignal: 'SIGKILL',
    windowsHide: true,
  });
  const succeeded = new Promise((resolve) => {
    reader.on('error', () => resolve(false)).on('close', (code) => resolve(code === 0));
  });
  // A reader that ends early closes its input. Its exit code reports that.
  bytes.on('error', () => reader.kill()).pipe(reader.stdin.on('error', () => {}));
  const answer = await text(reader.stdout);
  return (await succeeded)
    ? JSON.parse(answer)
    : refuse('invalid_input', { field: 'upload', message: UNREADABLE });
}

const UNREADABLE = 'Unable to read the Word document';
