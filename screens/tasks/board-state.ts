import type { TaskRecord } from '#shared/tasks/task.ts';
import { fetchAnswer, keepWhileStale, knownAnswer, useAnswer } from '../data/operations.ts';
import { useHasPage } from '../shell/context.ts';

export const BOARD = '/tasks';

// The board opens at once, also after hours on other pages.
keepWhileStale('get-task-settings');
keepWhileStale('get-task-context');

/** Where a task stands beside its board. */
export const boardPathOf = ({
  doctorCode,
  uuid,
  boardUuid,
}: Pick<TaskRecord, 'doctorCode' | 'uuid'> & { boardUuid?: string }): string =>
  `${BOARD}?${new URLSearchParams({ ...(boardUuid && { view: boardUuid }), task: `${doctorCode}:${uuid}` })}`;

/** The practice's settings, once there is a board. */
export const useBoardSettings = () =>
  useAnswer('get-task-settings', {}, { enabled: useHasPage(BOARD) }).data?.settings;

/** Whether the practice works with the task board. */
export const useIsBoardOn = (): boolean => useBoardSettings()?.enabled === true;

/** The patient's tasks, also the finished ones, while the practice works with the board. */
export const usePatientTasks = (patientId: number) =>
  useAnswer('list-patient-tasks', { patientId, includeDone: true }, { enabled: useIsBoardOn() });

/** Reads them ahead of the record's page. The rail has asked already whether there is a board. */
export const readPatientTasksAhead = (patientId: number, doctor: string | undefined): void => {
  if (knownAnswer('get-task-settings', {}, doctor)?.settings.enabled)
    void fetchAnswer('list-patient-tasks', { patientId, includeDone: true }, doctor).catch(() => {});
};

/** Reads the board's tasks in idle time, if the practice works with it. */
export async function readBoardAhead(doctor: string): Promise<void> {
  const answer = await fetchAnswer('get-task-settings', {}, doctor).catch(() => null);
  if (answer?.settings.enabled) await (await import('./data/open-tasks.ts')).readOpenTasksAhead(doctor);
}

/** The category of tasks in a patient's history. */
export const TASKS = 'Tasks';
