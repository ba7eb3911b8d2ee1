import { Button, Group, Text } from '@mantine/core';
import { IconUserPlus } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { makeRequest } from '../../data/operations.ts';
import { useOpenPatient } from '../../patients/current-patient.ts';
import { usePatientForm } from '../../patients/form/patient-form.tsx';
import { useHandOver } from '../../patients/open/hand-over.ts';
import { PatientPicker } from '../../patients/search/patient-picker.tsx';
import { notifyWithAction } from '../../ui/notify-with-action.tsx';
import { displayName } from '../board/task-pieces.tsx';
import { useIsOwn } from './own-task.ts';
import type { SectionProps } from './task-panel.tsx';

/** For whom the task is, with the way to the record; for a result of somebody unknown, the way to a card. */
export function PatientSection({ board, task, change, onOpen }: SectionProps) {
  const { t } = useTranslation();
  const [isChoosing, setIsChoosing] = useState(false);
  const openPatient = useOpenPatient();
  const handOver = useHandOver();
  const isOwn = useIsOwn(task);
  const doctorName = board.doctorOf(task.doctorCode)?.doctorName ?? task.doctorCode;
  const who = task.labSummary?.who;

  const take = async (patientId: number | null) => {
    setIsChoosing(false);
    if (patientId === (task.patient?.id ?? null)) return;
    if (task.scanFiledPages.length && patientId !== null) {
      // Some pages are in other records already: the others go into this one.
      const { uuid, doctorCode: toDoctor } = task;
      const split = await makeRequest(
        'split-scan',
        { uuid, pages: 'rest', toDoctor, toPatientId: patientId },
        toDoctor,
      );
      return onOpen(split.task);
    }
    const before = task.patient;
    if (!(await change({ kind: 'patient', patientId })) || !before) return;
    notifyWithAction(t('tasks.board.toastPatientChanged', 'La tâche a changé de patient.'), {
      label: t('tasks.board.undo', 'Annuler'),
      run: () => change({ kind: 'patient', patientId: before.id }),
    });
  };
  const [form, openForm] = usePatientForm((patientId) => void take(patientId));

  if (isChoosing || (!task.patient && !who))
    return (
      <PatientPicker
        aria-label={t('tasks.board.patient', 'Patient')}
        autoFocus={isChoosing}
        value={task.patient?.id ?? null}
        onChange={(patientId) => void take(patientId)}
      />
    );
  if (!task.patient)
    return (
      <div>
        <Text fw={600} c="var(--mantine-color-orange-text)">
          {displayName(who!)}
        </Text>
        <Text size="sm" c="dimmed">
          {t('tasks.board.patNotFound', 'Sans fiche dans ce cabinet')} {who!.matricule}
        </Text>
        <Group gap="sm" mt="xs">
          <Button
            variant="default"
            leftSection={<IconUserPlus size={16} />}
            onClick={() =>
              openForm({ values: { surname: who!.surname, name: who!.name, matricule: who!.matricule } })
            }
          >
            {t('tasks.board.createPatient', 'Créer la fiche')}
          </Button>
          <Button variant="subtle" onClick={() => setIsChoosing(true)}>
            {t('tasks.board.findPatient', 'Chercher')}
          </Button>
        </Group>
        {form}
      </div>
    );
  const { patient } = task;
  return (
    <Group justify="space-between" wrap="nowrap">
      <div>
        <Button
          variant="transparent"
          p={0}
          size="compact-md"
          title={
            isOwn
              ? t('notificationsPage.goToPatient', 'Ouvrir le dossier')
              : t('tasks.board.inDossierOf', 'Ouvrir le dossier chez {{d}}', { d: doctorName })
          }
          onClick={() =>
            isOwn ? void openPatient(patient.id) : handOver(task.doctorCode, { patientId: patient.id })
          }
        >
          {displayName(patient)}
        </Button>
        <Text size="sm" c="dimmed">
          {[printedDay(patient.birthDate), patient.phone, patient.email].filter(Boolean).join(' · ')}
        </Text>
      </div>
      <Button size="compact-sm" variant="subtle" flex="none" onClick={() => setIsChoosing(true)}>
        {t('tasks.board.changePatient', 'Changer')}
      </Button>
    </Group>
  );
}
