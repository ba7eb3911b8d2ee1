import { constants, setPriority } from 'node:os';
import { setUserDataFolder } from '../core/installation.ts';
import { Refusal } from '../core/refusal.ts';
import { fetchDatabase } from './fetch-database.ts';
import { codeOf, writeBackups } from './writer.ts';

export const tasks = { writeBackups, fetchDatabase };

setUserDataFolder(process.argv[2]!);
// The practice's own calls go first.
setPriority(constants.priority.PRIORITY_BELOW_NORMAL);
// Never outlive the back end: the next one would write beside this process.
process.on('disconnect', () => process.kill(process.pid, 'SIGKILL'));

process.once('message', async ({ task, order }: { task: keyof typeof tasks; order: never }) => {
  const answer = await tasks[task](order).then(
    (value) => ({ value }),
    (error) => ({ code: codeOf(error), detail: error instanceof Refusal ? error.detail : {} }),
  );
  process.send!(answer);
});
