import { useMemo } from 'react';
import { offHoursOf } from '#shared/agenda/grid/off-hours.ts';
import type { Interval } from '#shared/agenda/grid/wall-clock.ts';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { useAnswer } from '../data/operations.ts';

/** When the person doesn't work, for each of the days. Until his hours are read, he works all day. */
export function useOffHours(person: CalendarPerson, days: readonly string[]): Interval[][] {
  const at = { doctor: person.doctorCode };
  const { data: hours } = useAnswer('agenda-working-hours', { person: person.id }, at);
  const { data: exceptions } = useAnswer('agenda-hours-exceptions', { person: person.id }, at);
  return useMemo(
    () => days.map((day) => offHoursOf({ hours: hours ?? [], exceptions: exceptions ?? [] }, day)),
    [days, hours, exceptions],
  );
}
