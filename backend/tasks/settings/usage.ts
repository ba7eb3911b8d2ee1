import { asArray, parseJson } from '#shared/json.ts';
import { isDoctorArchived } from '../../core/data/installation.ts';
import type { DoctorData } from '../../core/database.ts';
import { otherDoctors } from '../../db/doctor-databases.ts';
import { readTaskSettings } from '../../files/files.ts';
import { taskTime } from '../store/change-tasks.ts';
import { isWaitingForAi } from '../store/listings.ts';
import { isOpen, placeOf } from '../store/rows.ts';

type Counts = Record<string, number>;

/** Counts the practice's open tasks by what they use of its settings. */
export function countTaskUsage(data: DoctorData) {
  const { boards } = readTaskSettings(data);
  const usage = {
    boards: {} as Counts,
    columns: {} as Counts,
    labels: {} as Counts,
    instructions: {} as Counts,
  };
  const add = (counts: Counts, id: string, count: number) => {
    counts[id] = (counts[id] ?? 0) + count;
  };
  let aiWaiting = 0;
  for (const { doctor, db } of [data, ...otherDoctors(data.doctor)]) {
    if (isDoctorArchived(doctor)) continue;
    const groups = db.all<{
      board: string | null;
      column: string | null;
      labels: string;
      instruction: string | null;
      count: number;
      aiWaiting: number;
    }>`
      SELECT board_uuid AS board, column_uuid AS "column", labels, count(*) AS count,
        iif(assignee_ai = 1 AND coalesce(ai_state, '') <> 'done', instruction_uuid, NULL) AS instruction,
        count(*) FILTER (WHERE ${isWaitingForAi(taskTime())}) AS aiWaiting
      FROM tasks WHERE ${isOpen} GROUP BY 1, 2, 3, 5`;
    for (const group of groups) {
      const { boardUuid, columnUuid } = placeOf(boards, group.board, group.column);
      add(usage.boards, boardUuid, group.count);
      add(usage.columns, columnUuid, group.count);
      for (const label of new Set(asArray(parseJson(group.labels))))
        add(usage.labels, String(label), group.count);
      if (group.instruction) add(usage.instructions, group.instruction, group.count);
      aiWaiting += group.aiWaiting;
    }
  }
  return { ...usage, aiWaiting };
}
