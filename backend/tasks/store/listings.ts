import { randomUUID } from 'node:crypto';
import {
  AI_CLAIM_STALE_MS,
  AI_TASKS,
  type TaskCounts,
  type TaskListDelta,
  type TaskRecord,
  UNASSIGNED_TASKS,
} from '#shared/tasks/task.ts';
import { fold } from '#shared/text.ts';
import { type Database, sql } from '../../core/database.ts';
import { taskTime } from './change-tasks.ts';
import { isOpen, isVisible, readTasks, type TaskReader } from './rows.ts';

/**
 * A restore takes back change numbers, and later changes use them again: they count while the database stays open. With
 * other rights, the tasks that a window has kept show too much or too little.
 */
function openingOf({ db, mayReadRecords }: TaskReader): string {
  const opening = openings.get(db) ?? randomUUID();
  openings.set(db, opening);
  return mayReadRecords ? opening : `${opening}-limited`;
}
const openings = new WeakMap<Database, string>();

/**
 * The open tasks that changed since a change number. The answer is full if the number is from another database, as
 * after a restore, or older than the removals that are still known.
 */
export function listTasksSince(
  reader: TaskReader,
  {
    since = null,
    opening: known,
    withNotificationTime,
  }: { since?: number | null; opening?: string | null; withNotificationTime: boolean },
): TaskListDelta {
  const { db } = reader;
  const opening = openingOf(reader);
  const state = db.get<{ changeNo: number; from: number }>`
    SELECT change_no AS changeNo, tombstones_from AS "from" FROM tasks_state`!;
  const { changeNo } = state;
  const isKnown =
    since !== null &&
    since >= 0 &&
    since <= changeNo &&
    since + 1 >= state.from &&
    (!known || known === opening);
  const listed = readTasks(
    reader,
    isKnown
      ? sql`WHERE tasks.id IN (SELECT id FROM tasks WHERE change_no > ${since}) AND ${isOpen} ORDER BY tasks.id`
      : sql`WHERE ${isOpen} ORDER BY tasks.id`,
  );
  const tasks = since === null ? listed : withArrivals(db, listed, withNotificationTime);
  if (!isKnown) return { tasks, removed: [], changeNo, opening, full: true };
  const gone = db.all<{ uuid: string }>`
    SELECT uuid FROM tasks WHERE change_no > ${since} AND NOT (${isOpen})
    UNION SELECT uuid FROM task_tombstones WHERE change_no > ${since}`;
  const here = new Set(tasks.map(({ uuid }) => uuid));
  return {
    tasks,
    removed: gone.flatMap(({ uuid }) => (here.has(uuid) ? [] : uuid)),
    changeNo,
    opening,
    full: false,
  };
}

/** When each document was announced: the age that a result shows, and the sign of a new one. */
function withArrivals(db: Database, tasks: TaskRecord[], asField: boolean): TaskRecord[] {
  const files = tasks.flatMap(({ document }) => document?.fileId ?? []);
  const times = new Map(
    db.all<{ id: number; at: string }>`
      SELECT file_id AS id, max(created_at) AS at FROM notifications
      WHERE file_id IN ${sql.list(files)} GROUP BY file_id`.map(({ id, at }) => [id, fromSql(at)]),
  );
  return tasks.map((task) => {
    const at = task.document && times.get(task.document.fileId);
    if (!at) return task;
    return asField ? { ...task, regiboxNotifiedAt: at } : { ...task, createdAt: at };
  });
}

/** A moment of the other tables in the form of the tasks' own times. */
const fromSql = (moment: string) => `${moment.replace(' ', 'T')}.000Z`;

export interface DoneSearch {
  query: string;
  labels: readonly string[];
  people: readonly string[];
  after: { doneAt: string; id: number } | null;
  limit: number;
}

