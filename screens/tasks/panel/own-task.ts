import { useNavigate } from 'react-router';
import type { TaskRecord } from '#shared/tasks/task.ts';
import { useHandOver } from '../../patients/open/hand-over.ts';
import { useInstallation } from '../../shell/context.ts';

/** Whether the window has the account of the task's doctor open. */
export const useIsOwn = ({ doctorCode }: Pick<TaskRecord, 'doctorCode'>): boolean =>
  useInstallation().doctor === doctorCode;

/** Opens a page in the account of the task's doctor, to which the window goes over first if it shows another one's. */
export function useGoInAccount(task: TaskRecord): (route: string, state: object) => void {
  const isOwn = useIsOwn(task);
  const navigate = useNavigate();
  const handOver = useHandOver();
  return (route, state) =>
    isOwn ? void navigate(route, { state }) : handOver(task.doctorCode, { route, state });
}
