import { Button, Group, Stack, Text } from '@mantine/core';
import { useMutation } from '@tanstack/react-query';
import { use, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Appointment } from '#shared/agenda/appointment.ts';
import { cardFieldsOfPatient } from '#shared/agenda/patients.ts';
import { fullName, joined } from '#shared/documents/people.ts';
import { normalizeMatricule } from '#shared/patients/matricule.ts';
import { isSamePerson } from '#shared/patients/names.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { type AnswerOf, useRequest, WindowDoctor } from '../../data/operations.ts';
import type { CardValues } from '../../patients/form/card-values.ts';
import { usePatientForm } from '../../patients/form/patient-form.tsx';
import { useBringPatient } from '../../patients/practice/same-person.tsx';
import { usePatientSearch, useResolvePatient } from '../../patients/search/find.ts';
import { numberOf, PatientLine } from '../../patients/search/patient-line.tsx';
import { PatientPicker } from '../../patients/search/patient-picker.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Failed } from '../../ui/pages/states.tsx';
import { linkAppPatient, linkTempPatient } from '../app-account.tsx';
import classes from './queue.module.css';

export type CardMatches = AnswerOf<'agenda-card-matches'>[number];

interface Props {
  entry: Appointment;
  matches: CardMatches | undefined;
  /** The matches are still being looked for. */
  isMatching: boolean;
}

/** Ties a patient whom only the agenda knows to a card: a likely one, one that is searched for, or a new one. */
export function CardLink({ entry, matches, isMatching }: Props) {
  const { t } = useTranslation();
  const [isSearching, setSearching] = useState(false);
  const linked = t('calendar.queue.linked', 'La fiche est liée.');
  const doctor = use(WindowDoctor);
  const person = {
    name: entry.patientFirstName,
    surname: entry.patientSurname,
    maidenName: entry.patientMaidenName,
    matricule: entry.patientMatricule,
    birthDate: entry.patientBirthDate,
  };
  const account = entry.patientSource === 'patients' ? entry.patientId : null;
  const link = useMutation({
    mutationFn: ({ cardId, isSure }: { cardId: number; isSure?: boolean }) =>
      account
        ? linkAppPatient(account, person, cardId, doctor)
        : linkTempPatient(entry.patientTempId!, person, cardId, { doctor, isSure }),
    onSuccess: (isDone) => isDone && notifySuccess(linked),
    onError: notifyError,
  });
  const linkTo = (cardId: number) => link.mutate({ cardId });
  const takeOver = useMutation({
    mutationFn: useBringPatient(),
    onSuccess: ({ patientId }) => linkTo(patientId),
    onError: notifyError,
  });
  const [form, openForm] = usePatientForm((cardId) => link.mutate({ cardId, isSure: true }));
  const ask = useRequest();
  async function createCard() {
    const { patientTempId: id } = entry;
    // An appointment has one number only. The form opens without the other one if it can't be read.
    const patient = id ? await ask('get-temp-patient', { id }).catch(() => null) : null;
    openForm({ values: { ...cardValuesOf(entry), additionalPhone: patient?.additional_phone ?? '' } });
  }
  // A family shares its phone, so the card with the patient's name hides those of his relatives.
  const likely = matches?.tempPatientMatches ?? [];
  const namesakes = likely.filter(
    (card) => isSamePerson(card, person) || card.matricule === normalizeMatricule(entry.patientMatricule),
  );
  const atColleague = matches?.otherDoctorMatch;
  const isPending = link.isPending || takeOver.isPending;
  const small = { size: 'compact-sm', disabled: isPending } as const;
  const wrapping = { ...small, h: 'auto', py: 3, styles: { label: { whiteSpace: 'normal' } } };
  const title = <Text>{t('calendar.queue.noCard', 'Sans fiche')}</Text>;
  // A likely card comes first, and would push itself under a pointer that aims at the other buttons.
  if (isMatching)
    return (
      <Group mih="2.125rem" className={classes.block}>
        {title}
      </Group>
    );
  return (
    <Group gap="xs" className={classes.block}>
      {title}
      {(namesakes.length ? namesakes : likely).map((card) => (
        <Button key={card.id} variant="default" {...wrapping} onClick={() => linkTo(card.id)}>
          {card.matricule === normalizeMatricule(entry.patientMatricule)
            ? t('calendar.queue.linkByMatricule', 'Lier à {{name}} (même matricule)', {
                name: card.displayName,
              })
            : t('calendar.queue.linkByPhone', 'Lier à {{name}} (même téléphone)', {
                name: joined(
                  ', ',
                  card.displayName,
                  numberOf({
                    matricule: card.matricule,
                    no_matricule: card.noMatricule ? 1 : 0,
                    birth_date: card.birthDate,
                  }),
                ),
              })}
        </Button>
      ))}
      {atColleague && (
        <Button
          variant="default"
          {...wrapping}
          onClick={() =>
            takeOver.mutate({ fromDoctor: atColleague.doctorCode!, patientId: atColleague.patientId })
          }
        >
          {t('calendar.queue.takeOver', 'Reprendre la fiche de {{name}} chez {{doctor}}', {
            name: fullName(atColleague),
            doctor: atColleague.doctorName,
          })}
        </Button>
      )}
      <Button variant="subtle" {...small} onClick={() => setSearching(true)}>
        {t('calendar.queue.searchCard', 'Chercher sa fiche')}
      </Button>
      <Button variant="subtle" {...small} onClick={createCard}>
        {t('icsQueue.createDossier', 'Créer la fiche')}
      </Button>
      {form}
      {isSearching && <CardSearch entry={entry} onChoose={linkTo} onClose={() => setSearching(false)} />}
    </Group>
  );
}

