/*
 * Shows one event of the other agenda and, under it, a card for each patient matched to its title.
 * Each card leaves room for extensions, which receive the event, the patient and whether that
 * patient is invoiced. An event without a match offers to create a patient from the title or to
 * search for it.
 */
import { Button, Group, Stack, Text } from '@mantine/core';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { splitFullName } from '#shared/agenda/full-name.ts';
import { timeOf } from '#shared/agenda/grid/wall-clock.ts';
import type { IcsQueueEntry, IcsQueuePatient } from '#shared/agenda/ics-queue.ts';
import { fullName, joined } from '#shared/documents/people.ts';
import { additionalInsuranceLabel } from '#shared/patients/insurance.ts';
import { InvoicedCodes } from '../../billing/entry/invoiced-codes.tsx';
import { useOpenPatient } from '../../patients/current-patient.ts';
import { numberOf } from '../../patients/search/patient-line.tsx';
import { Slots } from '../../shell/extensions.tsx';
import { NamedEntry } from '../../ui/lists/named-entry.tsx';
import classes from '../queue/queue.module.css';
import { feedVisits } from '../visit-points.ts';

interface Props {
  entry: IcsQueueEntry;
  day: string;
  /** The cards that the day's events name. */
  patientIds: readonly number[];
  /**
   * Called only from an event without a matching card, with the surname in capitals.
   */
  onCreate(values: { surname: string; name: string }): void;
}

/** An event with the cards that match its title. It is highlighted once one of them is invoiced. */
export function IcsEntry({ entry, day, patientIds, onCreate }: Props) {
  const { key, start, end, title, patients } = entry;
  const { t } = useTranslation();
  // The two parts serve only to prefill a new card. The search link passes on the whole title,
  // since a wrong split would spoil the search.
  const { surname, name } = splitFullName(title);
  // `|| undefined` removes the attribute, whereas React would write `false` out as text and a
  // selector on the attribute's presence would still match. The `uid` given to extensions is the
  // part of the key before the first `|`: `abc|x` gives `abc`, and a key without one is used
  // whole.
  return (
    <NamedEntry
      name={title}
      className={classes.entry}
      data-testid="ics-queue-entry"
      data-highlighted={patients.some(isInvoiced) || undefined}
    >
      <Text fw={600}>{joined(' – ', timeOf(start), end && timeOf(end))}</Text>
      <Stack gap="xs">
        <Text fw={600}>{title}</Text>
        {patients.map((patient) => (
          <IcsQueuePatientCard key={patient.id} patient={patient} isOneOfSeveral={patients.length > 1}>
            <Slots
              point={feedVisits}
              props={{
                ...{ day, patientIds, patientId: patient.id },
                time: timeOf(start),
                event: { uid: key.split('|')[0]!, start },
                isInvoiced: isInvoiced(patient),
              }}
            />
          </IcsQueuePatientCard>
        ))}
        {!patients.length && (
          <Group gap="xs">
            <Button variant="default" onClick={() => onCreate({ surname: surname.toUpperCase(), name })}>
              {t('icsQueue.createDossier', 'Créer la fiche')}
            </Button>
            <Button variant="subtle" component={Link} to="/patients/patient-search" state={{ query: title }}>
              {t('calendar.queue.searchCard', 'Chercher sa fiche')}
            </Button>
          </Group>
        )}
      </Stack>
    </NamedEntry>
  );
}

/**
 * One code is enough. The entry, its card and the extensions all use this test, so they can't
 * disagree.
 */
const isInvoiced = ({ invoicedCodes }: IcsQueuePatient) => invoicedCodes.length > 0;

/** Ctrl+click opens the record in a new tab. */
function IcsQueuePatientCard({
  patient,
  isOneOfSeveral,
  children,
}: {
  patient: IcsQueuePatient;
  /** Namesakes have a card, so that the event's title doesn't tell whose buttons these are. */
  isOneOfSeveral: boolean;
  /**
   * Drawn inside the labelled group, so the extensions' buttons are announced with the patient
   * they belong to.
   */
  children: ReactNode;
}) {
  const { t } = useTranslation();
  // The Meta key counts as Ctrl does, because a Mac opens new tabs with it.
  const openPatient = useOpenPatient();
  const { matricule, noMatricule, birthDate } = patient;
  // `numberOf` expects the field names of a patient record and a flag as 1 or 0, so the queue's
  // fields are renamed and converted here.
  const number = numberOf({ matricule, no_matricule: noMatricule ? 1 : 0, birth_date: birthDate });
  // A phone field stays only with more than four digits, so a bare prefix isn't shown as a number:
  // `+32` has two digits and is dropped, `02 123` has five and stays. The nested calls put spaces
  // within street and town, a comma between them and a dot between the main parts.
  const details = joined(
    ' · ',
    ...[patient.phone, patient.additionalPhone].filter((phone) => phone.replace(/\D/g, '').length > 4),
    joined(
      ', ',
      joined(' ', patient.houseNumber, patient.address),
      joined(' ', patient.postalCode, patient.city),
    ),
    patient.insurance,
    additionalInsuranceLabel(
      patient.additionalInsurance,
      t('addOrUpdatePatient.additionalInsuranceOther', 'Autre'),
    ),
  );
  // The role and its label go together. With a single match the event's own name is enough, and a
  // group would only be announced on top of it. The label adds the number to the name, as
  // namesakes can't be told apart by name alone.
  return (
    <Group
      wrap="nowrap"
      className={classes.block}
      data-highlighted={isInvoiced(patient) || undefined}
      role={isOneOfSeveral ? 'group' : undefined}
      aria-label={isOneOfSeveral ? joined(' ', fullName(patient), number) : undefined}
    >
      <Stack gap={0} flex={1}>
        <Group gap="xs">
          <Text fw={600}>{fullName(patient)}</Text>
          <Text c="dimmed">{number}</Text>
          <InvoicedCodes codes={patient.invoicedCodes} />
        </Group>
        <Text c="dimmed">{details}</Text>
        {children}
      </Stack>
      <Button
        variant="default"
        onClick={({ ctrlKey, metaKey }) => openPatient(patient.id, { inNewTab: ctrlKey || metaKey })}
      >
        {t('patientsPage.openDossier', 'Ouvrir le dossier')}
      </Button>
    </Group>
  );
}
