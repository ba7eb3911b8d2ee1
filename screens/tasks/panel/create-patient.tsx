import { Button, Menu } from '@mantine/core';
import { IconCheck, IconChevronDown, IconUserPlus } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { LabSummary } from '#shared/tasks/task.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { WindowDoctor } from '../../data/operations.ts';
import { usePatientForm } from '../../patients/form/patient-form.tsx';
import { useMoveTask } from './move-task.ts';
import type { SectionProps } from './task-panel.tsx';

/** Makes the card of the person whom a result names, at any doctor of the practice. The task goes there with it. */
export function CreatePatient({
  board,
  task,
  onOpen,
  who,
  onCreated,
}: SectionProps & {
  who: NonNullable<LabSummary['who']>;
  /** The card is at the doctor of the task. */
  onCreated(patientId: number): void;
}) {
  const { t } = useTranslation();
  const { moveTo } = useMoveTask({ task, onOpen });
  const [at, setAt] = useState(task.doctorCode);
  const finish = async (patientId: number) => {
    if (at === task.doctorCode) return onCreated(patientId);
    const { lost } = await moveTo(at, patientId);
    const d = board.doctorOf(at)?.doctorShortName ?? at;
    const message = t('tasks.board.toastMovedToDoctor', 'La tâche est chez {{d}}.', { d });
    notifySuccess([message, lost].filter(Boolean).join(' '));
  };
  const [form, openForm] = usePatientForm((patientId) => void finish(patientId).catch(notifyError));
  const create = (doctorCode: string) => {
    setAt(doctorCode);
    const { surname, name, matricule } = who;
    openForm({ values: { surname, name, matricule } });
  };
  const isOfSeveral = board.colleagues.length > 1;
  const button = (
    <Button
      variant="default"
      leftSection={<IconUserPlus size={16} />}
      rightSection={isOfSeveral && <IconChevronDown size={14} />}
      onClick={isOfSeveral ? undefined : () => create(task.doctorCode)}
    >
      {t('tasks.board.createPatient', 'Créer la fiche')}
    </Button>
  );
  const doctors = [...board.colleagues].sort(
    (one, other) => Number(other.doctorCode === task.doctorCode) - Number(one.doctorCode === task.doctorCode),
  );
  return (
    <>
      {isOfSeveral ? (
        <Menu position="bottom-start">
          <Menu.Target>{button}</Menu.Target>
          <Menu.Dropdown>
            <Menu.Label>{t('tasks.board.dossierOf', 'Patient de')}</Menu.Label>
            {doctors.map(({ doctorCode, doctorName }) => (
              <Menu.Item
                key={doctorCode}
                rightSection={doctorCode === task.doctorCode && <IconCheck size={14} />}
                onClick={() => create(doctorCode)}
              >
                {doctorName}
              </Menu.Item>
            ))}
          </Menu.Dropdown>
        </Menu>
      ) : (
        button
      )}
      <WindowDoctor value={at}>{form}</WindowDoctor>
    </>
  );
}
