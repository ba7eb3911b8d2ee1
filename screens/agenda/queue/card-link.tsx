/*
 * Offers the ways from an appointment to a patient card and carries out the link. `CardLink` shows
 * likely cards, a colleague's card, a search and a new card; `AccountLink` serves a patient whose
 * card is known but lacks his account. They and `useNewCard` end in the mutation of `useLinkCard`,
 * which picks the request by the kind of entry. The form for a new card lives outside `CardLink`,
 * in the hook that the queue calls, and is handed in as `createCard`.
 */
import { Button, Group, Stack, Text } from '@mantine/core';
import { useMutation } from '@tanstack/react-query';
import { type ReactNode, use, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Appointment } from '#shared/agenda/appointment.ts';
import { cardFieldsOfPatient } from '#shared/agenda/patients.ts';
import { fullName, joined } from '#shared/documents/people.ts';
import { normalizeMatricule } from '#shared/patients/matricule.ts';
import { isSamePerson } from '#shared/patients/names.ts';
import { notifyError, notifySuccess, notifyWarning } from '../../data/notifications.ts';
import { type AnswerOf, useRequest, WindowDoctor } from '../../data/operations.ts';
import type { CardValues } from '../../patients/form/card-values.ts';
import { usePatientForm } from '../../patients/form/patient-form.tsx';
import { useBringPatient } from '../../patients/practice/same-person.tsx';
import { usePatientSearch, useResolvePatient } from '../../patients/search/find.ts';
import { NotAllAnswered } from '../../patients/search/not-all-answered.tsx';
import { numberOf, PatientLine } from '../../patients/search/patient-line.tsx';
import { PatientPicker } from '../../patients/search/patient-picker.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Failed } from '../../ui/pages/states.tsx';
import { linkAppPatient, linkTempPatient } from '../app-account.tsx';
import classes from './queue.module.css';

export type CardMatches = AnswerOf<'agenda-card-matches'>[number];

/**
 * Gives the entry's patient the field names that cards use. The result is both sent along with a
 * link and compared with the cards that were found.
 */
const personOfEntry = (entry: Appointment) => ({
  name: entry.patientFirstName,
  surname: entry.patientSurname,
  maidenName: entry.patientMaidenName,
  matricule: entry.patientMatricule,
  birthDate: entry.patientBirthDate,
});

/** Ties the patient of an appointment to a card. */
function useLinkCard() {
  const { t } = useTranslation();
  const linked = t('calendar.queue.linked', 'La fiche est liée.');
  const doctor = use(WindowDoctor);
  // An entry whose source is 'patients' and that has a `patientId` is linked through that account.
  // Any other one goes through its `patientTempId`, which must be set then. `isSure` counts for
  // this second way alone.
  return useMutation({
    mutationFn: ({ entry, cardId, isSure }: { entry: Appointment; cardId: number; isSure?: boolean }) =>
      entry.patientSource === 'patients' && entry.patientId
        ? linkAppPatient(entry.patientId, personOfEntry(entry), cardId, doctor)
        : linkTempPatient(entry.patientTempId!, personOfEntry(entry), cardId, { doctor, isSure }),
    // The request can end without an error and still not be done. Then no success is claimed.
    onSuccess: (isDone) => isDone && notifySuccess(linked),
    onError: notifyError,
  });
}

/**
 * The form for a new card, which is then linked to its visit: `const [form, createCard] = useNewCard(queue)`. It belongs
 * to the queue, since a visit's own line changes once a colleague links another card.
 */
export function useNewCard(queue: readonly Appointment[]): [ReactNode, (entry: Appointment) => void] {
  const { t } = useTranslation();
  const link = useLinkCard();
  const ask = useRequest();
  // The appointment for which the form was opened. The form's callback knows the new card's id
  // alone and needs this to find the visit again.
  const [visit, setVisit] = useState<Appointment | null>(null);
  // The card may take seconds to be stored.
  const latest = useRef(queue);
  // Renewed in each render, so that the callback below sees the queue as it is once the card is
  // stored, and not as it was when the form opened.
  latest.current = queue;
  const [form, openForm] = usePatientForm((cardId) => {
    // If the visit has left the queue meanwhile, the entry from the time of opening is used.
    const entry = latest.current.find(({ id }) => id === visit?.id) ?? visit!;
    // The entry still has no card, so the new one is linked. `isSure` is passed here but not for a
    // card that is picked in `CardLink`.
    if (!entry.externalPatientId) return link.mutate({ entry, cardId, isSure: true });
    // A link that was made meanwhile wins. With a new card 80, an entry that now has card 75 keeps
    // it and the user is told; an entry that already has card 80 needs neither a link nor a
    // message.
    if (entry.externalPatientId !== cardId)
      notifyWarning(
        t(
          'calendar.queue.linkedMeanwhile',
          'Le rendez-vous garde la fiche que quelqu’un a choisie entre-temps.',
        ),
      );
  });
  return [
    form,
    async (entry) => {
      const { patientTempId: id } = entry;
      // An appointment has one number only. The form opens without the other one if it can't be read.
      const patient = id ? await ask('get-temp-patient', { id }).catch(() => null) : null;
      // Set together with the opening of the form, after the wait above, so that the callback can
      // rely on `visit`.
      setVisit(entry);
      // The second number is added after `cardValuesOf` has dropped its empty values, so this
      // field is passed even when it is empty.
      openForm({ values: { ...cardValuesOf(entry), additionalPhone: patient?.additional_phone ?? '' } });
    },
  ];
}

