import { Button, Menu } from '@mantine/core';
import { IconCheck, IconChevronDown, IconUserPlus } from '@tabler/icons-react';
import { type ReactNode, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { numberForCard } from '#shared/labs/person.ts';
import type { LabSummary } from '#shared/tasks/task.ts';
import { notifyError, notifySuccess, notifyWarning } from '../../data/notifications.ts';
import { WindowDoctor } from '../../data/operations.ts';
import { usePatientForm } from '../../patients/form/patient-form.tsx';
import { useMoveTask } from './move-task.ts';
import type { SectionProps } from './task-panel.tsx';

type Named = NonNullable<LabSummary['who']>;

/**
 * The form for the card of the person whom a result names, at any doctor of the practice. The task goes there with it,
 * unless somebody has filed it meanwhile. `const [form, createCard] = useNewCard(section, onCreated)` belongs to the
 * section, since the button goes once the task has a patient. `onCreated` gets a card at the doctor of the task.
 */
export function useNewCard(
  { board, task, onOpen }: SectionProps,
  onCreated: (patientId: number) => void,
): [ReactNode, (who: Named, doctorCode: string) => void] {
  const { t } = useTranslation();
  const { moveTo } = useMoveTask({ task, onOpen });
  const [at, setAt] = useState(task.doctorCode);
  // The card may take seconds to be stored.
  const latest = useRef(task);
  latest.current = task;
  const finish = async (patientId: number) => {
    if (latest.current.patient) {
      if (latest.current.patient.id === patientId) return;
      return notifyWarning(
        t('tasks.board.filedMeanwhile', 'La tâche reste là où quelqu’un l’a classée entre-temps.'),
      );
    }
    if (at === task.doctorCode) return onCreated(patientId);
    const { lost } = await moveTo(at, patientId);
    const d = board.doctorOf(at)?.doctorShortName ?? at;
    const message = t('tasks.board.toastMovedToDoctor', 'La tâche est chez {{d}}.', { d });
    notifySuccess([message, lost].filter(Boolean).join(' '));
  };
  const [form, openForm] = usePatientForm((patientId) => void finish(patientId).catch(notifyError));
  return [
    <WindowDoctor key="form" value={at}>
      {form}
    </WindowDoctor>,
    (who, doctorCode) => {
      setAt(doctorCode);
      openForm({ values: { surname: who.surname, name: who.name, matricule: numberForCard(who) } });
    },
  ];
}

/** Leads to a new card: at the task's doctor, or at the one who is chosen. */
export function CreatePatient({
  board,
  task,
  create,
}: Pick<SectionProps, 'board' | 'task'> & { create(doctorCode: string): void }) {
  const { t } = useTranslation();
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
  if (!isOfSeveral) return button;
  return (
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
  );
}
