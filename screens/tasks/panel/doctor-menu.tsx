/*
 * Offers the doctors of the practice and moves the task to the chosen one. `handOver` goes in a
 * fixed order: the patient's card at the receiving doctor, then the move with that card's id, then
 * the notice. If the task stayed its own, the notice offers `takeBack`, which sends the reverse
 * move and restores the assignee where needed.
 */
import { Button, Menu } from '@mantine/core';
import { IconCheck, IconChevronDown } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { assigneeOf } from '#shared/tasks/task-changes.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { makeRequest } from '../../data/operations.ts';
import { bringPatient } from '../../patients/practice/same-person.tsx';
import { notifyWithAction } from '../../ui/pages/notify-with-action.tsx';
import { hasSameAssignee, useMoveTask } from './move-task.ts';
import type { SectionProps } from './task-panel.tsx';

/** Hands the task to another doctor of the practice, with its patient, whose card there is found or made first. */
export function DoctorMenu({ board, task, onOpen }: SectionProps) {
  const { t } = useTranslation();
  const { isMoving, moveTo } = useMoveTask({ task, onOpen });
  const { doctorCode: from, patient } = task;

  async function handOver(toDoctor: string) {
    // The move needs the id of the card at the receiving doctor, not the one in `task.patient`. If
    // this step fails, the task hasn't moved. A task without a patient skips it and moves with
    // `null`.
    const card = patient && (await bringPatient({ fromDoctor: from, patientId: patient.id }, toDoctor));
    const { moved, lost } = await moveTo(toDoctor, card?.patientId ?? null);
    const d = board.doctorOf(toDoctor)?.doctorShortName ?? toDoctor;
    const message = t('tasks.board.toastMovedToDoctor', 'La tâche est chez {{d}}.', { d });
    // `lost` is empty when the assignee stayed the same, and the filter then keeps a trailing
    // space out of the message.
    const told = [message, lost].filter(Boolean).join(' ');
    // It joined the colleague's own task for the same exam, which would leave his records with it.
    if (moved.uuid !== task.uuid) return notifySuccess(told);
    notifyWithAction(told, {
      label: t('tasks.board.undo', 'Annuler'),
      // Gets `moved`, since the way back starts from the task as it is at the new doctor.
      run: () => takeBack(moved).catch(notifyError),
    });
  }
  async function takeBack({ uuid, doctorCode }: typeof task) {
    // `from` and `patient` are still those from before the handover, so the patient's original id
    // is used and no card has to be looked up.
    const back = { uuid, toDoctor: from, toPatientId: patient?.id ?? null };
    const { task: here } = await makeRequest('move-task', back, doctorCode);
    const changes = [{ kind: 'assignee' as const, assignee: assigneeOf(task) }];
    // The move itself may leave another assignee than before. Only then is a second request sent,
    // now for `from`, because the task is already back there.
    if (!hasSameAssignee(here, task)) await makeRequest('update-task', { uuid: here.uuid, changes }, from);
    onOpen(here);
  }
  return (
    <Menu position="bottom-end">
      <Menu.Target>
        <Button
          size="compact-sm"
          variant="default"
          loading={isMoving}
          rightSection={<IconChevronDown size={14} />}
          title={t('tasks.board.changeDoctor', 'Confier à un autre médecin')}
        >
          {board.doctorOf(from)?.doctorShortName ?? from}
        </Button>
      </Menu.Target>
      <Menu.Dropdown>
        <Menu.Label>{t('tasks.board.doctorField', 'Médecin')}</Menu.Label>
        {board.colleagues.map(({ doctorCode, doctorName }) => (
          <Menu.Item
            key={doctorCode}
            rightSection={doctorCode === from && <IconCheck size={14} />}
            disabled={doctorCode === from}
            onClick={() => void handOver(doctorCode).catch(notifyError)}
          >
            {doctorName}
          </Menu.Item>
        ))}
      </Menu.Dropdown>
    </Menu>
  );
}
