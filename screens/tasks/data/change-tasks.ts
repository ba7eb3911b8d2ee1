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
import { type AnswerOf, makeRequest } from '../../data/operations.ts';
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
  await Promise.all(
    [...groupBy(tasks, ({ doctorCode }) => doctorCode)].map(async ([doctor, own]) => {
      try {
        const answer = await send(doctor, own, input);
        for (const { uuid } of answer.failed) ownChanges.refused(id, doctor, uuid);
        ownChanges.stored(id, doctor, answer.changeNo);
        const failures = new Map(answer.failed.map(({ uuid, error }) => [uuid, error]));
        for (const task of own)
          if (failures.has(task.uuid)) outcome.failed.push({ task, error: failures.get(task.uuid) });
          else outcome.done.push(task);
      } catch (error) {
        ownChanges.refused(id, doctor);
        for (const task of own) outcome.failed.push({ task, error });
      }
    }),
  );
  return outcome;
}

/** Most changes of one task can't be made in bulk: each task has its own title. */
async function send(
  doctor: string,
  tasks: readonly TaskRecord[],
  change: TaskChangeInput,
): Promise<Pick<AnswerOf<'change-tasks'>, 'failed' | 'changeNo'>> {
  const bulk = bulkTaskChange.safeParse(change);
  if (!bulk.success) {
    const answers = await Promise.all(
      tasks.map(({ uuid }) => makeRequest('update-task', { uuid, changes: [change] }, doctor)),
    );
    return { failed: [], changeNo: Math.max(...answers.map(({ task }) => task.changeNo)) };
  }
  const uuids = tasks.slice(0, MOST_TASKS_AT_ONCE).map(({ uuid }) => uuid);
  const answer = await makeRequest('change-tasks', { uuids, change: bulk.data }, doctor);
  if (uuids.length === tasks.length) return answer;
  const rest = await send(doctor, tasks.slice(uuids.length), change);
  return { failed: [...answer.failed, ...rest.failed], changeNo: rest.changeNo };
}