interface Props {
  entry: Appointment;
  matches: CardMatches | undefined;
  /** The matches are still being looked for. */
  isMatching: boolean;
  createCard(entry: Appointment): void;
}

/** Ties a patient whom only the agenda knows to a card: a likely one, one that is searched for, or a new one. */
export function CardLink({ entry, matches, isMatching, createCard }: Props) {
  const { t } = useTranslation();
  const [isSearching, setSearching] = useState(false);
  const person = personOfEntry(entry);
  const link = useLinkCard();
  // Takes no `isSure`, since the user picked a card that was there before.
  const linkTo = (cardId: number) => link.mutate({ entry, cardId });
  // Two steps in a fixed order: the colleague's card is brought to this doctor first, and the id
  // that comes back is the one to link. If the first step fails, nothing is linked.
  const takeOver = useMutation({
    mutationFn: useBringPatient(),
    onSuccess: ({ patientId }) => linkTo(patientId),
    onError: notifyError,
  });
  // A family shares its phone, so the card with the patient's name hides those of his relatives.
  const likely = matches?.tempPatientMatches ?? [];
  // If at least one card fits by person or matricule, the others are hidden; otherwise all likely
  // cards are shown. Of three cards on one phone, one with the patient's name leaves one button.
  const namesakes = likely.filter(
    (card) => isSamePerson(card, person) || card.matricule === normalizeMatricule(entry.patientMatricule),
  );
  const atColleague = matches?.otherDoctorMatch;
  // Covers both steps of a takeover as well as a plain link, so the buttons stay disabled and a
  // second click can't start another link in between.
  const isPending = link.isPending || takeOver.isPending;
  const small = { size: 'compact-sm', disabled: isPending } as const;
  // Names can be long, so these labels may wrap, and the height follows the text.
  const wrapping = { ...small, h: 'auto', py: 3, styles: { label: { whiteSpace: 'normal' } } };
  const title = <Text>{t('calendar.queue.noCard', 'Sans fiche')}</Text>;
  // A likely card comes first, and would push itself under a pointer that aims at the other buttons.
  if (isMatching)
    return (
      <Group mih="2.125rem" className={classes.block}>
        {title}
      </Group>
    );
  // The label of a likely card says by what it was found: an equal matricule is named as such, and
  // any other card counts as found by phone. The latter also shows what `numberOf` makes of its
  // matricule and birth date, to tell relatives apart.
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
      <Button variant="subtle" {...small} onClick={() => createCard(entry)}>
        {t('icsQueue.createDossier', 'Créer la fiche')}
      </Button>
      {isSearching && <CardSearch entry={entry} onChoose={linkTo} onClose={() => setSearching(false)} />}
    </Group>
  );
}

/** For a patient whose card lacks his account of the app. */
export function AccountLink({ entry, cardId }: { entry: Appointment; cardId: number }) {
  const { t } = useTranslation();
  // The same mutation as for a first link. The user has no card to choose here, because `cardId`
  // is given.
  const link = useLinkCard();
  return (
    <Group gap="xs" className={classes.block}>
      <Text>{t('calendar.queue.appWithoutCard', 'Son application ne reçoit pas ses documents')}</Text>
      <Button
        variant="default"
        size="compact-sm"
        disabled={link.isPending}
        onClick={() => link.mutate({ entry, cardId })}
      >
        {t('calendar.queue.linkOwnCard', 'Lier à sa fiche')}
      </Button>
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
  // A search result isn't yet the id of a card. `resolve` gets the id from it when the user
  // clicks, and `onChoose` receives that.
  const resolve = useResolvePatient();
  // Three hooks, which must run in each render. A value that the entry lacks is therefore searched
  // as an empty string and not left out.
  const searches = [
    usePatientSearch(entry.patientMatricule ?? ''),
    usePatientSearch(entry.patientPhone ?? ''),
    usePatientSearch(joined(' ', entry.patientSurname, entry.patientFirstName)),
  ];
  // Takes up to five finds from each search, thus 15 at most. The map keeps one entry for each
  // key, at the place where it first came up: a card found by matricule and by name appears once,
  // among those found by matricule.
  const candidates = new Map(
    searches.flatMap(({ found = [] }) => found.slice(0, 5)).map((each) => [each.key, each]),
  );
  // Shows the first error alone. What the other searches found is still listed below it.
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
        <NotAllAnswered failed={searches.find(({ failed }) => failed.length)?.failed ?? []} />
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
  // The surnames go to the form in capitals. The prefix '+352 ' is offered if neither a phone nor
  // a matricule is known; with a matricule but no phone, the value is empty and falls out below.
  const known = cardFieldsOfPatient(entry);
  const values = {
    ...known,
    surname: known.surname?.toUpperCase(),
    maidenName: known.maidenName?.toUpperCase(),
    phone: known.phone || (known.matricule ? '' : '+352 '),
  };
  // Empty values must go, as they would otherwise take the place of the form's defaults.
  return Object.fromEntries(Object.entries(values).filter(([, value]) => value));
}
