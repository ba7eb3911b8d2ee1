import { groupBy } from '#shared/group-by.ts';
import type { PracticeTaskSettings } from '#shared/tasks/settings.ts';
import type { TaskPerson, TaskRecord } from '#shared/tasks/task.ts';
import {
  applyTaskChange,
  bulkTaskChange,
  MOST_TASKS_AT_ONCE,
  type TaskChangeInput,
  taskChange,
} from '#shared/tasks/task-changes.ts';
import { makeRequest } from '../../data/operations.ts';
import { ownChanges } from './own-changes.ts';

export interface ChangeOutcome {
  done: TaskRecord[];
  failed: { task: TaskRecord; error: unknown }[];
}

/** What the shared rules need to show a change before it is stored. */
export interface ShownSurroundings {
  settings: PracticeTaskSettings;
  people: readonly TaskPerson[];
  me: TaskPerson | null;
}

/** Changes tasks, also of several doctors, and shows the result at once. A refused change is taken off again. */
export async function changeShownTasks(
  tasks: readonly TaskRecord[],
  input: TaskChangeInput,
  { settings, people, me }: ShownSurroundings,
): Promise<ChangeOutcome> {
  const change = taskChange.parse(input);
  const author = { kind: 'person', uuid: me?.uuid ?? null, name: me?.name ?? null } as const;
  const now = new Date().toISOString();
  const id = ownChanges.add(
    tasks.map((task) => {
      const patch = applyTaskChange(task, change, { settings, people, author, now });
      return { task, patch: typeof patch === 'string' ? {} : patch };
    }),
  );
  const outcome: ChangeOutcome = { done: [], failed: [] };
  const store = async (part: readonly TaskRecord[]) => {
    const { errors, changeNo } = await send(part, input);
    const done = part.filter(({ uuid }) => !errors.has(uuid));
    const refused = part.filter(({ uuid }) => errors.has(uuid));
    ownChanges.refused(id, refused);
    if (changeNo !== null) ownChanges.stored(id, done, changeNo);
    outcome.done.push(...done);
    outcome.failed.push(...refused.map((task) => ({ task, error: errors.get(task.uuid) })));
  };
  // Most changes of one task can't be made in bulk: each task has its own title.
  const size = bulkTaskChange.safeParse(input).success ? MOST_TASKS_AT_ONCE : 1;
  await Promise.all(
    [...groupBy(tasks, ({ doctorCode }) => doctorCode).values()].map(async (own) => {
      for (let start = 0; start < own.length; start += size) await store(own.slice(start, start + size));
    }),
  );
  return outcome;
}

/** Sends the change for tasks of one doctor. What fails as a whole has failed for each of them. */
async function send(tasks: readonly TaskRecord[], input: TaskChangeInput) {
  const doctor = tasks[0]!.doctorCode;
  const uuids = tasks.map(({ uuid }) => uuid);
  const bulk = bulkTaskChange.safeParse(input);
  try {
    if (!bulk.success) {
      const { task } = await makeRequest('update-task', { uuid: uuids[0]!, changes: [input] }, doctor);
      return { errors: new Map<string, unknown>(), changeNo: task.changeNo };
    }
    const { failed, changeNo } = await makeRequest('change-tasks', { uuids, change: bulk.data }, doctor);
    return { errors: new Map<string, unknown>(failed.map(({ uuid, error }) => [uuid, error])), changeNo };
  } catch (error) {
    return { errors: new Map(uuids.map((uuid) => [uuid, error])), changeNo: null };
  }
}
