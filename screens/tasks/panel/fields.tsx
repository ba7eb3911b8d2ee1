/*
 * Shows the assignee, the due date, the time from which the task shows, and the labels, each with
 * its picker. The fields keep no state of their own: values come from `task`, and edits go out
 * through `change` as one change of a given kind. Only the time to show takes a detour through
 * `schedule`, which keeps a repetition alive and offers an undo when the task is put off.
 */
import { Button, Group, Stack } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { assigneeOf } from '#shared/tasks/task-changes.ts';
import { notifyWithAction } from '../../ui/pages/notify-with-action.tsx';
import { avatarLabel, avatarOf, TaskAvatar } from '../board/task-pieces.tsx';
import { relativeTime } from '../board/times.ts';
import { LabelChip } from '../labels/label-chip.tsx';
import { AssigneePicker } from '../pickers/assignee-picker.tsx';
import { LabelPicker } from '../pickers/label-picker.tsx';
import { DueField, LaterField, type Schedule } from '../pickers/task-times.tsx';
import type { SectionProps } from './task-panel.tsx';

/** Who does the task, by when, from when it shows, and its labels. */
export function TaskFields({ board, task, now, change }: SectionProps) {
  const { t } = useTranslation();
  // The settings must be loaded before this is rendered, since they are asserted and not waited
  // for.
  const { settings } = board.settings.data!;
  // May be undefined for a doctor whom the board doesn't know. The picker for assignees then
  // appears only if there are instructions to choose from.
  const doctor = board.doctorOf(task.doctorCode);
  const avatar = avatarOf(task);

  // Works out what to store, stores it, and then decides whether a notice is due.
  async function schedule({ showAt, repeat }: Schedule) {
    const before = task;
    // Shown now, a task that comes again goes on doing so.
    const isKept = !showAt && repeat === undefined && !!task.repeat;
    // An empty `showAt` with `repeat` left undefined means "show now". For a task that repeats,
    // the current time is sent with the old `repeat`, so the repetition survives. A `repeat` that
    // is given, even as `null`, is sent as chosen.
    const chosen = isKept ? { showAt: new Date().toISOString(), repeat: task.repeat } : { showAt, repeat };
    // When `change` answers with a falsy value, there is nothing to announce or undo.
    if (!(await change({ kind: 'schedule', ...chosen }))) return;
    // The task may leave the board with that, so the way back is offered.
    if (!showAt || showAt === before.showAt || Date.parse(showAt) <= now) return;
    // Reached only for a new time that is still ahead. If it is 10:00, choosing 9:00 today gives
    // no notice, and choosing tomorrow does. The test uses the chosen `showAt`, so a kept
    // repetition that is shown now gives none either.
    notifyWithAction(
      t('tasks.board.toastScheduled', 'La tâche se montrera : {{d}}', { d: relativeTime(showAt, now, t) }),
      {
        label: t('tasks.board.undo', 'Annuler'),
        // Time and repetition go back together, as the change above may have replaced both.
        run: () => change({ kind: 'schedule', showAt: before.showAt, repeat: before.repeat }),
      },
    );
  }
  return (
    <Stack gap="xs">
      <Group gap="xs">
        {(!!doctor?.people.length || settings.instructions.length > 0) && (
          <AssigneePicker
            people={doctor?.people ?? []}
            me={doctor?.me ?? null}
            instructions={settings.instructions}
            value={assigneeOf(task)}
            onPick={(assignee) => change({ kind: 'assignee', assignee })}
            target={(open) => (
              <Button variant="default" leftSection={<TaskAvatar {...avatar} size={18} />} onClick={open}>
                {avatarLabel(avatar, t)}
              </Button>
            )}
          />
        )}
        <DueField value={task.dueAt} now={now} onChange={(dueAt) => change({ kind: 'due', dueAt })} />
        <LaterField
          value={task.showAt}
          repeat={task.repeat}
          now={now}
          onChange={(chosen) => void schedule(chosen)}
        />
      </Group>
      <Group gap="xs">
        {settings.labels
          .filter(({ uuid }) => task.labels.includes(uuid))
          .map((label) => (
            <LabelChip
              key={label.uuid}
              label={label}
              onRemove={() => change({ kind: 'labels', remove: [label.uuid] })}
            />
          ))}
        <LabelPicker
          settings={settings}
          checked={new Set(task.labels)}
          onToggle={(uuid) =>
            change({ kind: 'labels', ...(task.labels.includes(uuid) ? { remove: [uuid] } : { add: [uuid] }) })
          }
          target={(open) => (
            <Button size="compact-sm" variant="default" onClick={open}>
              {t('tasks.board.addLabel', 'Étiquette')}
            </Button>
          )}
        />
      </Group>
    </Stack>
  );
}
