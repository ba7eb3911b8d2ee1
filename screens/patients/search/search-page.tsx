/*
 * Puts the patient finder on a page of its own. A patient who is found opens at once, while a new
 * one goes through the patient form, filled from the typed text. Beside the finder, two
 * independent queries decide what else comes up: help on adding a patient, and a dialog for a
 * doctor whose address has gaps.
 */
import { Button, Group, Paper, Stack, Text } from '@mantine/core';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Link, useLocation } from 'react-router';
import { useAnswer } from '../../data/operations.ts';
import { useHelpAutoOpenBlock } from '../../help/auto-open.ts';
import { help } from '../../help/help.ts';
import { useInstallation } from '../../shell/context.ts';
import { canAccess } from '../../shell/page.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { ListPage } from '../../ui/pages/layouts.tsx';
import { useOpenPatient } from '../current-patient.ts';
import { valuesFromSearch } from '../form/card-values.ts';
import { usePatientForm } from '../form/patient-form.tsx';
import { PatientFinder } from './patient-finder.tsx';

/** Where a doctor begins who works from the records. Other pages may lead here with a text to search. */
export function PatientSearchPage() {
  const openPatient = useOpenPatient();
  // The location's key is the finder's React key, so every navigation to this page mounts a new
  // finder, which takes its first text from the state of that navigation.
  const location = useLocation();
  const [form, openForm] = usePatientForm(openPatient);
  useHelpWithFirstPatient();
  return (
    <ListPage>
      <Paper p="md" maw="60rem">
        <PatientFinder
          key={location.key}
          initial={(location.state as { query?: string } | null)?.query}
          onFound={openPatient}
          onCreate={(typed) => openForm({ values: valuesFromSearch(typed) })}
        />
      </Paper>
      {form}
      <DoctorMissingDataModal />
    </ListPage>
  );
}

/** Shows a doctor without patients how to add one. */
function useHelpWithFirstPatient(): void {
  // Compared with false on purpose: while the answer is loading or has failed, data is undefined,
  // and a doctor who does have patients must not get this help.
  const hasNone = useAnswer('has-patients', {}).data === false;
  useEffect(() => {
    if (hasNone) help.autoOpen('patient-search', () => help.goArticle('patient-search', 'add-new'));
  }, [hasNone]);
}

/** Nothing can be printed for a doctor without an address. Who may enter it is asked at each visit of the page. */
function DoctorMissingDataModal() {
  const { t } = useTranslation();
  const mayEnter = canAccess({ needs: 'settings.access' }, useInstallation());
  const doctor = useAnswer('get-doctor', {}).data;
  const [isPostponed, setPostponed] = useState(false);
  const postpone = () => setPostponed(true);
  // An unknown doctor counts as complete, or the dialog would flash up during loading. Otherwise
  // all three parts need more than spaces: a postcode of ' ' is trimmed to '' and makes the
  // address incomplete.
  const isComplete =
    !doctor || [doctor.rue, doctor.codePostal, doctor.localite].every((part) => part?.trim());
  const isOpen = !isComplete && mayEnter && !isPostponed;
  useHelpAutoOpenBlock(isOpen);
  return (
    <Dialog
      opened={isOpen}
      onClose={postpone}
      title={t('doctorMissingDataModal.title', 'Il manque votre adresse')}
    >
      <Stack>
        <Text>
          {t(
            'doctorMissingDataModal.message',
            'Elle figure sur les ordonnances, les certificats et les factures.',
          )}
        </Text>
        <Group justify="end" gap="sm">
          <Button variant="default" onClick={postpone}>
            {t('doctorMissingDataModal.later', 'Plus tard')}
          </Button>
          <Button component={Link} to="/settings/doctors" data-autofocus>
            {t('doctorMissingDataModal.go', 'Compléter')}
          </Button>
        </Group>
      </Stack>
    </Dialog>
  );
}
