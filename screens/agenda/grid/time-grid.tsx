/*
 * Draws the day columns of several persons side by side against one scale of pixels per minute,
 * which follows from the zoom level. The scroll position is remembered as a minute on the agenda
 * view object, so it can be restored at another scale or after this component was unmounted. Each
 * person's part loads its own appointments, so one that is slow or fails doesn't hold up the
 * others.
 */
import { IconPrinter } from '@tabler/icons-react';
import { type CSSProperties, memo, useLayoutEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { clockText, DAY_MINUTES } from '#shared/agenda/grid/wall-clock.ts';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { useToday } from '../../ui/today.ts';
import { dayText } from '../day-texts.ts';
import { useAgendaView, useViewSlice, zoomLevels } from '../view-store.ts';
import { DayColumn, ROW_HEIGHT } from './day-column.tsx';
import classes from './grid.module.css';
import { LoadState, moveAmongEntries, SchoolHolidayMark, usePersonDays } from './person-days.tsx';

interface Props {
  persons: readonly CalendarPerson[];
  /**
   * Pass the same array while the days don't change. A new one defeats the memo on each person's
   * part and makes their days be worked out again.
   */
  days: readonly string[];
}

/** The day and week views. All persons share one time axis and scroll together. */
export function TimeGrid({ persons, days }: Props) {
  const { t } = useTranslation();
  const agenda = useAgendaView();
  // `zoom` is an index into `zoomLevels` and must stay within it.
  const { minutesPerRow, labelIntervalMinutes } = zoomLevels[useViewSlice((state) => state.zoom)]!;
  const centring = useViewSlice((state) => state.centring);
  // With rows of 20 pixels for 10 minutes, a minute would be 2 pixels high. Labels, scrolling and
  // the style variables share this scale.
  const minuteHeight = ROW_HEIGHT / minutesPerRow;
  const scroller = useRef<HTMLDivElement>(null);

  // The time at the top stays there through a zoom, and through a visit to another page.
  useLayoutEffect(() => {
    // A layout effect sets this before the browser paints, so the grid isn't seen at the wrong
    // time first. At 2 pixels a minute, minute 480 gives 960.
    scroller.current!.scrollTop = agenda.topMinute * minuteHeight;
  }, [agenda, minuteHeight]);
  useLayoutEffect(() => {
    // This effect must stay after the one above: both run when the grid mounts, and a requested
    // centre has to win over the remembered top.
    if (centring === null) return;
    const grid = scroller.current!;
    // The header lies over the scrolled area, so only the height below it counts as visible.
    const room = grid.clientHeight - grid.querySelector('[data-timegrid-header]')!.clientHeight;
    // At 2 pixels a minute and 600 pixels of room, centring minute 720 gives 1440 - 300 = 1140.
    // The browser limits values beyond either end.
    grid.scrollTop = centring * minuteHeight - room / 2;
    // The request is used up here. Left in place, it would pull the grid back to the centre at the
    // next zoom.
    agenda.set({ centring: null });
  }, [agenda, centring, minuteHeight]);

  // With 1440 minutes in a day and a label every 30, this gives 48 rows, from 0 to 1410. The row
  // for 0 keeps its height but shows no text.
  const labels = Array.from(
    { length: DAY_MINUTES / labelIntervalMinutes },
    (_, row) => row * labelIntervalMinutes,
  );
  return (
    <section
      ref={scroller}
      className={classes.scroller}
      aria-label={t('calendar.grid', 'Rendez-vous')}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
      tabIndex={0}
      data-grid-scroller
      style={
        {
          '--minute': `${minuteHeight}px`,
          '--row': `${ROW_HEIGHT}px`,
          '--days': days.length,
        } as CSSProperties
      }
      onScroll={({ currentTarget }) => {
        // Stored in minutes, because pixels would point to another time after a zoom. It is
        // assigned directly and not through `agenda.set`, as the component only reads it back in
        // an effect.
        agenda.topMinute = currentTarget.scrollTop / minuteHeight;
      }}
      onKeyDown={moveAmongEntries}
    >
      <div className={classes.axis} aria-hidden>
        <div className={classes.head} data-timegrid-header />
        {labels.map((minute) => (
          <div
            key={minute}
            data-hour={minute % 60 === 0 || undefined}
            style={{ height: labelIntervalMinutes * minuteHeight }}
          >
            <span>{minute > 0 && clockText(minute)}</span>
          </div>
        ))}
      </div>
      {persons.map((person) => (
        <PersonCalendar key={person.id} person={person} days={days} minutesPerRow={minutesPerRow} />
      ))}
    </section>
  );
}

/**
 * The memo spares each person's columns when the grid renders again for something else, such as
 * the reset of `centring`.
 */
const PersonCalendar = memo(function PersonCalendar({
  person,
  days,
  minutesPerRow,
}: {
  person: CalendarPerson;
  days: readonly string[];
  minutesPerRow: number;
}) {
  const { t } = useTranslation();
  const agenda = useAgendaView();
  const today = useToday();
  const { query, personDays } = usePersonDays(person, days);
  // The presence of the doctor code as a key is enough, whatever the reason stored under it.
  const isReadOnly = useViewSlice(({ readOnly }) => person.doctorCode in readOnly);
  const printLabel = t('calendar.printDay.buttonTooltip', 'Imprimer la journée');
  // While another period loads, the columns may still hold the entries of the one before. `inert`
  // keeps these from being clicked or focused, and columns keyed by position let their elements be
  // reused. For the same reason `isToday` comes from `days` and not from `personDay`.
  return (
    <div
      className={classes.person}
      data-calendar-person-id={person.id}
      data-read-only={isReadOnly || undefined}
      aria-busy={!query.data}
    >
      <div className={classes.head}>
        <h2 className={classes.personName}>
          <span>{person.name}</span>
        </h2>
        <div className={classes.days}>
          {days.map((day) => (
            <div key={day} className={classes.dayHead} data-today={day === today || undefined}>
              <b>{day.slice(8)}</b>
              <span className={classes.longWeekday}>{dayText(day, { weekday: 'long' })}</span>
              <span className={classes.shortWeekday}>{dayText(day, { weekday: 'short' })}</span>
              {person.showSchoolHolidays && <SchoolHolidayMark day={day} size={18} />}
              <button
                type="button"
                className={classes.print}
                title={printLabel}
                aria-label={printLabel}
                data-print-day={day}
                onClick={() => agenda.set({ printing: { person, day } })}
              >
                <IconPrinter size={16} />
              </button>
            </div>
          ))}
        </div>
      </div>
      <LoadState person={person} query={query} />
      <div className={classes.days} inert={!query.data}>
        {personDays.map((personDay, index) => (
          <DayColumn
            key={index}
            person={person}
            personDay={personDay}
            isToday={days[index] === today}
            minutesPerRow={minutesPerRow}
          />
        ))}
      </div>
    </div>
  );
});
