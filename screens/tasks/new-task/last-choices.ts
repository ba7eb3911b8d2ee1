import { asObject, parseJson } from '#shared/json.ts';
import type { Assignee } from '#shared/tasks/task-changes.ts';
import type { Board } from '../data/board.ts';

/** What was chosen last on this computer. Check it against what exists now. */
function lastChoice<Choice extends object>(key: string) {
  return {
    read: (): Partial<Choice> => asObject(parseJson(localStorage.getItem(key) ?? '')) as Partial<Choice>,
    write: (choice: Choice): void => localStorage.setItem(key, JSON.stringify(choice)),
  };
}

export const lastScan = lastChoice<{ doctorCode: string; boardUuid: string; assignee: Assignee }>(
  'tasks-last-scan',
);
export const lastNewTask = lastChoice<{ doctorCode: string }>('tasks-last-new-task');

/** The doctor to begin with: the only one, or the one chosen last. Else none, so that nobody gets another's task. */
export const onlyOrLastDoctor = ({ doctors }: Pick<Board, 'doctors'>, last: string | undefined): string =>
  (doctors.length === 1 ? doctors[0] : doctors.find(({ doctorCode }) => doctorCode === last))?.doctorCode ??
  '';
