import { Button, Group, Stack } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { assigneeOf } from '#shared/tasks/task-changes.ts';
import { notifyWithAction } from '../../ui/notify-with-action.tsx';
import { avatarLabel, avatarOf, TaskAvatar } from '../board/task-pieces.tsx';
import { relativeTime, repetitionInWords } from '../board/times.ts';
import { LabelChip } from '../labels/label-chip.tsx';
import { AssigneePicker } from '../pickers/assignee-picker.tsx';
import { LabelPicker } from '../pickers/label-picker.tsx';
import { duePresets, laterPresets } from '../pickers/when.ts';
import { WhenPicker } from '../pickers/when-picker.tsx';
import type { SectionProps } from './task-panel.tsx';

/** Who does the task, by when, from when it shows, and its labels. */
export function TaskFields({ board, task, now, change }: SectionProps) {
  const { t } = useTranslation();
  const { settings } = board.settings.data!;
  const doctor = board.doctorOf(task.doctorCode);
  const avatar = avatarOf(task);

  /** The task may leave the board with that, so the way back is offered. */
  async function postpone(showAt: string | null) {
    const { showAt: before, repeat } = task;
    if (!(await change({ kind: 'schedule', showAt, repeat: showAt ? undefined : null })) || !showAt) return;
    notifyWithAction(
      t('tasks.board.toastScheduled', 'La tâche se montrera : {{d}}', { d: relativeTime(showAt, now, t) }),
      {
        label: t('tasks.board.undo', 'Annuler'),
        run: () => change({ kind: 'schedule', showAt: before, repeat }),
      },
    );
  }
  return (
    <Stack gap="xs">
      <Group gap="xs">
        {(!!doctor?.people.length || task.assigneeAi) && (
          <AssigneePicker
            people={doctor?.people ?? []}
            me={doctor?.me ?? null}
            value={assigneeOf(task)}
            onPick={(assignee) => change({ kind: 'assignee', assignee })}
            target={(open) => (
              <Button variant="default" leftSection={<TaskAvatar {...avatar} size={18} />} onClick={open}>
                {avatarLabel(avatar, t)}
              </Button>
            )}
          />
        )}
        <WhenPicker
          presets={duePresets}
          defaultTime="18:00"
          value={task.dueAt}
          clearLabel={t('tasks.board.dueClear', 'Sans échéance')}
          onChange={(dueAt) => change({ kind: 'due', dueAt })}
          target={(open) => (
            <Button variant="default" onClick={open}>
              {task.dueAt
                ? t('tasks.board.dueTitle', 'À faire pour {{d}}', { d: relativeTime(task.dueAt, now, t) })
                : t('tasks.board.dueField', 'Échéance')}
            </Button>
          )}
        />
        <WhenPicker
          presets={laterPresets}
          defaultTime="09:00"
          value={task.showAt}
          clearLabel={t('tasks.board.removeSchedule', 'Montrer tout de suite')}
          onChange={(showAt) => void postpone(showAt)}
          repeat={{
            value: task.repeat,
            onChange: (repeat) => task.showAt && change({ kind: 'schedule', showAt: task.showAt, repeat }),
          }}
          target={(open) => (
            <Button variant="default" onClick={open}>
              {task.showAt && Date.parse(task.showAt) > now
                ? [relativeTime(task.showAt, now, t), task.repeat && repetitionInWords(task.repeat, t)]
                    .filter(Boolean)
                    .join(' · ')
                : t('tasks.board.schedTitle', 'Montrer plus tard')}
            </Button>
          )}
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
            <Button size="compact-sm" variant="subtle" onClick={open}>
              {t('tasks.board.addLabel', 'Étiquette')}
            </Button>
          )}
        />
      </Group>
    </Stack>
  );
}
