/*
 * Lets the user search for a patient and hands the chosen one to onPick. The typed text is
 * debounced into a query, useScopeAnswers puts that query to the doctors of the current scope, and
 * their answers are flattened into one list in which each patient carries the doctor who answered.
 * While the field is blank, the suggested patients are listed and nothing is asked.
 */
import { Button, Stack, Text, TextInput } from '@mantine/core';
import { useDebouncedValue } from '@mantine/hooks';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { joined } from '#shared/documents/people.ts';
import { nearestFirst } from '../patients/search/find.ts';
import { moveFocus } from '../ui/lists/arrow-keys.ts';
import { Dialog } from '../ui/pages/dialog.tsx';
import { Answered } from '../ui/pages/states.tsx';
import { type ScopePatient, useDoctorOfScope, useScopeAnswers } from './scope.ts';

/**
 * Rows from several doctors share one list, so the id is paired with its doctor: doctor "a" and
 * patient 7 give "a:7".
 */
export const patientKey = ({ doctor, patientId }: ScopePatient): string => `${doctor}:${patientId}`;

export function usePatientLabel(): (patient: ScopePatient) => string {
  const doctorName = useDoctorOfScope();
  return ({ name, birthDate, doctor }) => joined(' · ', name, printedDay(birthDate), doctorName(doctor));
}

interface Props {
  /** Offered until something is typed. */
  suggested?: ScopePatient[];
  onPick(patient: ScopePatient): void;
  onClose(): void;
}

/** Searches a patient at every doctor of the scope. */
export function MailPatientPicker({ suggested = [], onPick, onClose }: Props) {
  const { t } = useTranslation();
  const labelOf = usePatientLabel();
  const [typed, setTyped] = useState('');
  const [query] = useDebouncedValue(typed.trim(), 150);
  // An empty query passes no inputs, so the hook resolves to an empty list without sending a
  // request.
  const found = useScopeAnswers('mail-patients-search', query ? [{ query }] : []);
  // False during the 150 ms after a change of the text, and while the kept answer of an earlier
  // query stands in for the new one. The list then gets undefined, so patients found for "Mar" are
  // not offered under "Martin".
  const isCurrent = query === typed.trim() && !found.isPlaceholderData;
  const byName = found.data
    ?.flatMap(({ doctor, answer }) =>
      answer.patients.map(({ id, ...patient }) => ({ ...patient, patientId: id, doctor })),
    )
    .sort((one, other) => one.name.localeCompare(other.name));
  const hits =
    byName && nearestFirst(byName, query, ({ surname, firstName }) => ({ surname, name: firstName }));
  const search = t('mail.searchPatient', 'Rechercher un patient');
  return (
    <Dialog title={t('mail.patientRecord', 'Dossier du patient')} onClose={onClose}>
      <Stack gap="xs" mih="16rem" onKeyDown={(event) => moveFocus(event, 'input, button')}>
        <TextInput
          type="search"
          data-autofocus
          aria-label={search}
          placeholder={search}
          maxLength={100}
          value={typed}
          onChange={(event) => setTyped(event.currentTarget.value)}
        />
        <Answered
          by={{ ...found, data: !typed.trim() ? suggested : isCurrent ? hits : undefined }}
          empty={typed.trim() && <Text c="dimmed">{t('mail.noResults', 'Aucun résultat.')}</Text>}
        >
          {(patients) =>
            patients.map((patient) => (
              <Button
                key={patientKey(patient)}
                variant="subtle"
                justify="start"
                onClick={() => onPick(patient)}
              >
                {labelOf(patient)}
              </Button>
            ))
          }
        </Answered>
      </Stack>
    </Dialog>
  );
}
