/*
 * Turns the tasks of a patient into rows of the record's history. `entries` maps each task to a
 * row dated by its creation and puts the task itself in `record`, from where the open action and
 * the button get it back. A task whose consultation is in the same history is flagged as shown
 * elsewhere.
 */
import type { TFunction } from 'i18next';
import { localMoment } from '#shared/dates.ts';
import type { TaskRecord } from '#shared/tasks/task.ts';
import type { HistoryRows } from '../../record/history/history-kind.ts';
import { abnormalValues, avatarLabel, avatarOf, shownTitle } from '../board/task-pieces.tsx';
import { relativeTime } from '../board/times.ts';
import { TASKS } from '../board-state.ts';
import { HistoryTaskButton, openTask } from './patient-tasks.tsx';

/** The tasks of the patient in the history of the record. */
export const taskRows: HistoryRows<TaskRecord> = {
  entries: ({ tasks = [], consultations }, { t }) =>
    tasks.map((task) => ({
      key: `task-${task.uuid}`,
      date: localMoment(new Date(task.createdAt)),
      categories: [TASKS],
      isShownElsewhere: consultations.some(({ id }) => id === task.consultationId),
      title: shownTitle(task),
      marks: [statusOf(task, t)],
      // Without a summary, or with a count of 0, there is no line at all.
      lines: () => (task.labSummary?.count ? [{ text: abnormalValues(task.labSummary) }] : []),
      record: task,
    })),

  useActions: ({ record }, host) => ({ open: () => openTask(record, host) }),

  Attachment: ({ item, host }) => <HistoryTaskButton task={item.record} host={host} />,
};

/**
 * The first match wins: a finished task reads as done even if its showAt lies ahead. A showAt that
 * has passed falls through to the avatar, whose kind 'none' gives the open text.
 */
function statusOf(task: TaskRecord, t: TFunction): string {
  if (task.doneAt) return t('tasks.board.statusDone', 'terminée');
  const now = Date.now();
  if (task.showAt && Date.parse(task.showAt) > now)
    return t('tasks.board.statusPlanned', 'prévue : {{d}}', { d: relativeTime(task.showAt, now, t) });
  const avatar = avatarOf(task);
  return avatar.kind === 'none' ? t('tasks.board.statusOpen', 'à faire') : avatarLabel(avatar, t);
}
