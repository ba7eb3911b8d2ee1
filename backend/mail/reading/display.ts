import { availableParallelism } from 'node:os';
import type { RenderedContent } from '#shared/mail/mail.ts';
import { askProcess } from '../../core/processes/process.ts';
import { fail } from '../mail-error.ts';
import type { Segment } from '../mailboxes/mailbox.ts';
import type { displayTasks } from './display.child.ts';

const MOST_RUNNING = Math.max(2, Math.min(4, availableParallelism() - 1));

const display = askProcess<typeof displayTasks>('mail-display', {
  timeoutMs: 15_000,
  heapMb: 256,
  spareMs: 600_000,
});
let running = 0;
const waiting: (() => void)[] = [];

/** Decodes and sanitises a message in a process that serves only this one, so that no message can stall the back end. */
export async function renderMessageContent(segments: Segment[]): Promise<RenderedContent> {
  if (!segments.length) return { body: '', css: '', links: [], hasPictures: false, text: '' };
  if (running < MOST_RUNNING) running++;
  else await new Promise<void>((resolve) => waiting.push(resolve));
  try {
    return await display.render(segments);
  } catch (error) {
    return fail('display', (error as Error).message);
  } finally {
    const next = waiting.shift();
    if (next) next();
    else running--;
  }
}

/** Called when messages are listed, so that the first one opens at once. */
export const warmUpDisplay = display.warmUp;
