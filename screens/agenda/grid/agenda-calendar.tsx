/*
 * Draws the month grid or the time grid for the shown persons from one list of visible days, and
 * turns finished pointer gestures into bookings and moves. The grid context hands the columns a
 * drag store and the function that announces an entry's details. A gesture comes back through the
 * handlers with person ids, which are looked up here. The tooltip follows the same details from
 * beside the grid.
 */
import { useMemo, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { visibleDays } from '#shared/agenda/grid/periods.ts';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { useAgendaView, useViewSlice } from '../view-store.ts';
import { AppointmentTooltip, useDescribed } from './appointment-tooltip.tsx';
import { type DragHandlers, DragStore } from './drag-store.ts';
import { GridContext } from './grid-context.ts';
import { MonthGrid } from './month-grid.tsx';
import { useMove } from './move.tsx';
import { TimeGrid } from './time-grid.tsx';

/** The calendars of the shown persons, side by side. */
export function AgendaCalendar({ persons }: { persons: readonly CalendarPerson[] }) {
  const { i18n } = useTranslation();
  const agenda = useAgendaView();
  const view = useViewSlice((state) => state.view);
  const day = useViewSlice((state) => state.day);
  const showWeekends = useViewSlice((state) => state.showWeekends);
  const days = useMemo(() => visibleDays(view, day, showWeekends), [view, day, showWeekends]);
  const { move, dialog } = useMove();
  const described = useDescribed();

  const personOf = (personId: number) => persons.find(({ id }) => id === personId);
  // Refilled on each render, so that the drag store, which outlives renders, calls handlers that
  // see the current persons.
  const handlers = useRef<DragHandlers>(null!);
  handlers.current = {
    onSlot(personId, times, isDrawn) {
      const person = personOf(personId);
      if (person) agenda.book(person, { ...times, isDrawn });
    },
    async onDrop(appointment, fromPersonId, toPersonId, times) {
      // If either person is no longer shown, the drop changes nothing. Awaiting the move keeps the
      // preview in place meanwhile.
      const [from, to] = [personOf(fromPersonId), personOf(toPersonId)];
      if (from && to) await move({ appointment, from, to, times });
    },
  };
  // Depends on `described` alone, which stays the same object. A new drag store would lose a
  // running gesture and draw all columns again.
  const grid = useMemo(
    () => ({ drags: new DragStore(() => handlers.current), describe: described.describe }),
    [described],
  );

  return (
    // The entries have no hook of their own that would follow a change of language.
    <GridContext key={i18n.language} value={grid}>
      {view === 'month' ? (
        <MonthGrid persons={persons} days={days} />
      ) : (
        <TimeGrid persons={persons} days={days} />
      )}
      <AppointmentTooltip described={described} />
      {dialog}
    </GridContext>
  );
}
