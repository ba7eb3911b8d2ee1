import { z } from 'zod';
import { parseJson } from '#shared/json.ts';
import { reportError } from '../../core/calls/reports.ts';
import type { DoctorData } from '../../core/database.ts';
import { otherDoctors } from '../../db/doctor-databases.ts';
import { deleteStoredFiles } from '../../files/files.ts';
import { liveTaskRow } from '../store/rows.ts';
import { finishMove } from './move-task.ts';
import { markPages } from './split-scan.ts';

const copied = z.object({ targetUuid: z.string(), type: z.string().nullable() });
const moved = z.object({ files: z.array(copied), mergeInto: z.string().nullish() });
const split = z.object({
  pages: z.array(z.number()),
  pageCount: z.number(),
  fileUuid: z.string(),
  taskUuid: z.string(),
  who: z.string().catch(''),
});

/**
 * Earlier versions kept a journal of moves and splits. What it says was under way is finished if the receiver has the
 * task, else given up. An entry that can't be read stays, and holds up nothing.
 */
export function settleOldJournal(data: DoctorData): void {
  const { db } = data;
  const rows = db.all<{ id: number; kind: string; uuid: string; toDoctor: string; payload: string }>`
    SELECT id, kind, task_uuid AS uuid, to_doctor AS toDoctor, payload FROM task_moves
    WHERE kind IN ('task', 'split') ORDER BY id`;
  for (const row of rows) {
    const receiver = [data, ...otherDoctors(data.doctor)].find(({ doctor }) => doctor === row.toDoctor);
    if (!receiver) continue;
    try {
      settle(data, receiver, row);
      db.run`DELETE FROM task_moves WHERE id = ${row.id}`;
    } catch (error) {
      reportError(error, 'task-moves', data.doctor);
    }
  }
}

function settle(
  { doctor }: DoctorData,
  receiver: DoctorData,
  { kind, uuid, payload }: { kind: string; uuid: string; payload: string },
): void {
  if (kind === 'task') {
    const { files, mergeInto } = moved.parse(parseJson(payload));
    const into = [uuid, mergeInto].find((each) => each && liveTaskRow(receiver.db, each));
    const isWritten = files.some(({ targetUuid }) => isStored(receiver, targetUuid)) || into === uuid;
    if (into && isWritten) finishMove.run({ from: doctor, uuid, into, exam: null }, receiver);
    else removeUnnamed(receiver, files);
    return;
  }
  const { pages, pageCount, fileUuid, taskUuid, who } = split.parse(parseJson(payload));
  const author = { kind: 'person', uuid: null, name: null } as const;
  if (liveTaskRow(receiver.db, taskUuid))
    markPages.run({ from: doctor, uuid, pages, pageCount, who, into: taskUuid, author }, receiver);
  else removeUnnamed(receiver, [{ targetUuid: fileUuid, type: 'pdf' }]);
}

function removeUnnamed(receiver: DoctorData, files: readonly z.output<typeof copied>[]): void {
  void deleteStoredFiles(
    receiver.doctor,
    files.map(({ targetUuid, type }) => ({ uuid: targetUuid, type })),
  );
}

const isStored = ({ db }: DoctorData, uuid: string) =>
  db.value`SELECT 1 FROM files WHERE uuid = ${Buffer.from(uuid, 'hex')}` === 1;
