import { use, useEffect } from 'react';
import { mondayOf } from '#shared/agenda/grid/periods.ts';
import { dayOf, instantAt } from '#shared/agenda/grid/wall-clock.ts';
import { makeRequest, WindowDoctor } from '../../data/operations.ts';
import { type AgendaView, useAgendaView, useViewSlice } from '../view-store.ts';

/**
 * Restores the doctor's view and day when the agenda is first opened, and saves them as they change. Returns false
 * until they are read. A failure only costs the memory of the place, so it is logged and not shown.
 */
export function useSavedView(): boolean {
  const doctor = use(WindowDoctor);
  const agenda = useAgendaView();
  const isRestored = useViewSlice((state) => state.isRestored);

  useEffect(() => {
    if (!doctor || isRestored) return;
    makeRequest('get-calendar-state', {}, doctor)
      .then((saved) => {
        if (!saved) return;
        agenda.set({ view: saved.view, day: dayOf(saved.date) });
        agenda.leavePast();
      })
      .catch((error) => console.error('Failed to fetch calendar state', error))
      .finally(() => agenda.set({ isRestored: true }));
  }, [agenda, doctor, isRestored]);

  useEffect(() => {
    if (!doctor || !isRestored) return;
    let last = savedFormOf(agenda);
    let timer: ReturnType<typeof setTimeout> | undefined;
    const save = () => {
      clearTimeout(timer);
      const value = savedFormOf(agenda);
      if (value.view === last.view && value.date === last.date) return;
      last = value;
      makeRequest('save-calendar-state', { value }, doctor).catch((error) =>
        console.error('Failed to persist calendar state', error),
      );
    };
    // A write waits for the disk. Sent at once, it would hold up the reads of the new period.
    const unsubscribe = agenda.subscribe(() => {
      clearTimeout(timer);
      timer = setTimeout(save, 1000);
    });
    return () => {
      unsubscribe();
      save();
    };
  }, [agenda, doctor, isRestored]);

  return isRestored || !doctor;
}

const savedFormOf = ({ state: { view, day } }: AgendaView) => ({
  view,
  date: instantAt(view === 'week' ? mondayOf(day) : day, 0),
});
