/*
 * Draws a month for each person as a grid of day cells, with the weekday names above. The cells
 * use the same entries, listeners and drag store as the time grid, but give the listeners no step,
 * so that a press can drag an appointment and neither draws a slot nor resizes. A click on free
 * room books, and the number of the day leads to the day view.
 */
import { type CSSProperties, memo } from 'react';
import { useTranslation } from 'react-i18next';
import { isDayOff } from '#shared/agenda/grid/off-hours.ts';
import { timesOn } from '#shared/agenda/grid/wall-clock.ts';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { useSlice } from '../../data/observable.ts';
import { useToday } from '../../ui/today.ts';
import { dayText, longDay } from '../day-texts.ts';
import { useAgendaView, useViewSlice } from '../view-store.ts';
import { ifAt } from './drag-store.ts';
import { Entry, entryListeners } from './entry.tsx';
import classes from './grid.module.css';
import { useGrid } from './grid-context.ts';
import {
  LoadState,
  moveAmongEntries,
  type PersonDay,
  SchoolHolidayMark,
  usePersonDays,
} from './person-days.tsx';

/** The month view. An appointment that is dragged to another day keeps its time. */
export function MonthGrid({
  persons,
  days,
}: {
  persons: readonly CalendarPerson[];
  days: readonly string[];
}) {
  const { t } = useTranslation();
  // Sets the columns of the style sheet and the number of weekday names, so it has to agree with
  // the days passed in.
  const daysPerWeek = useViewSlice((state) => (state.showWeekends ? 7 : 5));
  // The drag store looks for `data-grid-scroller` above the pressed cell and relies on finding it,
  // to scroll when a drag nears the edge.
  return (
    <section
      className={classes.scroller}
      aria-label={t('calendar.grid', 'Rendez-vous')}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
      tabIndex={0}
      data-grid-scroller
      data-month
      style={{ '--days': daysPerWeek } as CSSProperties}
      onKeyDown={moveAmongEntries}
    >
      {persons.map((person) => (
        <PersonMonth key={person.id} person={person} days={days} daysPerWeek={daysPerWeek} />
      ))}
    </section>
  );
}

function PersonMonth({
  person,
  days,
  daysPerWeek,
}: {
  person: CalendarPerson;
  days: readonly string[];
  daysPerWeek: number;
}) {
  const today = useToday();
  // The first seven characters are the year and the month. Going to another day of the same month
  // leaves this value unchanged.
  const month = useViewSlice((state) => state.day.slice(0, 7));
  const { query, personDays } = usePersonDays(person, days);
  // Until the data is there, the weeks are inert: they take neither clicks nor focus, so nobody
  // books into a month whose appointments are still unknown.
  return (
    <div className={classes.person} data-calendar-person-id={person.id} aria-busy={!query.data}>
      <div className={classes.head}>
        <h2 className={classes.personName}>
          <span>{person.name}</span>
        </h2>
        <div className={classes.days}>
          {days.slice(0, daysPerWeek).map((day) => (
            <div key={day} className={classes.dayHead}>
              <span>{dayText(day, { weekday: 'short' })}</span>
            </div>
          ))}
        </div>
      </div>
      <LoadState person={person} query={query} />
      <div className={classes.weeks} inert={!query.data}>
        {personDays.map((personDay) => (
          <MonthCell
            key={personDay.day}
            person={person}
            personDay={personDay}
            isToday={personDay.day === today}
            isOutside={!personDay.day.startsWith(month)}
          />
        ))}
      </div>
    </div>
  );
}

/**
 * These are compared one by one before a cell is drawn again, so an unchanged day should keep its
 * `personDay` object.
 */
interface CellProps {
  person: CalendarPerson;
  personDay: PersonDay;
  isToday: boolean;
  isOutside: boolean;
}

/**
 * One day of one person. `data-day-column` makes the cell a place to drop on, and `data-month`
 * tells the drag store to keep the appointment's minutes instead of reading them from the height
 * of the pointer.
 */
const MonthCell = memo(function MonthCell({ person, personDay, isToday, isOutside }: CellProps) {
  const { day, appointments, offHours } = personDay;
  const grid = useGrid();
  const agenda = useAgendaView();
  const draggedId = useSlice(grid.drags, ({ dragged }) => ifAt(dragged, person.id, day)?.id);
  // A boolean rather than the preview itself, so the cell is drawn again when the drag enters or
  // leaves it, not while it moves within.
  const isTarget = useSlice(grid.drags, ({ preview }) => ifAt(preview, person.id, day) !== null);
  // With no step, a press anywhere on an entry is a drag, even at its edges, and hovering proposes
  // no slot.
  const listeners = entryListeners(grid, agenda, person, appointments);
  return (
    // biome-ignore lint/a11y: with the keyboard, the page's main action books an appointment
    <div
      className={classes.cell}
      data-day-column
      data-month
      data-person={person.id}
      data-date={day}
      data-today={isToday || undefined}
      data-off={isDayOff(offHours) || undefined}
      data-outside={isOutside || undefined}
      data-target={isTarget || undefined}
      {...listeners}
      onClick={(event) => {
        // This handler replaces the one from the listeners, so it must pass on the clicks on
        // entries. A click on the day's button goes there too, finds no entry and thus books
        // nothing. Free room books from 9:00 to 10:00 (minutes 540 to 600), unless the click is
        // the one that ends a drag.
        if ((event.target as Element).closest('button, [data-event-id]')) listeners.onClick?.(event);
        else if (grid.drags.isIdle) agenda.book(person, timesOn(day, { startMinutes: 540, endMinutes: 600 }));
      }}
    >
      <div className={classes.cellHead}>
        <button type="button" tabIndex={-1} aria-label={longDay(day)} onClick={() => agenda.go('day', day)}>
          {Number(day.slice(8))}
        </button>
        {person.showSchoolHolidays && <SchoolHolidayMark day={day} size={14} />}
        {appointments.length > 0 && <span className={classes.count}>{appointments.length}</span>}
      </div>
      <div className={classes.cellEntries}>
        {appointments.map((appointment) => (
          <Entry
            key={appointment.id}
            appointment={appointment}
            lines={1}
            isDragged={appointment.id === draggedId}
          />
        ))}
      </div>
    </div>
  );
});
