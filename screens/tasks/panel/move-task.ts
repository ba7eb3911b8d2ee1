import { useTranslation } from 'react-i18next';
import { useAction } from '../../data/operations.ts';
import { commentDrafts } from '../data/comment-drafts.ts';
import { personName } from '../names.ts';
import { notifyNoteStays } from './patient-actions.tsx';
import { removals } from './removals.ts';
import type { SectionProps } from './task-panel.tsx';

/** Moves the open task to another doctor, and shows it there. */
export function useMoveTask({ task, onOpen }: Pick<SectionProps, 'task' | 'onOpen'>) {
  const { t } = useTranslation();
  // Whoever moves the task tells its failure together with those of his other steps.
  const move = useAction('move-task', { doctor: task.doctorCode, onError: () => {} });
  return {
    isMoving: move.isPending,
    /** `lost` says that the person who had the task doesn't work there. */
    async moveTo(toDoctor: string, toPatientId: number | null) {
      await removals.finish(task.uuid);
      const { task: moved, leavesNote } = await move.mutateAsync({ uuid: task.uuid, toDoctor, toPatientId });
      commentDrafts.moveTo(moved, task);
      onOpen(moved);
      if (leavesNote) notifyNoteStays(t);
      const isLost = !!task.assigneeUuid && moved.assigneeUuid !== task.assigneeUuid;
      const lost = isLost
        ? t('tasks.board.toastAssigneeLost', '{{who}} n’y travaille pas : elle n’est plus attribuée.', {
            who: personName(task.assigneeName, t),
          })
        : '';
      return { moved, lost };
    },
  };
}
