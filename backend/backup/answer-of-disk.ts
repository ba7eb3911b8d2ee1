import { reportAlive } from '../core/processes/process.ts';
import { Refusal } from '../core/refusal.ts';

/** Longer than a sleeping drive takes to start. */
const DISK_SILENCE_MS = 20_000;

/** Refuses with "disk_silent" if the disk doesn't answer: a broken one may neither read nor report an error. */
export function answerOfDisk<Answer>(request: Promise<Answer>): Promise<Answer> {
  reportAlive();
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Refusal('disk_silent')), DISK_SILENCE_MS);
    request.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}
