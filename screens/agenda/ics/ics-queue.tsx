/*
 * Shows the events of one day from an external calendar feed and lets the user page, pick a day or
 * force a new reading. The chosen day is in the view store, and a query for that day is repeated
 * while the page is open. An answer can hold both an error and entries, so the warning and the
 * list are drawn independently. The entries open a patient form that belongs to the page, not to
 * the list.
 */
import { ActionIcon, Alert, Button, Group, Popover, Text } from '@mantine/core';
import { DatePicker } from '@mantine/dates';
import { IconCalendar, IconChevronLeft, IconChevronRight, IconRefresh } from '@tabler/icons-react';
import { useCallback, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { dayOf, timeOf } from '#shared/agenda/grid/wall-clock.ts';
import type { IcsFeedError, IcsQueueEntry, IcsQueueResult } from '#shared/agenda/ics-queue.ts';
import { addDays, printedDay } from '#shared/dates.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { text, type Text as Wording } from '../../data/text.ts';
import { useOpenPatient } from '../../patients/current-patient.ts';
import { usePatientForm } from '../../patients/form/patient-form.tsx';
import { useInstallation } from '../../shell/context.ts';
import '../../ui/forms/calendar-languages.ts';
import { Answered, Empty } from '../../ui/pages/states.tsx';
import { useToday } from '../../ui/today.ts';
import { longDay } from '../day-texts.ts';
import { ActivationNotice } from '../online/activation-notice.tsx';
import classes from '../queue/queue.module.css';
import { useAgendaView, useViewSlice } from '../view-store.ts';
import { IcsEntry } from './ics-entry.tsx';

/** A day of the doctor's other agenda, with the cards that its events name. */
export function IcsQueue() {
  const { t } = useTranslation();
  const agenda = useAgendaView();
  const today = useToday();
  const pick = useViewSlice((state) => state.icsPick);
  // A pick counts only on the day it was made. Someone who picks Friday on Monday sees Tuesday's
  // list on Tuesday, so a page left open overnight goes back to the present.
  const day = pick?.pickedOn === today ? pick.day : today;
  const goTo = (next: string) => agenda.set({ icsPick: { day: next, pickedOn: today } });
  // The back end downloads only when its copy is older than the doctor's interval.
  const queue = useAnswer('ics-queue', { day }, { refetchInterval: 30_000 });
  // The forced reading is a separate action whose result isn't shown. The list is drawn from the
  // query, so it must be fetched again afterwards.
  const reload = useAction('ics-queue', { onSuccess: () => queue.refetch() });
  // Shared by the refresh and the retry button, so both show the same progress and ask for a fresh
  // reading of the shown day.
  const refresh = { loading: reload.isPending, onClick: () => reload.mutate({ day, fresh: true }) };
  const openPatient = useOpenPatient();
  // The hook gives both the form's element, which must be rendered for the form to appear, and the
  // function that opens it, which is passed down to the entries.
  const [form, openForm] = usePatientForm(openPatient);
  // The text for an empty day is held back when there is an error, since a failed reading doesn't
  // prove that the day is free. `key={day}` mounts the list anew for each day, so that its opening
  // scroll runs again.
  return (
    <div className={classes.queue}>
      <Group gap="sm" pt="xs">
        <Button variant="default" onClick={() => goTo(today)}>
          {t('calendar.today', 'Aujourd’hui')}
        </Button>
        <ActionIcon aria-label={t('calendar.previous', 'Précédent')} onClick={() => goTo(addDays(day, -1))}>
          <IconChevronLeft size={18} />
        </ActionIcon>
        <ActionIcon aria-label={t('calendar.next', 'Suivant')} onClick={() => goTo(addDays(day, 1))}>
          <IconChevronRight size={18} />
        </ActionIcon>
        <IcsQueueDayPicker day={day} onChange={goTo} />
        <Text size="lg" fw={600} flex={1} aria-live="polite">
          {longDay(day)}
        </Text>
        <Button variant="default" leftSection={<IconRefresh size={16} />} {...refresh}>
          {t('icsQueue.refresh', 'Actualiser')}
        </Button>
      </Group>
      <ActivationNotice />
      <Answered by={queue}>
        {(answer) => (
          <>
            {answer.error && (
              <Alert color="red" role="alert" flex="none" data-testid="ics-queue-error">
                <Group justify="space-between" wrap="nowrap">
                  <FeedError {...answer} />
                  <Button variant="default" flex="none" {...refresh}>
                    {t('ui.retry', 'Réessayer')}
                  </Button>
                </Group>
              </Alert>
            )}
            {answer.entries.length > 0 && (
              <Entries key={day} {...{ day, openForm }} entries={answer.entries} isToday={day === today} />
            )}
            {!answer.entries.length && !answer.error && (
              <Empty>
                {day === today
                  ? t('icsQueue.empty', 'Aucun rendez-vous aujourd’hui.')
                  : t('calendar.queue.empty', 'Aucun rendez-vous ce jour-là.')}
              </Empty>
            )}
          </>
        )}
      </Answered>
      {form}
    </div>
  );
}

/** Today's list opens with the present in its middle. */
function Entries({
  day,
  entries,
  isToday,
  openForm,
}: {
  day: string;
  entries: IcsQueueEntry[];
  isToday: boolean;
  openForm: ReturnType<typeof usePatientForm>[1];
}) {
  // React calls a ref again whenever the function changes. The empty dependency list keeps it the
  // same, so the list scrolls once on mounting and the repeated query doesn't move it under the
  // user's hands.
  const scrollOnce = useCallback((list: HTMLOListElement | null) => {
    // Relies on entries sorted by start. With events at 9:00, 10:00 and 11:00, at 10:20 the index
    // is 1. Before the first event it is -1, no row is found and the list stays at its top.
    const current = entries.findLastIndex(({ start }) => Date.parse(start) <= Date.now());
    // The index is also used for the child elements, so each entry must give exactly one element
    // in the list, in the same order.
    const row = list?.children[current] as HTMLElement | undefined;
    // A row at 900 in a list 600 high scrolls to 600, which puts the row's top edge in the middle.
    if (isToday && list && row) list.scrollTop = row.offsetTop - list.clientHeight / 2;
  }, []);
  // Collected over the whole day and given to every entry. A patient matched by two events is in
  // it twice.
  const patientIds = entries.flatMap(({ patients }) => patients.map(({ id }) => id));
  return (
    <ol ref={scrollOnce} className={classes.list}>
      {entries.map((entry) => (
        <IcsEntry
          key={entry.key}
          {...{ entry, day, patientIds }}
          onCreate={(values) => openForm({ values })}
        />
      ))}
    </ol>
  );
}

/**
 * The calendar opens at the month of the shown day, not at the current month.
 */
function IcsQueueDayPicker({ day, onChange }: { day: string; onChange(day: string): void }) {
  const { t, i18n } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  // The popover closes even if the picker reports null, and the shown day then stays as it is.
  const choose = (chosen: string | null) => {
    setOpen(false);
    if (chosen) onChange(chosen);
  };
  // `onChange` lets the popover close itself on Escape or a click outside. Focus is held inside
  // while it is open and goes back to the button afterwards, which keyboard users depend on.
  return (
    <Popover opened={isOpen} onChange={setOpen} shadow="md" trapFocus returnFocus>
      <Popover.Target>
        <ActionIcon
          aria-label={t('icsQueue.chooseDay', 'Choisir un jour')}
          data-testid="ics-queue-day-picker"
          onClick={() => setOpen(!isOpen)}
        >
          <IconCalendar size={18} />
        </ActionIcon>
      </Popover.Target>
      <Popover.Dropdown>
        <DatePicker locale={i18n.language} value={day} defaultDate={day} highlightToday onChange={choose} />
      </Popover.Dropdown>
    </Popover>
  );
}

/**
 * The `Record` type makes compilation fail when an error code has no text here. Texts stay as a
 * key with its French wording until they are drawn.
 */
const errorTexts: Record<IcsFeedError, Wording> = {
  'invalid-url': text('icsQueue.errors.invalidUrl', 'L’adresse du calendrier doit commencer par https://.'),
  'no-browser': text(
    'icsQueue.errors.noBrowser',
    'Il faut Chrome, Chromium ou Edge pour lire l’autre agenda.',
  ),
  'browser-failed': text(
    'icsQueue.errors.browserFailed',
    'Le navigateur qui lit l’autre agenda n’a pas démarré.',
  ),
  'rate-limited': text(
    'icsQueue.errors.rateLimited',
    'L’autre agenda a été lu trop souvent. Réessayez plus tard.',
  ),
  rejected: text(
    'icsQueue.errors.rejected',
    'L’autre agenda refuse cette adresse. Vérifiez-la dans les réglages.',
  ),
  unreachable: text('icsQueue.errors.unreachable', 'L’autre agenda ne répond pas.'),
  'not-ics': text('icsQueue.errors.notIcs', 'Cette adresse ne donne pas de calendrier lisible.'),
};

/**
 * Must be rendered only for an answer with an error, as the `!` below takes for granted.
 */
function FeedError({ error, retryAt, entries }: IcsQueueResult) {
  const { t } = useTranslation();
  const { isClient } = useInstallation();
  const { key, french } = errorTexts[error!];
  // Up to three sentences, in order: what went wrong, who does the reading and how old the list
  // is. A `retryAt` still to come replaces the error's own text, whatever the error; once that
  // time has passed, the general text returns. It is compared at each render, so the change shows
  // with the next one.
  const sentences = [
    retryAt && Date.parse(retryAt) > Date.now()
      ? t(
          'icsQueue.errors.rateLimitedUntil',
          'L’autre agenda a été lu trop souvent. Réessayez le {{date}} à {{time}}.',
          { date: printedDay(dayOf(retryAt)), time: timeOf(retryAt) },
        )
      : t(key, french),
    isClient && t('icsQueue.errors.onServer', 'C’est le serveur du cabinet qui le lit.'),
    entries.length > 0 && t('icsQueue.errors.lastCopy', 'La liste est celle de la dernière lecture.'),
  ];
  // Conditions that don't hold leave `false` in the array, which must be removed or it would be
  // printed as a word.
  return <Text fw={600}>{sentences.filter(Boolean).join(' ')}</Text>;
}
