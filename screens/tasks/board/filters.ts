/*
 * Narrows a list of tasks to those that pass the search text, the labels and the people, all three
 * together. `filterTasks` folds the query with the same `foldName` that `textOf` applies to a
 * task, so that plain substring tests can compare them. The folded text is kept per task object
 * and reused while someone types.
 */
import { foldName } from '#shared/patients/names.ts';
import { AI_TASKS, type TaskRecord, UNASSIGNED_TASKS } from '#shared/tasks/task.ts';

export interface TaskFilters {
  query: string;
  labels: string[];
  /** People, the AI and nobody. */
  people: string[];
}
export const noFilters: TaskFilters = { query: '', labels: [], people: [] };

export const isFiltered = ({ query, labels, people }: TaskFilters): boolean =>
  query.trim() !== '' || labels.length > 0 || people.length > 0;

/** The open tasks that pass, by the same rules as the done ones, which the back end searches. */
export function filterTasks(tasks: readonly TaskRecord[], filters: TaskFilters): readonly TaskRecord[] {
  // Hands back the very same array, so that callers comparing by identity see no change.
  if (!isFiltered(filters)) return tasks;
  const words = foldName(filters.query).split(' ').filter(Boolean);
  return tasks.filter((task) => {
    const { labels, people } = filters;
    if (labels.length && !labels.some((label) => task.labels.includes(label))) return false;
    // The AI comes before any assignee, and a task with neither gets the marker for nobody, so
    // that one `includes` covers all three cases.
    const assignee = task.assigneeAi ? AI_TASKS : (task.assigneeUuid ?? UNASSIGNED_TASKS);
    if (people.length && !people.includes(assignee)) return false;
    const text = words.length ? textOf(task) : '';
    // Every word must occur, in any order and also inside a longer word. Without words this is
    // true, which leaves the decision to the labels and people above.
    return words.every((word) => text.includes(word));
  });
}

/**
 * Keyed by the record object, so a changed task must arrive as a new object: one altered in place
 * would still be found by its old text.
 */
const texts = new WeakMap<TaskRecord, string>();
function textOf(task: TaskRecord): string {
  const { patient, title, document, labSummary } = task;
  const text =
    texts.get(task) ??
    foldName(
      [
        title,
        document?.name,
        ...(document?.labTitles ?? []),
        patient?.surname,
        patient?.maidenName,
        patient?.name,
        patient?.matricule,
        labSummary?.who?.surname,
        labSummary?.who?.name,
      ].join(' '),
    );
  texts.set(task, text);
  return text;
}
