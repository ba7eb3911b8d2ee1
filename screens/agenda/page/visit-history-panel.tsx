/*
 * Shows one patient beside the calendars: the known facts on top, then the coming visits, and the
 * past ones behind a button. The kind of search result decides which of two queries runs, and both
 * answers are brought to one list of appointments. That list fills in facts that the patient's
 * record lacks and feeds the visit cards, from which the agenda can be moved to a visit or the
 * visit opened for editing.
 */
import {
  ActionIcon,
  Badge,
  Button,
  CloseButton,
  Group,
  Paper,
  Stack,
  Text,
  Title,
  Tooltip,
} from '@mantine/core';
import { IconCalendarSearch, IconPencil } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Appointment } from '#shared/agenda/appointment.ts';
import { dayOf, minuteOn, timeRangeOf } from '#shared/agenda/grid/wall-clock.ts';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { printedDay } from '#shared/dates.ts';
import { shownMatricule } from '#shared/patients/matricule.ts';
import { fetchAnswer, useAnswer } from '../../data/operations.ts';
import { SidePanel } from '../../ui/pages/layouts.tsx';
import { Answered, Failed } from '../../ui/pages/states.tsx';
import { appointmentFacts } from '../appointment-facts.ts';
import { rangeInput } from '../appointments.ts';
import { longDay } from '../day-texts.ts';
import { useAgendaView } from '../view-store.ts';
import type { SearchedPatient } from './patient-search.tsx';

interface Props {
  patient: SearchedPatient;
  persons: readonly CalendarPerson[];
}

/** A patient's coming and past visits, beside the calendars: "When is my appointment?" */
export function PatientVisitHistoryPanel({ patient, persons }: Props) {
  const { t } = useTranslation();
  const agenda = useAgendaView();
  const { source, id, doctorCode, displayName } = patient;
  // The search finds a card by itself if the agenda knows its patient under another name, or can't be asked.
  const isCard = source === 'patients_local';
  // Hooks can't be called conditionally, so both queries are declared and `enabled` lets one of
  // them run. For a card this one is disabled, and the replaced source only gives it a valid
  // input.
  const ofPatient = useAnswer(
    'agenda-patient-history',
    { source: isCard ? 'patients_temp' : source, id },
    { doctor: doctorCode, enabled: !isCard },
  );
  const ofCard = useAnswer('agenda-card-links', { patientId: id }, { doctor: doctorCode, enabled: isCard });
  // Supplies the error, the fetching state and the retry that go with `visits`, so both must be
  // chosen by the same `isCard`.
  const history = isCard ? ofCard : ofPatient;
  // A card can have several links, each with its own appointments, which are joined into one list.
  // Without an answer this stays undefined, which is not the same as an empty list: only the
  // latter means that there are no visits.
  const visits = isCard
    ? ofCard.data?.flatMap(({ appointments }) => appointments)
    : ofPatient.data?.appointments;
  // The three fields come together from one source: the answer's patient if there is one, else the
  // search result. A field that is empty there is looked up in the visits below, not in the other
  // source.
  const { matricule, phone, birthDate } = (!isCard && ofPatient.data?.patient) || patient;
  // `toSorted` makes a copy, because the list may be the query's cached data, which must not be
  // reordered in place.
  const latestFirst = visits?.toSorted((a, b) => b.startAt.localeCompare(a.startAt)) ?? [];
  // Takes the value from the latest visit that has one. If the phones, latest visit first, are
  // null, 'A' and 'B', the result is 'A'. Empty strings are passed over too.
  const inVisits = (read: (visit: Appointment) => string | null) => latestFirst.map(read).find(Boolean);
  // A row without a value isn't drawn. The total turns 0 into null for that reason: React would
  // print a bare 0 from the `value &&` below.
  const facts = [
    [
      t('calendar.history.matricule', 'Matricule :'),
      shownMatricule(matricule || inVisits(({ patientMatricule }) => patientMatricule) || ''),
    ],
    [t('calendar.tooltip.phone', 'Téléphone :'), phone || inVisits(({ patientPhone }) => patientPhone)],
    [
      t('calendar.history.birthDate', 'Date de naissance :'),
      printedDay((birthDate || inVisits(({ patientBirthDate }) => patientBirthDate))?.slice(0, 10)),
    ],
    [t('calendar.history.address', 'Adresse :'), inVisits((visit) => appointmentFacts(visit).address)],
    [t('calendar.history.total', 'Nombre total de visites :'), visits?.length || null],
  ];
  const close = () => agenda.set({ history: null });
  return (
    <SidePanel aria-label={displayName} onKeyDown={({ key }) => key === 'Escape' && close()}>
      <Group justify="space-between" wrap="nowrap" align="start">
        <Title order={2}>{displayName}</Title>
        <CloseButton autoFocus aria-label={t('ui.close', 'Fermer')} onClick={close} />
      </Group>
      {facts.map(
        ([label, value]) =>
          value && (
            <Text key={label}>
              <Text span c="dimmed">
                {label}
              </Text>{' '}
              {value}
            </Text>
          ),
      )}
      <Stack gap="sm" mt="lg">
        {visits && history.error && <Failed error={history.error} retry={history.refetch} />}
        <Answered
          by={{ ...history, data: visits }}
          empty={
            <Text c="dimmed">{t('calendar.history.none', 'Aucune visite trouvée pour ce patient.')}</Text>
          }
        >
          {(all) => <Visits key={`${doctorCode} ${id}`} visits={all} persons={persons} />}
        </Answered>
      </Stack>
    </SidePanel>
  );
}

