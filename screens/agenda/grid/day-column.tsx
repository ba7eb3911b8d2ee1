/*
 * Draws one person's day as a column in which the height stands for the time of day. Appointments
 * are laid out in lanes and become entries, over the off hours and, today, the line of the current
 * time. The column's listeners feed the shared drag store, and the preview box follows that store
 * and the open booking form. Columns select just their own part of the state, so a gesture
 * elsewhere doesn't draw them again.
 */
import { memo, useEffect, useMemo, useRef, useState } from 'react';
import type { Appointment } from '#shared/agenda/appointment.ts';
import { layOutDay, type Placement, SLOT_MINUTES } from '#shared/agenda/grid/geometry.ts';
import {
  clockText,
  DAY_MINUTES,
  dayOf,
  type Interval,
  intervalOn,
  minuteOn,
  timesOn,
} from '#shared/agenda/grid/wall-clock.ts';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { useSlice } from '../../data/observable.ts';
import { useAgendaView, useViewSlice } from '../view-store.ts';
import { ifAt, type Place } from './drag-store.ts';
import { Entry, entryListeners } from './entry.tsx';
import classes from './grid.module.css';
import { useGrid } from './grid-context.ts';
import type { PersonDay } from './person-days.tsx';

/** In pixels, at every zoom level: one line of text. */
export const ROW_HEIGHT = 20;

interface Props {
  person: CalendarPerson;
  personDay: PersonDay;
  isToday: boolean;
  minutesPerRow: number;
}

/** One day of one person in the time grid. */
export const DayColumn = memo(function DayColumn({ person, personDay, isToday, minutesPerRow }: Props) {
  const { day, appointments, offHours } = personDay;
  const grid = useGrid();
  const agenda = useAgendaView();
  // Yields an id in the column where the drag began and undefined in the others, so the start of a
  // drag draws that column alone.
  const draggedId = useSlice(grid.drags, ({ dragged }) => ifAt(dragged, person.id, day)?.id);
  // Holds the last layout, because the next one receives it as an argument.
  const placements = useRef<Placement<Appointment>[]>([]);
  placements.current = useMemo(
    () => layOutDay(appointments, (each) => intervalOn(day, each), minutesPerRow, placements.current),
    [appointments, day, minutesPerRow],
  );
  // Renewed with the day, so that the numbers start at 0 again. Within a day an entry keeps its
  // number, even if the order changes.
  const keyOf = useMemo(numbering, [day]);
  // The drag store reads the person and the date back from the data attributes. The step of a
  // gesture is one row, but at most SLOT_MINUTES. In the second of three lanes, an entry starts at
  // 33.3% and is 33.3% wide, less 2 pixels of gap.
  return (
    <div
      className={classes.column}
      data-day-column
      data-person={person.id}
      data-date={day}
      data-today={isToday || undefined}
      {...entryListeners(grid, agenda, person, appointments, Math.min(minutesPerRow, SLOT_MINUTES))}
    >
      {offHours.map((off) => (
        <div key={off.startMinutes} className={classes.off} style={heightOf(off)} />
      ))}
      {isToday && <NowLine day={day} />}
      {placements.current.map(({ entry, lane, lanes, ...interval }) => (
        <Entry
          key={keyOf(entry.id)}
          appointment={entry}
          lines={linesOf(interval, minutesPerRow)}
          isShared={lanes > 1}
          isDragged={entry.id === draggedId}
          {...heightOf(interval)}
          left={percent(lane / lanes)}
          width={`calc(${percent(1 / lanes)} - 2px)`}
        />
      ))}
      <PreviewBox personId={person.id} day={day} minutesPerRow={minutesPerRow} />
    </div>
  );
});

/** The slot under the pointer, the slot that is being booked, or where a dragged appointment would land. */
function PreviewBox({ personId, day, minutesPerRow }: Place & { minutesPerRow: number }) {
  const preview = useSlice(useGrid().drags, (state) => ifAt(state.preview, personId, day));
  const booking = useViewSlice(({ editing }) =>
    editing?.kind === 'new' && editing.person.id === personId && dayOf(editing.startAt) === day
      ? editing
      : null,
  );
  // A dragged appointment is drawn as a full entry with the times it would get, and goes before
  // any slot.
  if (preview?.appointment) {
    return (
      <Entry
        appointment={{ ...preview.appointment, ...timesOn(day, preview) }}
        lines={linesOf(preview, minutesPerRow)}
        isPreview
        {...heightOf(preview)}
      />
    );
  }
  // An open booking form hides the slot under the pointer in this column.
  const slot = booking ? intervalOn(day, booking) : preview;
  return (
    slot && (
      <div className={classes.slot} style={heightOf(slot)}>
        {clockText(slot.startMinutes)} – {clockText(slot.endMinutes)}
      </div>
    )
  );
}

/** Lies behind the entries, whose names it would strike out. Only its dot stays in front. */
function NowLine({ day }: { day: string }) {
  const [now, setNow] = useState(() => new Date());
  // Without this timer the line would stand still until the column is mounted anew. It lags by
  // about a minute at most.
  useEffect(() => {
    const clock = setInterval(() => setNow(new Date()), 60_000);
    return () => clearInterval(clock);
  }, []);
  return <div className={classes.now} style={{ top: percent(minuteOn(day, now) / DAY_MINUTES) }} />;
}

/** Numbers a day's entries as they first appear. With these as keys, the next day reuses their elements. */
function numbering(): (id: number) => number {
  const numbers = new Map<number, number>();
  return (id) => {
    // The size before the insertion is the next free number: ids 40 and 17 become 0 and 1.
    if (!numbers.has(id)) numbers.set(id, numbers.size);
    return numbers.get(id)!;
  };
}

const percent = (share: number) => `${share * 100}%`;

/**
 * Percentages let the box follow the column's height at any zoom. In a day of 1440 minutes, 540 to
 * 600 gives a top of 37.5% and a height of about 4.2%.
 */
const heightOf = ({ startMinutes, endMinutes }: Interval) => ({
  top: percent(startMinutes / DAY_MINUTES),
  height: percent((endMinutes - startMinutes) / DAY_MINUTES),
});

/**
 * A row that is only partly covered has no room for text: 50 minutes at 15 per row make 3 lines.
 */
const linesOf = ({ startMinutes, endMinutes }: Interval, minutesPerRow: number) =>
  Math.floor((endMinutes - startMinutes) / minutesPerRow);