/** The done tasks, the last one first. `next` continues the list. */
export function listDoneTasks(reader: TaskReader, search: DoneSearch) {
  const { db } = reader;
  const { labels, people, after, limit } = search;
  const given = people.filter((person) => person !== AI_TASKS && person !== UNASSIGNED_TASKS);
  const ids = db.all<{ id: number; doneAt: string }>`
    SELECT tasks.id, tasks.done_at AS doneAt FROM tasks
      LEFT JOIN patients AS patient ON patient.id = tasks.patient_id
      LEFT JOIN files AS file ON file.id = tasks.file_id
    WHERE tasks.done_at IS NOT NULL AND ${isVisible}
      AND ${after ? sql`(tasks.done_at, tasks.id) < (${after.doneAt}, ${after.id})` : sql`TRUE`}
      AND ${
        labels.length
          ? sql`EXISTS (SELECT 1 FROM json_each(iif(json_valid(tasks.labels), tasks.labels, '[]')) AS label
              WHERE label.value IN ${sql.list(labels)})`
          : sql`TRUE`
      }
      AND ${
        people.length
          ? sql`CASE WHEN tasks.assignee_ai = 1 THEN ${people.includes(AI_TASKS)}
              WHEN tasks.assignee_uuid IS NULL THEN ${people.includes(UNASSIGNED_TASKS)}
              ELSE tasks.assignee_uuid IN ${sql.list(given)} END`
          : sql`TRUE`
      }
      AND ${matches(search.query, reader.mayReadRecords)}
    ORDER BY tasks.done_at DESC, tasks.id DESC LIMIT ${limit + 1}`;
  const shown = ids.slice(0, limit);
  const last = shown.at(-1);
  return {
    tasks: readTasks(
      reader,
      sql`WHERE tasks.id IN ${sql.list(shown.map(({ id }) => id))} ORDER BY tasks.done_at DESC, tasks.id DESC`,
    ),
    next: ids.length > limit && last ? last : null,
  };
}

const searched = (isRecord: boolean) => sql`concat_ws(' ', file.title, tasks.title, file.name, tasks.doc_name,
  tasks.description, iif(${isRecord}, file.description, NULL), patient.surname, patient.maiden_name, patient.name, patient.matricule)`;

/** Digits find a matricule however it is written. */
function matches(query: string, mayReadRecords: boolean) {
  const texts = searched(mayReadRecords);
  const text = fold(query).replace(/\s+/g, ' ').trim().slice(0, 200);
  if (!text) return sql`TRUE`;
  const digits = text.replaceAll(' ', '');
  return /^\d{4,}$/.test(digits)
    ? sql`instr(replace(replace(${texts}, ' ', ''), char(9), ''), ${digits}) > 0`
    : sql`instr(lower(remove_diacritics(${texts})), ${text}) > 0`;
}

/** The index holds all that is counted, so that 5,000 tasks needn't be read at each change. */
export function countOpenTasks(db: Database, person: string | null, hasUsers: boolean): TaskCounts {
  const now = taskTime();
  const isShown = sql`coalesce(tasks.show_at, '') <= ${now}`;
  const counts = db.get<
    Record<'all' | 'open' | 'mine' | 'aiWaiting', number> & { nextShowAt: string | null }
  >`
    SELECT count(*) AS "all",
      count(*) FILTER (WHERE ${isShown}) AS open,
      count(*) FILTER (WHERE ${isShown} AND tasks.assignee_uuid = ${person}) AS mine,
      min(tasks.show_at) FILTER (WHERE NOT ${isShown}) AS nextShowAt,
      (SELECT count(*) FROM tasks INDEXED BY idx_tasks_open
        WHERE tasks.assignee_uuid IS NULL AND ${isWaitingForAi(now)} AND ${isShown} AND ${isOpen}) AS aiWaiting
    FROM tasks INDEXED BY idx_tasks_open WHERE ${isOpen}`!;
  const { all, open, mine, aiWaiting, nextShowAt } = counts;
  return { open, mine, aiWaiting, scheduled: all - open, badge: hasUsers ? mine : open, nextShowAt };
}

export const isWaitingForAi = (now: string) => sql`(tasks.assignee_ai = 1 AND (tasks.ai_state = 'queued'
  OR tasks.ai_state = 'running' AND coalesce(tasks.ai_claimed_at, '') < ${taskTime(
    new Date(Date.parse(now) - AI_CLAIM_STALE_MS),
  )}))`;
