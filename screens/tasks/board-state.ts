import { useAnswer } from '../data/operations.ts';
import { useHasPage } from '../shell/context.ts';

export const BOARD = '/tasks';

/** The practice's settings, once there is a board. */
export const useBoardSettings = () =>
  useAnswer('get-task-settings', {}, { enabled: useHasPage(BOARD) }).data?.settings;

/** Whether the practice works with the task board. */
export const useIsBoardOn = (): boolean => useBoardSettings()?.enabled === true;