function Visits({ visits, persons }: { visits: readonly Appointment[]; persons: readonly CalendarPerson[] }) {
  const { t } = useTranslation();
  // The panel keys this component by doctor and patient, so the past visits are hidden again when
  // another patient is shown.
  const [showsPast, showPast] = useState(false);
  // Compared with `endAt` as text, which gives the order in time only while both are UTC strings
  // of the same form. It is read anew at each render.
  const now = new Date().toISOString();
  const sorted = visits.toSorted((a, b) => a.startAt.localeCompare(b.startAt));
  // A visit counts as coming until it ends: at 10:10, one from 10:00 to 10:20 is still listed
  // here. Its start plays no part in the choice.
  const coming = sorted.filter(({ endAt }) => endAt >= now);
  // Reversed so that the most recent visit comes first. `filter` has made a new array, so `sorted`
  // keeps its order.
  const past = sorted.filter(({ endAt }) => endAt < now).reverse();
  // The person is undefined if the visit belongs to someone whom the agenda doesn't offer. The
  // card is then drawn without buttons.
  const card = (visit: Appointment) => (
    <Visit key={visit.id} visit={visit} person={persons.find(({ id }) => id === visit.personId)} />
  );
  return (
    <>
      <Title order={3}>{t('calendar.history.upcoming', 'À venir')}</Title>
      {coming.length ? (
        coming.map(card)
      ) : (
        <Text c="dimmed">{t('calendar.history.noneUpcoming', 'Aucun rendez-vous à venir.')}</Text>
      )}
      {past.length > 0 && (
        <Button variant="default" aria-expanded={showsPast} onClick={() => showPast(!showsPast)}>
          {showsPast
            ? t('calendar.history.hidePast', 'Masquer les visites passées')
            : t('calendar.history.showPast', 'Voir les visites passées')}
        </Button>
      )}
      {showsPast && past.map(card)}
    </>
  );
}

function Visit({ visit, person }: { visit: Appointment; person: CalendarPerson | undefined }) {
  const { t } = useTranslation();
  const agenda = useAgendaView();
  const { statusLabel, statusColour, doctorNote, ...facts } = appointmentFacts(visit);
  const { appointmentReasonId: reasonId } = visit;
  // A reason known only by its id is shown by number: id 12 without a text gives "Motif n° 12".
  // With neither, the badge is left out.
  const reason =
    facts.reason || (reasonId && t('calendar.history.reasonNumber', 'Motif n° {{id}}', { id: reasonId }));
  const day = dayOf(visit.startAt);
  // Both actions need a person whose calendar can be selected, so there are none without one.
  const actions = person
    ? [
        {
          label: t('calendar.history.openInCalendar', 'Voir dans l’agenda'),
          Sign: IconCalendarSearch,
          // Sets the panel and the view as well as the day, since the user may be in the queue or
          // in a week. `centring` carries the visit's minute on that day.
          run: () =>
            agenda.set({
              panel: 'schedule',
              view: 'day',
              day,
              selectedPersonId: person.id,
              centring: minuteOn(day, visit.startAt),
            }),
        },
        {
          label: t('calendar.history.editVisit', 'Modifier le rendez-vous'),
          Sign: IconPencil,
          // The person is selected before the request, so the calendar changes without waiting for
          // the answer. The form opens only after it.
          async run() {
            agenda.set({ selectedPersonId: person.id });
            // The history may tell less of an appointment than its day does.
            const range = rangeInput(person, { first: day, last: day });
            // A failure becomes an empty list. The search below then finds nothing and the visit
            // from the history is edited instead, as it is if the day no longer lists it.
            const listed = await fetchAnswer('agenda-appointments', range, person.doctorCode).catch(() => []);
            agenda.edit(person, listed.find(({ id }) => id === visit.id) ?? visit);
          },
        },
      ]
    : [];
  return (
    <Paper p="sm">
      <Group gap={0} wrap="nowrap" align="start">
        <div style={{ flex: 1 }}>
          <Text fw={600}>{longDay(day)}</Text>
          <Text>
            {timeRangeOf(visit)} · {visit.personFullName}
          </Text>
        </div>
        {actions.map(({ label, Sign, run }) => (
          <Tooltip key={label} label={label}>
            <ActionIcon aria-label={label} onClick={run}>
              <Sign size={16} />
            </ActionIcon>
          </Tooltip>
        ))}
      </Group>
      <Group gap="xs" mt="xs">
        <Badge color={statusColour}>{statusLabel}</Badge>
        {reason && <Badge color="gray">{reason}</Badge>}
      </Group>
      {doctorNote && (
        <Text mt="xs" style={{ whiteSpace: 'pre-line' }}>
          <Text span c="dimmed">
            {t('calendar.tooltip.doctorNote', 'Note du médecin :')}
          </Text>{' '}
          {doctorNote}
        </Text>
      )}
    </Paper>
  );
}
