/*
 * Turns a list of persons into one queue section each, with the day's appointments split into open
 * and past ones. PersonQueue gathers what the rows need in order to act, sets the doctor for
 * everything below it and hands over to Queue. Queue loads the appointments, derives the open and
 * past lists from them, and passes the related answers on cards, accounts and families down to the
 * QueueEntry they belong to. Summary works from the same derived queue, so its figures and the
 * rows come from one answer.
 */
import { Button, Group, Text } from '@mantine/core';
import { use, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Appointment } from '#shared/agenda/appointment.ts';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { isPastVisit, queueOfDay, queueSummary } from '#shared/agenda/queue.ts';
import { useAnswer, WindowDoctor } from '../../data/operations.ts';
import { text } from '../../data/text.ts';
import { Answered, Empty, Failed } from '../../ui/pages/states.tsx';
import { rangeInput, useAppointments } from '../appointments.ts';
import { useOpenDoctorPage } from '../open-dossier.ts';
import { useAgendaView, useShownDay, useViewSlice } from '../view-store.ts';
import { useNewCard } from './card-link.tsx';
import { useAppAccounts, useFamilies } from './family-section.tsx';
import { PastVisits } from './past-visits.tsx';
import { PaymentSettings } from './payment-settings.tsx';
import classes from './queue.module.css';
import { useQueueBilling } from './queue-billing.ts';
import { QueueEntry, type QueueHost } from './queue-entry.tsx';

/** Each shown person's day as a queue: who waits, who is being seen, and who pays. */
export function CalendarQueueView({ persons }: { persons: readonly CalendarPerson[] }) {
  return (
    <div className={classes.queues}>
      {persons.map((person) => (
        <PersonQueue key={person.id} person={person} />
      ))}
    </div>
  );
}

/**
 * Stands between the view and Queue because a component can't read a context value that it
 * provides itself: the hooks in Queue must run below the WindowDoctor provider to get this
 * person's doctor.
 */
function PersonQueue({ person }: { person: CalendarPerson }) {
  const agenda = useAgendaView();
  const day = useShownDay();
  const openPage = useOpenDoctorPage();
  // WindowDoctor is read here, above the provider in the returned tree, so isPractice tells
  // whether the surrounding window has no doctor set. Read inside Queue, it would see the person's
  // doctorCode instead.
  const host: QueueHost = {
    person,
    isPractice: use(WindowDoctor) === undefined,
    isReadOnly: useViewSlice(({ readOnly }) => person.doctorCode in readOnly),
    edit: (appointment) => agenda.edit(person, appointment),
    openPage: (path, state) => openPage(person.doctorCode, path, state),
  };
  // Cards, prices and invoices are those of the person's own doctor.
  return (
    <WindowDoctor value={person.doctorCode}>
      <Queue host={host} day={day} />
    </WindowDoctor>
  );
}