/** Suggests the cards of the whole practice that the entry's matricule, phone or name finds. */
function CardSearch({
  entry,
  onChoose,
  onClose,
}: {
  entry: Appointment;
  onChoose(id: number): void;
  onClose(): void;
}) {
  const { t } = useTranslation();
  const resolve = useResolvePatient();
  const searches = [
    usePatientSearch(entry.patientMatricule ?? ''),
    usePatientSearch(entry.patientPhone ?? ''),
    usePatientSearch(joined(' ', entry.patientSurname, entry.patientFirstName)),
  ];
  const candidates = new Map(
    searches.flatMap(({ found = [] }) => found.slice(0, 5)).map((each) => [each.key, each]),
  );
  const error = searches.find((search) => search.error)?.error;
  return (
    <Dialog
      size="wide"
      title={t('calendar.queue.linkTitle', 'Lier {{name}} à une fiche', { name: entry.patientFullName })}
      onClose={onClose}
    >
      <Stack gap="xs">
        <PatientPicker
          data-autofocus
          aria-label={t('calendar.queue.searchCard', 'Chercher sa fiche')}
          value={null}
          onChange={(id) => id && onChoose(id)}
        />
        {error && <Failed error={error} />}
        {[...candidates.values()].map((patient) => (
          <Group key={patient.key} wrap="nowrap" className={classes.block}>
            <Stack flex={1} miw={0}>
              <PatientLine {...patient} />
            </Stack>
            <Button variant="default" onClick={() => resolve(patient).then(onChoose, notifyError)}>
              {t('calendar.queue.link', 'Lier')}
            </Button>
          </Group>
        ))}
      </Stack>
    </Dialog>
  );
}

/** What the appointment knows for a new card. The form's defaults fill the rest. */
function cardValuesOf(entry: Appointment): Partial<CardValues> {
  const known = cardFieldsOfPatient(entry);
  const values = {
    ...known,
    surname: known.surname?.toUpperCase(),
    maidenName: known.maidenName?.toUpperCase(),
    phone: known.phone || (known.matricule ? '' : '+352 '),
  };
  return Object.fromEntries(Object.entries(values).filter(([, value]) => value));
}
