/*
 * Lets the user pick another patient for a file and sends the move. The picked id is looked up
 * first, so that the name and birth date can be checked before submitting and the name can appear
 * in the success message.
 */
import { Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { fullName, joined } from '#shared/documents/people.ts';
import { shownIdentity } from '#shared/patients/card.ts';
import type { PatientFile } from '#shared/records/aggregate.ts';
import { useAction } from '../../data/operations.ts';
import { usePatient } from '../../patients/current-patient.ts';
import { PatientPicker } from '../../patients/search/patient-picker.tsx';
import { Form } from '../../ui/forms/form.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { displayTitle } from '../stored/stored-document.ts';

/** Moves a document that was filed with the wrong patient. */
export function MoveFileDialog({ file, onClose }: { file: PatientFile; onClose(): void }) {
  const { t } = useTranslation();
  const [patientId, setPatientId] = useState<number | null>(null);
  // Undefined while nobody is picked or the lookup is still running. The form then counts as
  // incomplete, so an id alone isn't enough to move the file.
  const patient = usePatient(patientId).data;
  const move = useAction('move-file', {
    done: t('files.moved', 'Le document est dans le dossier de {{name}}.', {
      name: patient ? fullName(patient) : '',
    }),
    onSuccess: onClose,
  });
  // Picking the file's present patient leaves the form incomplete too. `before` tells the request
  // which patient the file had when the dialog showed it.
  return (
    <Dialog title={t('historyRowMenu.move', 'Déplacer vers un autre patient')} onClose={onClose}>
      <Form
        submit={t('files.move', 'Déplacer')}
        isComplete={!!patient && patientId !== file.patient_id}
        onSubmit={() => move.mutateAsync({ fileId: file.id, patientId, before: file.patient_id })}
        onCancel={onClose}
      >
        <Text>{displayTitle(file) || file.name}</Text>
        <PatientPicker
          data-autofocus
          keepsText
          label={t('files.newPatient', 'Patient')}
          value={patientId}
          onChange={setPatientId}
        />
        {patient && (
          <Text>{joined(' · ', fullName(patient), printedDay(shownIdentity(patient).birth_date))}</Text>
        )}
      </Form>
    </Dialog>
  );
}
