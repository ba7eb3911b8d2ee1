import { useDeferredValue, useMemo } from 'react';
import type { Appointment, FirstVisitMarks } from '#shared/agenda/appointment.ts';
import type { DayRange } from '#shared/agenda/grid/periods.ts';
import { DAY_MINUTES, instantAt } from '#shared/agenda/grid/wall-clock.ts';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { useSlice } from '../data/observable.ts';
import { fetchAnswer, useAnswer } from '../data/operations.ts';
import type { QueryState } from '../ui/pages/states.tsx';
import { pendingChanges, withChange } from './change-appointment.ts';

/** An appointment with its first-visit marks, once they have arrived. */
export type MarkedAppointment = Appointment & Partial<FirstVisitMarks>;

/**
 * A person's appointments and notes that overlap some days, by start, without those that the practice cancelled. A
 * change that is being saved shows already. An appointment that hasn't changed keeps its identity.
 */
export function useAppointments(person: CalendarPerson, days: DayRange): QueryState<MarkedAppointment[]> {
  const input = useMemo(() => rangeInput(person, days), [person, days.first, days.last]);
  const doctor = person.doctorCode;
  const { data: stored, error, isFetching, refetch } = useAnswer('agenda-appointments', input, { doctor });
  // Asked after the appointments are drawn, and drawn at a low priority, so that they never hold up another column.
  const isDrawn = useDeferredValue(stored?.length ? input : null) === input;
  const marks = useDeferredValue(useAnswer('agenda-first-visits', input, { doctor, enabled: isDrawn }).data);
  const pending = useSlice(pendingChanges, (state) => state.changes);
  const data = useMemo(() => {
    if (!stored) return undefined;
    const firstVisits = new Map(
      marks?.filter((mark) => mark.isNewPatient || mark.isNewToDoctor).map((mark) => [mark.id, mark]),
    );
    return pending
      .reduce((list, change) => withChange(list, change, input), stored)
      .filter(({ appointmentStatus }) => appointmentStatus !== 'rejected')
      .map((appointment) => withMark(appointment, firstVisits.get(appointment.id)));
  }, [stored, marks, pending, input]);
  return { data, error, isFetching, refetch };
}

/** Reads some days ahead of their use. A failure shows only once they are opened. */
export function prefetchAppointments(person: CalendarPerson, days: DayRange): void {
  fetchAnswer('agenda-appointments', rangeInput(person, days), person.doctorCode).catch(() => {});
}

/** The input of the calls that read some days of a person. */
export const rangeInput = (person: CalendarPerson, { first, last }: DayRange) => ({
  person: person.id,
  from: instantAt(first, 0),
  to: instantAt(last, DAY_MINUTES),
});

const marked = new WeakMap<Appointment, MarkedAppointment>();

function withMark(appointment: Appointment, mark: FirstVisitMarks | undefined): MarkedAppointment {
  if (!mark) return appointment;
  const before = marked.get(appointment);
  if (before?.isNewPatient !== mark.isNewPatient || before.isNewToDoctor !== mark.isNewToDoctor) {
    marked.set(appointment, { ...appointment, ...mark });
  }
  return marked.get(appointment)!;
}
