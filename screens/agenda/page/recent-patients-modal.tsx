/*
 * Lists the patient records that were opened lately and opens the one that is clicked. The list
 * comes from one query; a click hands its entry to a mutation, which calls the dossier opener with
 * the entry's doctor code and patient id. If the opening fails, its error appears above the list,
 * which stays in place for another try.
 */
import { Alert, Loader, NavLink } from '@mantine/core';
import { useMutation } from '@tanstack/react-query';
import { useTranslation } from 'react-i18next';
import { printedMoment } from '#shared/dates.ts';
import { type AnswerOf, useAnswer } from '../../data/operations.ts';
import { errorText } from '../../data/refusals.ts';
import { moveFocus } from '../../ui/lists/arrow-keys.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Answered, Empty } from '../../ui/pages/states.tsx';
import { useOpenDoctorDossier } from '../open-dossier.ts';

/** The records that were last opened on this computer, at any doctor. */
export function RecentPatientsModal({ onClose }: { onClose(): void }) {
  const { t } = useTranslation();
  const recent = useAnswer('get-recent-patients', {});
  const openDossier = useOpenDoctorDossier();
  // The mutation takes the whole entry and not just its two ids, because each row compares
  // `open.variables` with its own entry by identity to decide where the loader goes. A copy made
  // in the click handler would leave the loader unseen. While one opening is pending, further
  // clicks are ignored.
  const open = useMutation({
    mutationFn: ({ doctorCode, patientId }: AnswerOf<'get-recent-patients'>[number]) =>
      openDossier(doctorCode, patientId),
  });
  return (
    <Dialog
      title={t('calendar.recentPatients.title', 'Patients récents')}
      onClose={onClose}
      closeOnClickOutside
      onKeyDown={moveFocus}
    >
      {open.error && (
        <Alert
          color="red"
          role="alert"
          mb="sm"
          title={t('calendar.recentPatients.openFailed', 'Le dossier n’a pas pu être ouvert')}
        >
          {errorText(open.error)}
        </Alert>
      )}
      <Answered
        by={recent}
        empty={
          <Empty>
            {t('calendar.recentPatients.empty', 'Aucun dossier n’a encore été ouvert sur ce poste.')}
          </Empty>
        }
      >
        {(patients) =>
          patients.map((patient) => (
            <NavLink
              key={`${patient.doctorCode} ${patient.patientId}`}
              component="button"
              label={patient.patientName}
              description={`${patient.doctorName} • ${printedMoment(patient.openedAt)}`}
              rightSection={open.isPending && open.variables === patient && <Loader size="xs" />}
              onClick={() => open.isPending || open.mutate(patient)}
            />
          ))
        }
      </Answered>
    </Dialog>
  );
}
