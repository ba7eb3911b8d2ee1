/*
 * Gives the parts of the panel one common way to move a task to another doctor. `moveTo` settles
 * pending removals, sends the move, takes the comment draft along and only then opens the moved
 * task. What it returns lets the caller write a single message, including who has the task now if
 * that changed.
 */
import type { TFunction } from 'i18next';
import { useTranslation } from 'react-i18next';
import type { TaskRecord } from '#shared/tasks/task.ts';
import { assigneeOf } from '#shared/tasks/task-changes.ts';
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
    /** `lost` says who has the task there, if it isn't whoever had it. */
    async moveTo(toDoctor: string, toPatientId: number | null) {
      // Must be done while the task is still where its removals were made. If it fails, the move
      // isn't sent.
      await removals.finish(task.uuid);
      const { task: moved, leavesNote } = await move.mutateAsync({ uuid: task.uuid, toDoctor, toPatientId });
      // Goes before `onOpen`, so that the comment field finds the draft under the moved task when
      // it opens.
      commentDrafts.moveTo(moved, task);
      onOpen(moved);
      if (leavesNote) notifyNoteStays(t);
      return { moved, lost: hasSameAssignee(moved, task) ? '' : newAssigneeText(moved, task, t) };
    },
  };
}

/**
 * Compares by content, not identity. As JSON text depends on the order of keys, `assigneeOf` must
 * build them in the same order for both tasks.
 */
export const hasSameAssignee = (one: TaskRecord, other: TaskRecord): boolean =>
  JSON.stringify(assigneeOf(one)) === JSON.stringify(assigneeOf(other));

/**
 * Called only when the assignee differs. The new one is named first, the AI before a person. With
 * nobody assigned now, the text names whoever lost the task, or is empty if no person had it.
 */
function newAssigneeText(moved: TaskRecord, task: TaskRecord, t: TFunction): string {
  if (moved.assigneeAi) return t('tasks.board.toastAssignedAiThere', 'L’IA s’en occupe d’abord.');
  if (moved.assigneeUuid)
    return t('tasks.board.toastAssignedThere', 'Elle y est attribuée à {{who}}.', {
      who: personName(moved.assigneeName, t),
    });
  if (!task.assigneeUuid) return '';
  return t('tasks.board.toastAssigneeLost', '{{who}} n’y travaille pas : elle n’est plus attribuée.', {
    who: personName(task.assigneeName, t),
  });
}
