/*
 * Connects the record of a patient with the task board: a button in the history opens an existing
 * task, and another starts a new one for the open patient. Both paths end in a dialog, the first
 * through the host's openDialog, the second through local state.
 */
import { ActionIcon, Button, Tooltip } from '@mantine/core';
import { IconLayoutKanban } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TaskRecord } from '#shared/tasks/task.ts';
import { notifySuccess } from '../../data/notifications.ts';
import type { RowHost } from '../../record/history/history-kind.ts';
import { useIsBoardOn, usePatientTasks } from '../board-state.ts';
import { useBoard } from '../data/board.ts';
import { NewTaskDialog } from '../new-task/new-task-dialog.tsx';
import { TaskWindow } from './task-window.tsx';

export const openTask = (task: TaskRecord, host: RowHost): void =>
  host.openDialog((close) => <TaskWindow task={task} onClose={close} />);

export function HistoryTaskButton({ task, host }: { task: TaskRecord; host: RowHost }) {
  const { t } = useTranslation();
  return (
    <Button
      size="compact-xs"
      variant="subtle"
      // The keyboard opens the task from the row's menu.
      tabIndex={-1}
      style={{ justifySelf: 'start' }}
      leftSection={<IconLayoutKanban size={14} />}
      title={task.title}
      onClick={() => openTask(task, host)}
    >
      {t('tasks.board.historyTask', 'Tâche')}
    </Button>
  );
}

/** Leads from a task's note in the record to the task. */
export function ConsultationTask({ consultationId, host }: { consultationId: number; host: RowHost }) {
  // While the tasks load, `tasks` is undefined and nothing is drawn; the same holds for a
  // consultation that has no task.
  const tasks = usePatientTasks(host.patientId).data?.tasks;
  const task = tasks?.find((each) => each.consultationId === consultationId);
  return task ? <HistoryTaskButton task={task} host={host} /> : null;
}

/** Starts a task about the patient of the open record. */
export function NewPatientTask({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  const [isOpen, setIsOpen] = useState(false);
  // The hook itself runs on each render and only its result decides. A hook added below this
  // return would break React's fixed order of hooks.
  if (!useIsBoardOn()) return null;
  const label = t('tasks.board.newPatientTask', 'Nouvelle tâche pour ce patient');
  return (
    <>
      <Tooltip label={label}>
        <ActionIcon aria-label={label} onClick={() => setIsOpen(true)}>
          <IconLayoutKanban size={18} />
        </ActionIcon>
      </Tooltip>
      {isOpen && <PatientTaskDialog patientId={patientId} onClose={() => setIsOpen(false)} />}
    </>
  );
}

/**
 * Mounted only while open, so its useBoard runs no earlier than the click. Until the settings and
 * a first doctor are there it draws nothing, but isOpen stays true, and the dialog then appears
 * without a second click.
 */
function PatientTaskDialog({ patientId, onClose }: { patientId: number; onClose(): void }) {
  const { t } = useTranslation();
  const board = useBoard({ withTasks: false });
  // The new task is given to the first doctor of the board.
  const doctorCode = board.doctors[0]?.doctorCode;
  if (!board.settings.data || !doctorCode) return null;
  return (
    <NewTaskDialog
      board={board}
      given={{ doctorCode, patientId }}
      onClose={onClose}
      onCreated={() => notifySuccess(t('tasks.board.toastCreated', 'La tâche est créée.'))}
    />
  );
}
