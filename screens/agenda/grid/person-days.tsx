/*
 * Turns one person's loaded appointments into a list per shown day, and supplies what surrounds
 * those days on screen: the loading or error cover, keyboard movement and the school holiday mark.
 * The range to load comes from the view store, while the caller gives the days to fill. Results
 * are compared with those of the render before, so unchanged days stay the same objects and
 * components that compare by identity can skip them.
 */
import { Alert, Tooltip } from '@mantine/core';
import { IconSchool } from '@tabler/icons-react';
import { type KeyboardEvent, useEffect, useMemo, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { Appointment } from '#shared/agenda/appointment.ts';
import { rangeOf, stepPeriod } from '#shared/agenda/grid/periods.ts';
import { schoolHolidayOn } from '#shared/agenda/grid/school-holidays.ts';
import { type Interval, touchesDay } from '#shared/agenda/grid/wall-clock.ts';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { printedDay } from '#shared/dates.ts';
import { Refusal } from '../../data/bridge.ts';
import { text } from '../../data/text.ts';
import { moveFocus } from '../../ui/lists/arrow-keys.ts';
import { Failed, Loading, type QueryState } from '../../ui/pages/states.tsx';
import { prefetchAppointments, useAppointments } from '../appointments.ts';
import { useOffHours } from '../off-hours.ts';
import { useViewSlice } from '../view-store.ts';
import classes from './grid.module.css';

export interface PersonDay {
  day: string;
  /**
   * An appointment is listed under each shown day that it touches, so one that spans two days is
   * in both lists.
   */
  appointments: readonly Appointment[];
  offHours: readonly Interval[];
}

/** A person's appointments and off-hours, by day. A day that hasn't changed keeps its identity. */
export function usePersonDays(person: CalendarPerson, days: readonly string[]) {
  const view = useViewSlice((state) => state.view);
  const shownDay = useViewSlice((state) => state.day);
  const query = useAppointments(person, rangeOf(view, shownDay));
  // Turning the page then shows the appointments at once, and not an empty grid first.
  const isLoaded = query.data !== undefined;
  // The neighbouring periods are fetched only after 150 ms of rest, the next one first. Paging on
  // quickly clears the timer, so periods merely passed through start no prefetch. The effect
  // depends on `isLoaded` and not on the data, so a reload doesn't start it again.
  useEffect(() => {
    if (!isLoaded || view === 'month') return;
    const idle = setTimeout(() => {
      for (const direction of [1, -1] as const)
        prefetchAppointments(person, rangeOf(view, stepPeriod(view, shownDay, direction)));
    }, 150);
    return () => clearTimeout(idle);
  }, [isLoaded, person, view, shownDay]);
  const offHours = useOffHours(person, days);
  // Holds the last result across renders. The memo below reads it before the assignment replaces
  // it.
  const before = useRef<PersonDay[]>([]);
  before.current = useMemo(() => {
    // While a week loads, the entries of the one before are only hidden: creating their elements again takes long.
    const isLoading = !query.data && !query.error;
    // The kept entries still carry the days of the earlier period, so callers must take the
    // current day from `days`. The lengths must agree: going from 1 day to 7 builds new, empty
    // days. An error also ends the keeping.
    if (isLoading && view !== 'month' && before.current.length === days.length) return before.current;
    // Each requested day gets a list, even an empty one, which is what makes the `!` on the
    // lookups below hold.
    const byDay = new Map(days.map((day): [string, Appointment[]] => [day, []]));
    for (const appointment of query.data ?? []) {
      for (const day of days.filter(touchesDay(appointment))) byDay.get(day)!.push(appointment);
    }
    return days.map((day, index) => {
      // Days are matched by position, and `offHours` must run parallel to `days`.
      const fresh = { day, appointments: byDay.get(day)!, offHours: offHours[index]! };
      const old = before.current[index];
      return old && isSameDay(old, fresh) ? old : fresh;
    });
  }, [days, query.data, query.error, offHours, view]);
  return { query, personDays: before.current };
}

/**
 * Compares by reference and in order. An appointment replaced by an equal copy counts as a change,
 * so keeping days relies on the query reusing its objects.
 */
const isSameDay = (one: PersonDay, other: PersonDay) =>
  one.offHours === other.offHours &&
  one.appointments.length === other.appointments.length &&
  one.appointments.every((appointment, index) => appointment === other.appointments[index]);

/** Lies over a person's days while they load or can't be read, so that they never pass for free. */
export function LoadState({ person, query }: { person: CalendarPerson; query: QueryState<unknown> }) {
  const { t } = useTranslation();
  const isCopy = useViewSlice(({ readOnly }) => readOnly[person.doctorCode]?.reason === 'copy');
  // An error is shown even when older data is still there, as a failed reload leaves the days out
  // of date.
  if (query.data && !query.error) return null;
  // They are read again once the copy gives way.
  const isNotCopied =
    isCopy && query.error instanceof Refusal && query.error.code === 'calendar_no_connection';
  // A day absent from the offline copy gets a plain notice without a retry button. Other errors
  // offer one, and with neither data nor error the days are loading.
  return (
    <div className={classes.loadState} data-failed={query.error ? '' : undefined}>
      <div>
        {isNotCopied ? (
          <Alert color="orange" role="status">
            {t(
              'calendar.offlineCopy.notCopied',
              'Ces jours ne sont pas dans la copie. Ils s’afficheront dès que l’agenda en ligne répondra.',
            )}
          </Alert>
        ) : query.error ? (
          <Failed error={query.error} retry={query.refetch} retrying={query.isFetching} />
        ) : (
          <Loading />
        )}
      </div>
    </div>
  );
}

/** A grid is one stop for Tab. Enter leads to the first appointment in view, and the arrow keys from one to the next. */
export function moveAmongEntries(event: KeyboardEvent<HTMLElement>): void {
  const grid = event.currentTarget;
  // Arrow keys are passed on only when an entry itself has the focus, not something inside it.
  if ((event.target as Element).matches('[data-event-id]')) moveFocus(event, '[data-event-id]');
  // Enter pressed on an entry or a button bubbles up to here too and must keep its own effect.
  if (event.target !== grid || event.key !== 'Enter') return;
  event.preventDefault();
  // The header covers the top of the grid, so an entry counts as in view from the header's lower
  // edge. With that edge at 120, an entry at 80 is passed over for one at 140. A grid without a
  // header uses the top of the window.
  const top = grid.querySelector('[data-timegrid-header]')?.getBoundingClientRect().bottom ?? 0;
  const entries = [...grid.querySelectorAll<HTMLElement>('[data-event-id]')];
  // If no entry starts below the edge, the first one in the document takes the focus. An empty
  // grid does nothing.
  (entries.find((entry) => entry.getBoundingClientRect().top >= top) ?? entries[0])?.focus();
}

/**
 * Keys and French texts are stored untranslated, because the language is known only when a mark is
 * drawn.
 */
const holidayNames = {
  allSaints: text('calendar.schoolHolidays.names.allSaints', 'Congé de la Toussaint'),
  christmas: text('calendar.schoolHolidays.names.christmas', 'Vacances de Noël'),
  carnival: text('calendar.schoolHolidays.names.carnival', 'Congé de Carnaval'),
  easter: text('calendar.schoolHolidays.names.easter', 'Vacances de Pâques'),
  pentecost: text('calendar.schoolHolidays.names.pentecost', 'Congé de la Pentecôte'),
  summer: text('calendar.schoolHolidays.names.summer', 'Vacances d’été'),
};

/**
 * Draws nothing on a day outside the holidays. The icon has no text, so the label serves both the
 * tooltip and screen readers.
 */
export function SchoolHolidayMark({ day, size }: { day: string; size: number }) {
  const { t } = useTranslation();
  const holiday = schoolHolidayOn(day);
  if (!holiday) return null;
  const { key, french } = holidayNames[holiday.name];
  const label = t('calendar.schoolHolidays.period', '{{name}}, du {{start}} au {{end}}', {
    name: t(key, french),
    start: printedDay(holiday.first),
    end: printedDay(holiday.last),
  });
  return (
    <Tooltip label={label}>
      <IconSchool size={size} stroke={1.5} role="img" aria-label={label} className={classes.holiday} />
    </Tooltip>
  );
}
