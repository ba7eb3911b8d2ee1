/*
 * Draws the agenda's side column: a small month, the choice of practice while no doctor's account
 * is open, and the persons with their pins. The selection, the pins, the day and the browsed month
 * live in the agenda's view store, so a click writes there and the change returns through the
 * store's hooks or, for the selected person, through the caller's props.
 */
import { ActionIcon, Text, UnstyledButton } from '@mantine/core';
import { Calendar } from '@mantine/dates';
import { IconPin, IconPinFilled } from '@tabler/icons-react';
import { memo, type Ref, use, useDeferredValue, useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { mondayOf } from '#shared/agenda/grid/periods.ts';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { WindowDoctor } from '../../data/operations.ts';
import '../../ui/forms/calendar-languages.ts';
import { PersonAvatar } from '../../ui/person-avatar.tsx';
import { longDay, monthText } from '../day-texts.ts';
import { hasId, useAgendaView, useShownDay, useViewSlice } from '../view-store.ts';
import classes from './page.module.css';
import { PracticeChoice } from './practice-choice.tsx';

/** A small month to move through dates, and the persons. A pinned person stays beside the selected one. */
export function Sidebar({
  persons,
  selected,
  foot,
}: {
  persons: readonly CalendarPerson[];
  /**
   * Must be the very object that stands in `persons`: a row is marked as selected by identity, so
   * an equal copy would leave no row pressed.
   */
  selected: CalendarPerson;
  /**
   * Gives the caller the empty element below the persons. Nothing is put into it here.
   */
  foot: Ref<HTMLDivElement>;
}) {
  const { t } = useTranslation();
  // Without a doctor in the context the agenda is that of the whole practice. This also changes
  // the line under each name, which then tells the role even if the person has a practice name.
  const isPractice = use(WindowDoctor) === undefined;
  const agenda = useAgendaView();
  // The calendars are drawn first.
  const day = useDeferredValue(useShownDay());
  const pinnedIds = useViewSlice((state) => state.pinnedPersonIds);
  return (
    <aside className={classes.sidebar} aria-label={t('calendar.sidebar', 'Dates et personnes')}>
      <SmallMonth day={day} />
      {isPractice && <PracticeChoice />}
      <ul className={classes.persons}>
        {persons.map((person) => {
          // Compared with `hasId`, as the columns are in `useShownPersons`, so that the pins shown
          // here and the columns agree.
          const isPinned = pinnedIds.some((id) => hasId(person, id));
          const pin = t('calendar.pinPerson', 'Garder {{name}} à l’écran', { name: person.name });
          return (
            <li
              key={person.id}
              data-calendar-sidebar-person-id={person.id}
              data-selected={person === selected || undefined}
            >
              <UnstyledButton
                aria-pressed={person === selected}
                onClick={() => agenda.set({ selectedPersonId: person.id })}
              >
                <PersonAvatar name={person.name} size={28} />
                <div>
                  <Text fw={600} truncate title={person.name}>
                    {person.name}
                  </Text>
                  <Text size="xs" c="dimmed">
                    {(!isPractice && person.practiceName) ||
                      (person.role === 1
                        ? t('calendar.role.doctor', 'Médecin')
                        : t('calendar.role.assistant', 'Assistant'))}
                  </Text>
                </div>
              </UnstyledButton>
              <ActionIcon
                c={isPinned ? 'var(--accent-text)' : 'dimmed'}
                title={pin}
                aria-label={pin}
                aria-pressed={isPinned}
                data-testid="calendar-person-pin"
                onClick={() => agenda.togglePin(person)}
              >
                {isPinned ? <IconPinFilled size={16} /> : <IconPin size={16} />}
              </ActionIcon>
            </li>
          );
        })}
      </ul>
      <div ref={foot} className={classes.foot} />
    </aside>
  );
}

/**
 * The day is the only prop, so `memo` spares the month a redraw when the sidebar renders for
 * another person or pin. What it needs from the store still reaches it through its own hooks.
 */
const SmallMonth = memo(function SmallMonth({ day }: { day: string }) {
  const { t, i18n } = useTranslation();
  const agenda = useAgendaView();
  // The queue shows one day, so a single day is marked there even while the stored view is still
  // 'week'.
  const isWeek = useViewSlice(({ panel, view }) => panel === 'schedule' && view === 'week');
  // Null as long as nobody has paged through the months; the calendar then follows the shown day.
  const month = useViewSlice(({ browsedMonth }) => browsedMonth);
  // Neither the next visit to the page nor the next morning begins in another month.
  useEffect(() => () => agenda.set({ browsedMonth: null }), [agenda, day]);
  // In a week view with Wednesday 12 March 2025 shown, the days from Monday 10 to Sunday 16 share
  // the same Monday and are all marked. Otherwise only the 12th is.
  const isShown = (each: string) => (isWeek ? mondayOf(each) === mondayOf(day) : each === day);
  return (
    <Calendar
      className={classes.smallMonth}
      data-by-week={isWeek || undefined}
      size="xs"
      locale={i18n.language}
      date={month ?? day}
      onDateChange={(browsedMonth) => agenda.set({ browsedMonth })}
      maxLevel="month"
      weekendDays={[]}
      withCellSpacing={false}
      highlightToday
      monthLabelFormat={monthText}
      getDayAriaLabel={longDay}
      ariaLabels={{
        previousMonth: t('calendar.previousMonth', 'Mois précédent'),
        nextMonth: t('calendar.nextMonth', 'Mois suivant'),
      }}
      getDayProps={(each) => ({
        'aria-pressed': isShown(each),
        // A click keeps to the panel in use: the queue moves to the clicked day, and the schedule
        // keeps a week view. Any other view of the schedule asks for the single day.
        onClick: () =>
          agenda.state.panel === 'queue' ? agenda.showQueue(each) : agenda.go(isWeek ? 'week' : 'day', each),
      })}
    />
  );
});
