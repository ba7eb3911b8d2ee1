import { z } from 'zod';
import { parseJson } from '#shared/json.ts';
import { doctorCode, listOf } from '../core/calls/fields.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import type { DoctorData } from '../core/database.ts';
import { databaseOf } from '../db/doctor-databases.ts';
import { enqueue } from '../db/outbox.ts';
import { writePersonTask } from './practice-users-writing.ts';

/** The other entries of that journal are of tasks. */
const personWrite = z.object({
  uuid: z.string().min(1),
  joinUuid: z.string().optional(),
  name: z.string().nullish(),
  password: z.string().optional(),
  doctors: listOf(doctorCode),
});

/**
 * Earlier versions kept a journal of the changes of people that had not reached every doctor yet. They go on in the
 * outbox.
 */
export function takeOverPersonWrites(doctors: readonly DoctorCode[]): void {
  const practice = doctors.flatMap(openIfPossible);
  // Always the same doctor's outbox, so that a retried change can't overtake a later one.
  const owner = practice.toSorted((a, b) => a.doctor.localeCompare(b.doctor))[0];
  if (!owner) return;
  for (const { db } of practice) {
    const rows = db.all<{ id: number; payload: string }>`
      SELECT id, payload FROM task_moves WHERE kind NOT IN ('task', 'split') ORDER BY id`;
    for (const { id, payload } of rows) {
      const { data } = personWrite.safeParse(parseJson(payload));
      if (!data) continue;
      const { doctors: named, joinUuid: joined, ...write } = data;
      owner.db.transaction(() => {
        for (const doctor of named)
          enqueue(owner, writePersonTask, `users:${doctor}`, { ...write, joined, doctor, by: null });
      });
      // A repetition after a crash changes nothing.
      db.run`DELETE FROM task_moves WHERE id = ${id}`;
    }
  }
}

function openIfPossible(doctor: DoctorCode): DoctorData[] {
  try {
    return [{ doctor, db: databaseOf(doctor) }];
  } catch {
    // Its entries wait for a start at which it opens.
    return [];
  }
}
