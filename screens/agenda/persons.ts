import { use, useMemo } from 'react';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { useAnswer, WindowDoctor } from '../data/operations.ts';
import type { QueryState } from '../ui/pages/states.tsx';
import { usePracticePersons } from './practice-persons.ts';
import { hasId, useViewSlice } from './view-store.ts';

/**
 * The persons that the agenda offers: the doctor's own, or those of the whole practice while no doctor's account is
 * open. `failed` names the doctors who couldn't be asked.
 */
export function usePersons(): QueryState<CalendarPerson[]> & {
  failed: readonly { doctor: string; code: string }[];
} {
  const isPractice = use(WindowDoctor) === undefined;
  const own = useAnswer('agenda-persons', {}, { enabled: !isPractice });
  const all = usePracticePersons({ enabled: isPractice });
  const { error, isFetching, refetch } = isPractice ? all : own;
  return {
    data: isPractice ? all.data?.persons : own.data,
    failed: (isPractice && all.data?.failed) || [],
    error,
    isFetching,
    refetch,
  };
}

/** The selected person, and the columns: the pinned persons and the selected one. `persons` must not be empty. */
export function useShownPersons(persons: readonly CalendarPerson[]) {
  const selectedId = useViewSlice((state) => state.selectedPersonId);
  const pinnedIds = useViewSlice((state) => state.pinnedPersonIds);
  return useMemo(() => {
    const pinned = pinnedIds.flatMap((pinnedId) => persons.filter((person) => hasId(person, pinnedId)));
    const selected = persons.find((person) => hasId(person, selectedId)) ?? pinned[0] ?? persons[0]!;
    // In the sidebar's order, so that a pin or a choice never swaps two columns.
    return { selected, shown: persons.filter((person) => person === selected || pinned.includes(person)) };
  }, [persons, selectedId, pinnedIds]);
}
