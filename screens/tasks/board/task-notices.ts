/*
 * Turns changes to open tasks into notices whose button opens the task. Each delta goes to `tell`,
 * which compares the changed tasks with their former state and looks for three things: a task
 * handed to the user, a partial result now complete, and results that have just come in. The first
 * two give a notice per task, the last a single one per doctor with a running count. Two refs
 * carry the former tasks and those counts from one render to the next.
 */
import { useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { PARTIAL_RESULT_LABEL } from '#shared/tasks/default-settings.ts';
import type { TaskRecord } from '#shared/tasks/task.ts';
import { NOTICE_MS, notifyWithAction } from '../../ui/pages/notify-with-action.tsx';
import type { Board } from '../data/board.ts';
import { onTaskDelta, type TaskDelta } from '../data/open-tasks.ts';
import { personName } from '../names.ts';
import { displayName, personOf, shownTitle } from './task-pieces.tsx';

/** An older result isn't news, for example once a colleague's database is back. */
const NEWS_MS = 10 * 60_000;

/** Tells what others have done while the board is open: a task for oneself, a complete result, new results. */
export function useTaskNotices(board: Board, open: (task: TaskRecord) => void): void {
  const { t } = useTranslation();
  /** By doctor, how many new results the notice on screen counts. */
  const counted = useRef(new Map<string, { count: number; at: number }>()).current;
  /** The tasks as they were last shown, at whichever doctor: one that changes doctor, or comes back, is no news. */
  const known = useRef(new Map<string, TaskRecord>()).current;
  // Entries are added or replaced but never removed, which is how a task that left the list still
  // has a former state when it returns.
  useEffect(() => {
    for (const task of board.tasks) known.set(task.uuid, task);
  }, [board.tasks]);
  const tell = ({ doctorCode, isNews, changed }: TaskDelta) => {
    const doctor = board.doctorOf(doctorCode);
    // A delta for a doctor who isn't on this board is dropped along with those that aren't news.
    if (!isNews || !doctor) return;
    const me = doctor.me?.uuid;
    const notify = (message: string, task: TaskRecord, group: string) =>
      notifyWithAction(message, {
        label: t('tasks.board.open', 'Ouvrir'),
        // The doctor's code is part of the group, so notices of the same sort for two doctors
        // don't fall into one group.
        run: () => open(task),
        group: `${group}:${doctorCode}`,
        color: 'petrol',
      });
    const results: TaskRecord[] = [];
    // The state that comes with the delta wins; the remembered one is used only where `before` is
    // undefined.
    for (const { task, before = known.get(task.uuid) } of changed) {
      const isMine = !!me && task.assigneeUuid === me;
      // The AI had the task and no person is recorded as having assigned it since.
      const isFromAi = !!before?.assigneeAi && !task.assignedByUuid;
      const isFromOther = !!task.assignedByUuid && task.assignedByUuid !== me;
      // A task that was already the user's, or that the user took, says nothing. One without a
      // former state can pass, so a new task from a colleague is announced.
      if (isMine && before?.assigneeUuid !== me && (isFromAi || isFromOther))
        notify(
          t('tasks.board.toastAssigned', '{{who}} vous confie : {{title}}', {
            who: isFromAi ? t('tasks.board.aiFull', 'Assistant IA') : personName(task.assignedByName, t),
            title: shownTitle(task),
          }),
          task,
          'assign',
        );
      // Both signs must be gone, the document's own mark and the label, before a result counts as
      // complete.
      const isWhole = !task.document?.partial && !task.labels.includes(PARTIAL_RESULT_LABEL);
      if (before?.labels.includes(PARTIAL_RESULT_LABEL) && task.document && isWhole) {
        const p = displayName(task.patient) || shownTitle(task);
        // Only a change of assignee names the person; if the same one keeps the task, the plain
        // wording is used.
        const isGivenOn = !!task.assigneeUuid && task.assigneeUuid !== before.assigneeUuid;
        notify(
          task.assigneeAi
            ? t('tasks.board.toastCompleteAi', 'Résultat complet, l’IA le reprend : {{p}}', { p })
            : isGivenOn
              ? t('tasks.board.toastCompleteBack', 'Résultat complet, maintenant chez {{who}} : {{p}}', {
                  p,
                  who: personName(task.assigneeName, t),
                })
              : t('tasks.board.toastComplete', 'Résultat complet : {{p}}', { p }),
          task,
          'complete',
        );
      }
      const arrivedAt = Date.parse(task.regiboxNotifiedAt ?? task.createdAt);
      // A result that arrived nine minutes ago still counts, one of ten minutes no longer does.
      if (!before && task.source === 'regibox' && Date.now() - arrivedAt < NEWS_MS) results.push(task);
    }
    const [first] = results;
    if (!first) return;
    const { doctorShortName: d } = doctor;
    const before = counted.get(doctorCode);
    // While the last notice is recent enough to be on screen, its count goes on: two results
    // followed by one more make three. After `NOTICE_MS` the count starts afresh. Each new batch
    // renews the time.
    const isShown = before && Date.now() - before.at < NOTICE_MS;
    const count = results.length + (isShown ? before.count : 0);
    counted.set(doctorCode, { count, at: Date.now() });
    notify(
      t('tasks.board.toastRegibox', {
        count,
        p: personOf(first)?.name || shownTitle(first),
        d,
        defaultValue_one: 'Nouveau résultat pour {{d}} : {{p}}',
        defaultValue_other: '{{count}} nouveaux résultats pour {{d}}',
      }),
      first,
      'results',
    );
  };
  // The subscription below is made once, so it calls through this ref to reach the `tell` of the
  // latest render. Called directly, it would keep the board, `open` and language of the first one.
  // The effect returns what `onTaskDelta` gives back, for React to call on unmounting.
  const latest = useRef(tell);
  latest.current = tell;
  useEffect(() => onTaskDelta((delta) => latest.current(delta)), []);
}
