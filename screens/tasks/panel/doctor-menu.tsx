import { Button, Menu } from '@mantine/core';
import { IconCheck, IconChevronDown } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { makeRequest, useAction } from '../../data/operations.ts';
import { bringPatient } from '../../patients/practice/same-person.tsx';
import { notifyWithAction } from '../../ui/notify-with-action.tsx';
import { notifyNoteStays } from './patient-actions.tsx';
import type { SectionProps } from './task-panel.tsx';

/** Hands the task to another doctor of the practice, with its patient, whose card there is found or made first. */
export function DoctorMenu({ board, task, onOpen }: SectionProps) {
  const { t } = useTranslation();
  const move = useAction('move-task', { doctor: task.doctorCode });
  const own = board.doctorOf(task.doctorCode);

  async function moveTo(toDoctor: string) {
    const { uuid, doctorCode: from, patient } = task;
    const card = patient && (await bringPatient({ fromDoctor: from, patientId: patient.id }, toDoctor));
    const moved = await move.mutateAsync({ uuid, toDoctor, toPatientId: card?.patientId ?? null });
    onOpen(moved.task);
    if (moved.leavesNote) notifyNoteStays(t);
    notifyWithAction(
      t('tasks.board.toastMovedToDoctor', 'La tâche est chez {{d}}.', {
        d: board.doctorOf(toDoctor)?.doctorShortName ?? toDoctor,
      }),
      {
        label: t('tasks.board.undo', 'Annuler'),
        run: async () => {
          const back = { uuid: moved.task.uuid, toDoctor: from, toPatientId: patient?.id ?? null };
          onOpen((await makeRequest('move-task', back, toDoctor)).task);
        },
      },
    );
  }
  return (
    <Menu position="bottom-end">
      <Menu.Target>
        <Button
          size="compact-sm"
          variant="default"
          loading={move.isPending}
          rightSection={<IconChevronDown size={14} />}
          title={t('tasks.board.changeDoctor', 'Confier à un autre médecin')}
        >
          {own?.doctorShortName ?? task.doctorCode}
        </Button>
      </Menu.Target>
      <Menu.Dropdown>
        <Menu.Label>{t('tasks.board.doctorField', 'Médecin')}</Menu.Label>
        {board.doctors.map(({ doctorCode, doctorName }) => (
          <Menu.Item
            key={doctorCode}
            rightSection={doctorCode === task.doctorCode && <IconCheck size={14} />}
            disabled={doctorCode === task.doctorCode}
            onClick={() => void moveTo(doctorCode).catch(() => {})}
          >
            {doctorName}
          </Menu.Item>
        ))}
      </Menu.Dropdown>
    </Menu>
  );
}
