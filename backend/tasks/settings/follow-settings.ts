/*
 * Brings one doctor's stored tasks and results routing in line with changed practice settings.
 * followSettings compares the settings before and after by id and hands what disappeared to three
 * helpers, which rewrite the affected open tasks through changeTasks. Then it repairs the routing,
 * and writes it only if a board, label or instruction it names is gone. Each helper returns at
 * once when nothing was removed. The work covers the one database in data, so other doctors need
 * calls of their own.
 */
import type { PracticeTaskSettings } from '#shared/tasks/settings.ts';
import { nobody } from '#shared/tasks/task.ts';
import { type DoctorData, sql } from '../../core/database.ts';
import { receiveSoon } from '../arrivals/arrivals.ts';
import { listPeople } from '../people.ts';
import { changeTasks } from '../store/change-tasks.ts';
import { placeOf, type TaskRow } from '../store/rows.ts';
import { readRouting, receiverOfReturned, resultInstruction, writeRouting } from './routing.ts';

/** Takes a doctor's tasks and results off the boards, columns and labels that the practice has removed. */
export function followSettings(
  data: DoctorData,
  settings: PracticeTaskSettings,
  before: PracticeTaskSettings | null,
): void {
  if (before) {
    const { boards } = settings;
    leavePlaces(data, settings, missing(placesOf(before), placesOf(settings)));
    leaveLabels(data, missing(before.labels, settings.labels));
    leaveInstructions(data, missing(before.instructions, settings.instructions));
    const routing = readRouting(data.db);
    const isKept = boards.some(({ uuid }) => uuid === routing.boardUuid);
    const labels = routing.labels.filter((label) => settings.labels.some(({ uuid }) => uuid === label));
    // A person or an empty recipient needs no check here. An AI recipient stays only while its
    // instruction exists in the new settings. Otherwise null is stored, and resultRecipient falls
    // back to an administrator or the first user.
    const isFollowed = routing.recipient?.kind !== 'ai' || !!resultInstruction(routing, settings);
    if ((routing.boardUuid && !isKept) || labels.length < routing.labels.length || !isFollowed)
      writeRouting(data, {
        boardUuid: isKept ? routing.boardUuid : boards[0]!.uuid,
        labels,
        recipient: isFollowed ? routing.recipient : null,
      });
  }
  // Missing earlier settings count as switched off, so this also runs on a first call with enabled
  // settings.
  if (settings.enabled && !before?.enabled) receiveSoon(data);
}

/**
 * Board and column ids share one list. leavePlaces looks for them in column_uuid alone, so a
 * removed board is noticed through its columns, which vanish with it.
 */
const placesOf = ({ boards }: PracticeTaskSettings) => boards.flatMap((board) => [board, ...board.columns]);

const missing = (before: readonly { uuid: string }[], after: readonly { uuid: string }[]): string[] => {
  const kept = new Set(after.map(({ uuid }) => uuid));
  return before.flatMap(({ uuid }) => (kept.has(uuid) ? [] : uuid));
};

/** A done task whose place is gone is shown in the first one if it is opened again. */
function leavePlaces(data: DoctorData, { boards }: PracticeTaskSettings, gone: readonly string[]): void {
  if (!gone.length) return;
  const tasks = data.db.all<TaskRow>`SELECT * FROM tasks
    WHERE column_uuid IN ${sql.list(gone)} AND done_at IS NULL AND deleted_at IS NULL`;
  changeTasks(data, nobody, (changes) => {
    for (const task of tasks) {
      const { boardUuid, columnUuid } = placeOf(boards, task.board_uuid);
      changes.update(task, { board_uuid: boardUuid, column_uuid: columnUuid });
    }
  });
}

function leaveLabels(data: DoctorData, gone: readonly string[]): void {
  if (!gone.length) return;
  // EXISTS yields a task once, even if it carries several of the removed labels.
  const carriers = data.db.all<TaskRow>`SELECT * FROM tasks
    WHERE done_at IS NULL AND deleted_at IS NULL
      AND EXISTS (SELECT 1 FROM json_each(labels) WHERE value IN ${sql.list(gone)})`;
  changeTasks(data, nobody, (changes) => {
    for (const task of carriers) {
      // With labels a, b and c on the task and b gone, a and c are stored in their old order.
      const labels = (JSON.parse(task.labels) as string[]).filter((label) => !gone.includes(label));
      changes.update(task, { labels: JSON.stringify(labels) });
    }
  });
}

/** The AI's tasks under an instruction that is gone go back to whoever gave them. */
function leaveInstructions(data: DoctorData, gone: readonly string[]): void {
  if (!gone.length) return;
  const tasks = data.db.all<TaskRow>`SELECT * FROM tasks WHERE assignee_ai = 1
    AND instruction_uuid IN ${sql.list(gone)} AND done_at IS NULL AND deleted_at IS NULL`;
  const people = listPeople(data.db);
  changeTasks(data, nobody, (changes) => {
    for (const task of tasks) {
      // This is the giver while he is still listed here, else whoever receives results. If there
      // is neither, the task ends up with nobody.
      const receiver = receiverOfReturned(data.db, task.assigned_by_uuid);
      changes.update(task, {
        ...{ assignee_ai: 0, instruction_uuid: null, ai_state: null, ai_claimed_at: null },
        assignee_uuid: receiver,
        assignee_name: people.find(({ uuid }) => uuid === receiver)?.name ?? null,
      });
    }
  });
}
