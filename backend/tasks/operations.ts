/*
 * Answers the requests about the tasks of one doctor: reading the board, single tasks and lists,
 * and creating, changing and deleting them. Reads go through `readerOf(call)`, so that what is
 * shown fits the person who asks. Writes run inside `changeTasks` under the name from `authorOf`,
 * and creating or updating reads the task afresh afterwards for the answer. Checks of rights and
 * claims come before the first write, and a refusal leaves by exception, except in `change-tasks`,
 * which collects refusals task by task.
 */
import { z } from 'zod';
import { decidePermission } from '#shared/permissions.ts';
import { bulkTaskChange, MOST_TASKS_AT_ONCE, taskChange } from '#shared/tasks/task-changes.ts';
import { flag, listOf, rowId, shortText, whole } from '../core/calls/fields.ts';
import { requirePermission } from '../core/calls/permission.ts';
import { sql } from '../core/database.ts';
import { type Call, operation } from '../core/operation.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import { getDoctorRow } from '../doctors/doctors.ts';
import { readTaskSettings } from '../files/files.ts';
import { hasUsers } from '../users/users.ts';
import { claimedAt, requireClaim, requireTask } from './ai/access.ts';
import { changeTask, type Surroundings } from './changes/apply.ts';
import { createTask, newTask } from './changes/create.ts';
import { deleteTask } from './changes/delete.ts';
import { isNoteEdited } from './changes/notes.ts';
import { authorOf, listPeople } from './people.ts';
import { changeTasks } from './store/change-tasks.ts';
import { readTaskDetail } from './store/detail.ts';
import { countOpenTasks, listDoneTasks, listTasksSince } from './store/listings.ts';
import { isVisible, liveTaskRows, readTask, readTasks } from './store/rows.ts';
import { readerOf } from './task-reader.ts';

const needs = 'user';
/** A card or a document shows in its task too, and what of it depends on the person's rights. */
const reads = ['tasks', 'patients', 'files', 'users'] as const;
export const byTask = { uuid: shortText };

/**
 * What a change has to know beyond the task itself. It is gathered once for each request and
 * handed to every single change in it.
 */
const around = (call: Call): Surroundings => ({
  settings: readTaskSettings(call),
  people: listPeople(call.db),
});

/**
 * Reads the task through the person's own reader after a change, so the answer holds what a later
 * request would show.
 */
const shown = (call: Call, uuid: string) => readTask(readerOf(call), uuid) ?? refuse('task_gone');

