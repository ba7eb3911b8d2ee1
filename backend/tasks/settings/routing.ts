import { z } from 'zod';
import type { TaskPerson } from '#shared/tasks/task.ts';
import type { Database } from '../../core/database.ts';
import { readJsonSetting } from '../../db/settings.ts';
import { listUsers } from '../../users/users.ts';

export const ROUTING_KEY = 'task-results-routing';

/** Where a doctor's new results go. A person who has left, or the AI, isn't followed: see `resultRecipient`. */
export const resultsRouting = z.object({
  boardUuid: z.string().nullable().catch(null),
  recipient: z
    .discriminatedUnion('kind', [
      z.object({ kind: z.literal('person'), uuid: z.string() }),
      z.object({ kind: z.literal('ai'), instructionUuid: z.string() }),
    ])
    .nullable()
    .catch(null),
  labels: z.array(z.string()).catch([]),
});
export type ResultsRouting = z.output<typeof resultsRouting>;

export const readRouting = (db: Database): ResultsRouting =>
  resultsRouting.parse(readJsonSetting(db, ROUTING_KEY) ?? {});

/** The person who gets a doctor's results: the one chosen, else an administrator, else the first user. */
export function resultRecipient(db: Database, { recipient }: ResultsRouting): TaskPerson | null {
  const users = listUsers(db);
  const chosen = recipient?.kind === 'person' ? recipient.uuid : null;
  const user =
    users.find(({ practiceUserUuid }) => practiceUserUuid === chosen) ??
    users.find(({ isAdmin }) => isAdmin) ??
    users[0];
  return user?.practiceUserUuid ? { uuid: user.practiceUserUuid, userId: user.id, name: user.name } : null;
}
