import { constants } from 'node:fs';
import { access, stat } from 'node:fs/promises';
import { refuse } from '../refusal.ts';

/** What a drive that is awake needs at most. */
export const AWAKE_MS = 3000;
/** What a drive that sleeps needs to start. */
const STARTING_MS = 20_000;

type Found = 'writable' | 'readOnly' | 'file' | 'absent';

/** What has been asked of a disk, by path. One that hangs is asked once: each question keeps a thread, and there are few. */
const questions = new Map<string, { found: Promise<Found>; askedAt: number }>();

/**
 * Says what is at a path, or "silent" if its disk hasn't answered since the question was asked. Ask before each access to
 * a folder that somebody has chosen: a network drive that hangs would stop the whole back end in a synchronous call, and
 * take a thread with each asynchronous one.
 */
export async function askDisk(path: string, longestMs = STARTING_MS): Promise<Found | 'silent'> {
  let question = questions.get(path);
  if (!question) {
    question = { found: look(path).finally(() => questions.delete(path)), askedAt: performance.now() };
    questions.set(path, question);
  }
  const left = question.askedAt + longestMs - performance.now();
  if (left <= 0) return 'silent';
  const silence = Promise.withResolvers<'silent'>();
  const timer = setTimeout(silence.resolve, left, 'silent').unref();
  return Promise.race([question.found, silence.promise]).finally(() => clearTimeout(timer));
}

async function look(path: string): Promise<Found> {
  const stats = await stat(path).catch(() => null);
  if (!stats?.isDirectory()) return stats ? 'file' : 'absent';
  return access(path, constants.W_OK).then(
    () => 'writable',
    () => 'readOnly',
  );
}

/** Refuses with "disk_silent" if the path's disk doesn't answer. The path itself may be missing. */
export async function requireAnswer(path: string, longestMs?: number): Promise<void> {
  if ((await askDisk(path, longestMs)) === 'silent') refuse('disk_silent', { path });
}

/** Returns false for a missing path, and for one whose disk doesn't answer. */
export const isThere = async (path: string, longestMs?: number): Promise<boolean> =>
  path !== '' && !['absent', 'silent'].includes(await askDisk(path, longestMs));