export const taskOperations = {
  /** Who works with this doctor, and what the person who asks may do on his board. */
  'get-task-context': operation('POST tasks/context', {
    needs,
    executors: true,
    reads: ['tasks', 'users', 'settings', 'doctors'],
    run(_, call) {
      const { db, doctor, user } = call;
      const people = listPeople(db);
      const row = getDoctorRow(db);
      // Leaves out missing and blank parts: "Dr", null and " Weber " give "Dr Weber", without a
      // double space.
      const nameOf = (...parts: (string | null | undefined)[]) =>
        parts
          .map((part) => part?.trim())
          .filter(Boolean)
          .join(' ');
      // The short name below falls back to this one when neither title nor surname is filled in.
      const doctorName = nameOf(row?.title, row?.name, row?.surname);
      return {
        doctorCode: doctor,
        doctorName,
        doctorShortName: nameOf(row?.title, row?.surname) || doctorName,
        archived: !!row?.archived,
        hasUsers: hasUsers(db),
        me: people.find(({ uuid }) => uuid === user?.userUuid) ?? null,
        people,
        canEditNewResults: decidePermission('tasks.new_results', user),
        canMail: decidePermission('email.access', user),
        enabled: readTaskSettings(call).enabled,
        counts: countOpenTasks(db, user?.userUuid ?? null, hasUsers(db)),
      };
    },
  }),

  /** The open tasks, or what changed of them since a change number. */
  'list-open-tasks': operation('POST tasks/list-open', {
    needs,
    reads,
    input: {
      since: whole.nullish(),
      /** As it came with that number. */
      opening: shortText.nullish(),
      withNotificationTime: flag.default(false),
    },
    run: (asked, call) => ({
      ...listTasksSince(readerOf(call), asked),
      counts: countOpenTasks(call.db, call.user?.userUuid ?? null, hasUsers(call.db)),
    }),
  }),

  'count-open-tasks': operation('POST tasks/counts', {
    needs,
    reads,
    // Without a signed-in user the uuid is null, and `hasUsers` tells the count whether this
    // doctor has users at all.
    run: (_, { db, user }) => countOpenTasks(db, user?.userUuid ?? null, hasUsers(db)),
  }),

  'list-done-tasks': operation('POST tasks/list-done', {
    needs,
    reads,
    input: {
      query: shortText.default(''),
      labels: listOf(z.string().max(100), 200).default([]),
      people: listOf(z.string().max(100), 200).default([]),
      after: z
        .object({ doneAt: z.string().max(40), id: z.number().int() })
        .nullable()
        .default(null),
      limit: whole.default(50).transform((limit) => Math.min(Math.max(limit, 1), 200)),
    },
    // By now the limit lies between 1 and 200: a request for 900 gets 200 instead of a refusal,
    // and one without a limit gets 50.
    run: (search, call) => listDoneTasks(readerOf(call), search),
  }),

  'list-patient-tasks': operation('POST tasks/list-patient', {
    needs,
    reads,
    input: { patientId: rowId, includeDone: flag.default(false) },
    // `done_at IS NOT NULL` is 0 for open tasks and 1 for done ones, so the open ones come first,
    // and within each group the newest.
    run: ({ patientId, includeDone }, call) => ({
      tasks: readTasks(
        readerOf(call),
        sql`WHERE tasks.patient_id = ${patientId} AND ${isVisible}
          AND ${includeDone ? sql`TRUE` : sql`tasks.done_at IS NULL`}
          ORDER BY tasks.done_at IS NOT NULL, tasks.created_at DESC`,
      ),
    }),
  }),

  'list-linked-tasks': operation('POST tasks/list-linked', {
    needs,
    reads,
    input: byTask,
    // The link points from the newer task to its origin. `splitScan`, for one, sets it on the task
    // that it makes from a scan's pages.
    run: ({ uuid }, call) => ({
      tasks: readTasks(
        readerOf(call),
        sql`WHERE tasks.linked_from_uuid = ${uuid} AND ${isVisible} ORDER BY tasks.id`,
      ),
    }),
  }),

  'get-task': operation('POST tasks/get', {
    needs,
    executors: true,
    reads,
    input: byTask,
    // The moves ask for this operation too, at the receiving doctor. The read has its own refusal,
    // since it may find nothing even after `requireTask` has passed.
    async run({ uuid }, call) {
      requireTask(call, uuid);
      return (await readTaskDetail(readerOf(call), uuid)) ?? refuse('task_gone');
    },
  }),

  'create-task': operation('POST tasks/create', {
    needs,
    executors: true,
    once: true,
    input: newTask,
    run(given, call) {
      // Stands outside `call.once`, so that the right is checked at each attempt, a repetition
      // included.
      if (given.fileId && given.description) requirePermission(call, 'patients.profile');
      return call.once(() => {
        // `existing` comes from `createTask` and is passed on only when it is set.
        const { task, existing } = changeTasks(call, authorOf(call), (changes) =>
          createTask(changes, given, around(call)),
        );
        return { task: shown(call, task.uuid), ...(existing && { existing }) };
      });
    },
  }),

  /** All of the changes, or none. */
  'update-task': operation('POST tasks/update', {
    needs,
    executors: true,
    input: {
      ...byTask,
      changes: z.array(taskChange).min(1).max(50),
      claimedAt,
    },
    run({ uuid, changes: asked, claimedAt }, call) {
      // The row as it was before any change. The checks below, the first step of the changes and
      // the comparison for `leavesNote` all start from it.
      const before = requireTask(call, uuid);
      // Both are the record's, and hidden without the right to it.
      if (asked.some(({ kind }) => kind === 'consultation' || (kind === 'description' && before.file_id)))
        requirePermission(call, 'patients.profile');
      requireClaim(call, before, claimedAt);
      // Has to be asked before the changes run, because one of them may part the task from its
      // note.
      const wasEdited = isNoteEdited(call.db, before);
      const after = changeTasks(call, authorOf(call), (changes) => {
        const known = around(call);
        // Each change receives the row that the one before it returned, so their order counts. A
        // refusal in the third of three breaks out of `changeTasks` as a whole.
        return asked.reduce((task, change) => changeTask(changes, task, change, known), before);
      });
      // A task that had consultation 12 and now has none leaves its note if somebody had written
      // in it. With the consultation unchanged this is false, whatever was edited.
      return {
        task: shown(call, uuid),
        /** The note that somebody has written into stays in the record, without the task. */
        leavesNote: wasEdited && after.consultation_id !== before.consultation_id,
      };
    },
  }),

  /** One change for many tasks. Those that refuse it stay as they are. */
  'change-tasks': operation('POST tasks/bulk', {
    needs,
    input: {
      uuids: listOf(z.string().max(100), MOST_TASKS_AT_ONCE).refine((uuids) => uuids.length > 0),
      change: bulkTaskChange,
    },
    run({ uuids, change }, call) {
      const done: string[] = [];
      const failed: { uuid: string; error: string }[] = [];
      const changeNo = changeTasks(call, authorOf(call), (changes) => {
        const known = around(call);
        // Read in one go for speed, which makes these rows a picture from before the first change.
        const rows = new Map(liveTaskRows(call.db, uuids).map((row) => [row.uuid, row]));
        // The set takes care of a uuid that was sent twice: it is changed once and reported once.
        for (const uuid of new Set(uuids)) {
          try {
            // A change to an earlier task in the list may have touched this one as well. Its row
            // in the map is then out of date and must be read again.
            const task = changes.hasChanged(uuid) ? requireTask(call, uuid) : rows.get(uuid);
            // A transaction for each task: when a change refuses halfway, what it wrote for this
            // task is undone and the tasks before it keep theirs.
            call.db.transaction(() => changeTask(changes, task ?? refuse('task_gone'), change, known));
            done.push(uuid);
          } catch (error) {
            // Only refusals are collected. Any other error ends the whole request. Of three uuids
            // with one deleted, two end up in `done` and the third in `failed` with "task_gone".
            if (!(error instanceof Refusal)) throw error;
            failed.push({ uuid, error: error.code });
          }
        }
        return changes.changeNo;
      });
      return { done, failed, changeNo };
    },
  }),

  'delete-task': operation('POST tasks/delete', {
    needs,
    input: byTask,
    // The task is looked up inside the change, so the row that is deleted is the current one.
    run: ({ uuid }, call) =>
      changeTasks(call, authorOf(call), (changes) => deleteTask(changes, requireTask(call, uuid))),
  }),
};
