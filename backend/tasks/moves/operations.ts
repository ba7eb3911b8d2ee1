/*
 * Moves a task to another doctor's board, or splits pages off a scan for any doctor, and answers
 * with the task as it now stands at the receiver. Both operations first turn the doctor code into
 * a database through `receiverOf`, then do their work in `oneByOne` under the task's uuid, and
 * read the result with `get-task` once that work is over. The writing itself is done by
 * `moveTaskToDoctor` and `splitScan`.
 */
import { z } from 'zod';
import { doctorCode, rowId, shortText } from '../../core/calls/fields.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import type { DoctorData } from '../../core/database.ts';
import { type Call, operation } from '../../core/operation.ts';
import { SerialQueue } from '../../core/processes/queue.ts';
import { refuse } from '../../core/refusal.ts';
import { databaseOf, heldColleagues } from '../../db/doctor-databases.ts';
import { claimedAt, requireClaim, requireTask } from '../ai/access.ts';
import { isNoteEdited } from '../changes/notes.ts';
import { taskOperations } from '../operations.ts';
import { authorOf } from '../people.ts';
import { findReceivedTask, isMoving } from '../store/moving.ts';
import { liveTaskRow } from '../store/rows.ts';
import { moveTaskToDoctor } from './move-task.ts';
import { findJoinedTask } from './moved-exams.ts';
import { splitScan } from './split-scan.ts';

const needs = 'user';
const target = { uuid: shortText, toDoctor: doctorCode, toPatientId: rowId.nullable().default(null) };

/** A task's moves and splits wait for each other, so that a repetition finds what the first attempt did. */
const oneByOne = new SerialQueue();

/** Each answers the task as the receiving doctor has it. */
export const moveOperations = {
  'move-task': operation('POST tasks/move', {
    needs,
    others: true,
    seconds: 120,
    input: target,
    async run({ uuid, toDoctor, toPatientId }, call) {
      // Only a move is refused here. A split may stay with the same doctor, for which `receiverOf`
      // hands back the caller's own database.
      if (toDoctor === call.doctor) refuse('invalid_input', { field: 'toDoctor' });
      const to = await receiverOf(call, toDoctor);
      const { moved, leavesNote } = await oneByOne.run(uuid, async () => {
        // Read inside the queue, since an earlier attempt for the same uuid may have changed the
        // task while this one waited.
        const task = liveTaskRow(call.db, uuid);
        // A repetition after a lost answer: the task has gone there already.
        const joined = findReceivedTask(to.db, call.doctor, uuid) ?? findJoinedTask(call.db, uuid, toDoctor);
        const there = liveTaskRow(to.db, joined ?? uuid);
        // Live at the receiver, and gone or still moving here: the first attempt did the work, so
        // its task is the answer and nothing is moved twice.
        if (there && (!task || isMoving(here(call), task))) return { moved: there.uuid, leavesNote: false };
        return {
          leavesNote: !!task && isNoteEdited(call.db, task),
          moved: await moveTaskToDoctor(here(call), to, { uuid, toPatientId, author: authorOf(call) }),
        };
      });
      return { task: await call.ask(taskOperations['get-task'], { uuid: moved }, toDoctor), leavesNote };
    },
  }),

  'split-scan': operation('POST tasks/scan-split', {
    needs,
    executors: true,
    others: true,
    seconds: 120,
    input: {
      ...target,
      pages: z.union([z.literal('rest'), z.array(z.number().int().min(1).max(10_000)).min(1).max(10_000)]),
      title: shortText.optional(),
      claimedAt,
    },
    async run({ uuid, toDoctor, claimedAt, ...split }, call) {
      requireTask(call, uuid);
      const to = await receiverOf(call, toDoctor);
      const { language } = call;
      // A second request for the same scan waits here, and `splitScan` can then find what the
      // first one filed.
      const added = await oneByOne.run(uuid, () =>
        splitScan(here(call), to, {
          ...{ ...split, uuid, language, author: authorOf(call) },
          // Called twice by `splitScan`, before the pages are copied and again just before the new
          // task is written, as the claim may be lost in between.
          requireHeld: (task) => requireClaim(call, task, claimedAt),
        }),
      );
      return {
        task: await call.ask(taskOperations['get-task'], { uuid: added }, toDoctor),
        source: await call.ask(taskOperations['get-task'], { uuid }),
      };
    },
  }),
};

const here = ({ db, doctor }: Call): DoctorData => ({ db, doctor });

/** The person must have an account at that doctor too: his answer is the check. */
async function receiverOf(call: Call, doctor: DoctorCode): Promise<DoctorData> {
  if (doctor === call.doctor) return here(call);
  const { archived } = await call.ask(taskOperations['get-task-context'], {}, doctor);
  if (archived || !heldColleagues(call.doctor).includes(doctor)) refuse('target_doctor_not_on_server');
  return { doctor, db: databaseOf(doctor) };
}