function Queue({ host, day }: { host: QueueHost; day: string }) {
  const { t } = useTranslation();
  // One day is asked for as a range with equal ends. The three range requests below share it, so
  // their answers cover the same day.
  const days = { first: day, last: day };
  const appointments = useAppointments(host.person, days);
  const billing = useQueueBilling(host.person, host.isPractice);
  const [isPastOpen, setPastOpen] = useState(false);
  // Until the first answer arrives the queue is an empty list, so the hooks below can run in the
  // same order on every render.
  const queue = queueOfDay(appointments.data ?? [], day);
  const [newCard, createCard] = useNewCard(queue);
  const open = queue.filter((entry) => !isPastVisit(entry));
  const past = queue.filter(isPastVisit);
  // Past visits are included. A missing id becomes an empty array, which flatMap drops: ids 12,
  // none and 15 give [12, 15]. Duplicates stay.
  const patientIds = queue.flatMap(({ externalPatientId }) => externalPatientId || []);
  // Asked for only while an open entry lacks an externalPatientId; a past visit without one
  // doesn't start the request.
  const matches = useAnswer('agenda-card-matches', rangeInput(host.person, days), {
    enabled: open.some(({ externalPatientId }) => !externalPatientId),
  });
  const accountOf = useAppAccounts(open, Boolean(host.person.practiceId));
  // accountOf is applied to the open entries here and again for each row, so a row finds its
  // family under the same account.
  const families = useFamilies(open.map(accountOf));
  // One open entry with both ids is enough to start this request; entries with only one of the two
  // don't.
  const inApp = useAnswer('agenda-app-differences', rangeInput(host.person, days), {
    enabled: open.some(({ patientId, externalPatientId }) => patientId && externalPatientId),
  }).data;
  return (
    <section
      className={classes.queue}
      aria-label={`${t('calendar.queue.title', 'File d’attente')} · ${host.person.name}`}
      data-calendar-person-id={host.person.id}
    >
      <Group gap="sm" wrap="nowrap">
        <Text component="h2" fw={600} flex={1} truncate>
          {host.person.name}
        </Text>
        <Button variant="default" flex="none" onClick={() => setPastOpen(true)}>
          {t('calendar.queue.pastVisits', 'Visites passées')}
        </Button>
        <PaymentSettings billing={billing} />
      </Group>
      <Group gap="lg" flex="none" mih="2.25rem" style={{ rowGap: 0 }}>
        {appointments.data && <Summary queue={queue} />}
      </Group>
      {appointments.data && appointments.error && (
        <Failed error={appointments.error} retry={appointments.refetch} />
      )}
      <Answered by={appointments}>
        {() =>
          open.length ? (
            <ol className={classes.list}>
              {open.map((entry) => (
                <QueueEntry
                  key={entry.id}
                  {...{ entry, patientIds, host, billing, createCard }}
                  matches={matches.data?.find(({ id }) => id === entry.id)}
                  isMatching={matches.isLoading}
                  account={accountOf(entry)}
                  family={families?.[accountOf(entry) ?? '']}
                  inApp={inApp?.find(({ id }) => id === entry.id)}
                />
              ))}
            </ol>
          ) : (
            <Empty>
              {past.length
                ? t('calendar.queue.allSeen', 'Plus personne n’attend.')
                : t('calendar.queue.empty', 'Aucun rendez-vous ce jour-là.')}
            </Empty>
          )
        }
      </Answered>
      {isPastOpen && (
        <PastVisits
          {...{ day, entries: past }}
          onEdit={host.isReadOnly ? undefined : host.edit}
          onClose={() => setPastOpen(false)}
        />
      )}
      {billing.paymentModal}
      {newCard}
    </section>
  );
}

/**
 * The labels stay as key and French text because there is no translation function at module level;
 * Summary translates them while rendering. The order here is the order on screen.
 */
const counted = [
  { status: 'approved', label: text('calendar.queue.statsWaiting', 'Attendus') },
  { status: 'in_progress', label: text('calendar.queue.statsInProgress', 'En consultation') },
  { status: 'paying', label: text('calendar.queue.statsPaying', 'Au paiement') },
  { status: 'finished', label: text('calendar.queue.statsFinished', 'Terminés') },
  { status: 'no_show', label: text('calendar.queue.statsNoShow', 'Pas venus') },
] as const;

/**
 * The total is the length of the whole queue, so an appointment whose status is absent from
 * counted still adds to it, and the status figures can sum to less.
 */
function Summary({ queue }: { queue: readonly Appointment[] }) {
  const { t } = useTranslation();
  // With inProgress [4] and next [5, 6], the last two figures read "4" and "5, 6"; an empty list
  // shows a dash.
  const { inProgress, next, count } = queueSummary(queue);
  const figures: [string, string | number][] = [
    [t('calendar.queue.statsTotal', 'Total'), queue.length],
    ...counted.map(({ status, label }): [string, number] => [t(label.key, label.french), count(status)]),
  ];
  // Appointments that came from another agenda may have no numbers.
  if (queue.some(({ queueNumber }) => queueNumber))
    figures.push(
      [t('calendar.queue.current', 'N° en cours'), inProgress.join(', ') || '—'],
      [t('calendar.queue.next', 'N° suivants'), next.join(', ') || '—'],
    );
  // The translated label is also the React key, so two figures must not share the same wording in
  // any language.
  return figures.map(([label, figure]) => (
    <div key={label}>
      <Text size="xs" c="dimmed">
        {label}
      </Text>
      <Text fw={600}>{figure}</Text>
    </div>
  ));
}
