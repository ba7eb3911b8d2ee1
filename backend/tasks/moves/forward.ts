/*
 * Sends a new result after its exam when a colleague now has that exam's task. forwardIfMoved
 * looks the exam up and, on a hit, puts an entry in the outbox. When forwardResult runs, it looks
 * again and moves the task into the one found.
 */
import { z } from 'zod';
import type { OutboxTask } from '../../core/data/outbox-task.ts';
import type { DoctorData } from '../../core/database.ts';
import { enqueue } from '../../db/outbox.ts';
import { liveTaskRow } from '../store/rows.ts';
import { moveTaskToDoctor } from './move-task.ts';
import { findMovedExam } from './moved-exams.ts';

const entry = z.object({
  uuid: z.string(),
  ref: z.string(),
  lab: z.string().nullable(),
  patientId: z.number().nullable(),
  person: z.string().nullable(),
});

/** Lets a new result follow its exam to the colleague who has it. */
export const forwardResult: OutboxTask<z.output<typeof entry>> = {
  kind: 'task-forward',
  entry,
  // Looked up anew, because the exam may have moved on or come back since the entry was queued;
  // then the result stays.
  async run({ uuid, ...exam }, from) {
    const found = findMovedExam(from, exam);
    if (!found || !liveTaskRow(from.db, uuid)) return;
    await moveTaskToDoctor(from, found.doctor, {
      uuid,
      toPatientId: null,
      author: { kind: 'result', uuid: null, name: null },
      into: found.into,
    });
  },
};

export function forwardIfMoved(
  data: DoctorData,
  uuid: string,
  exam: { ref: string | null; lab: string | null; patientId: number | null; person: string | null },
): void {
  // Testing ref also narrows it to the string that the entry demands.
  const { ref, lab, patientId, person } = exam;
  if (ref && findMovedExam(data, exam))
    enqueue(data, forwardResult, `task-forward ${uuid}`, { uuid, ref, lab, patientId, person });
}
