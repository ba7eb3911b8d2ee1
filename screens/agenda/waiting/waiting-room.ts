import { use } from 'react';
import { type AnswerOf, useAnswer, WindowDoctor } from '../../data/operations.ts';
import { usePracticePersons } from '../practice-persons.ts';

interface Rooms {
  answers: { doctor: string; answer: unknown; askedAt: string }[];
  failed: string[];
}

/** Keeps what is last known of a doctor whose online agenda doesn't answer, and asks again every minute. */
const keepsLastKnown = {
  structuralSharing(before: unknown, now: unknown): unknown {
    const { answers, failed } = now as Rooms;
    const known = (before as Rooms | undefined)?.answers ?? [];
    return { failed, answers: [...answers, ...known.filter(({ doctor }) => failed.includes(doctor))] };
  },
  refetchInterval: ({ state: { data } }: { state: { data?: Rooms } }) =>
    data?.failed.length ? 60_000 : false,
};

export type WaitingRooms = AnswerOf<'shown-waiting-appointments'>;
export const useWaitingAppointments = () => useAnswer('shown-waiting-appointments', {}, keepsLastKnown);

/**
 * Returns a test for the requests that concern the window. If the agenda shows one of several practices, they must be
 * made to a person of that practice, unless his doctor's persons couldn't be read.
 */
export function useIsShownRequest(): (doctor: string, request: { personId: number }) => boolean {
  const { data } = usePracticePersons({ enabled: use(WindowDoctor) === undefined });
  return (doctor, { personId }) =>
    !data?.practice ||
    data.persons.some(({ id }) => id === personId) ||
    data.failed.some((each) => each.doctor === doctor);
}

/** How many booking requests wait, and whether the online agenda is in use at all. */
export function useWaitingCounts(): { total: number; isOnline: boolean; failed: readonly string[] } {
  const { data } = useAnswer('shown-waiting-counts', {}, keepsLastKnown);
  const isShown = useIsShownRequest();
  const answers = data?.answers ?? [];
  const counts = answers.flatMap(({ doctor, answer }) =>
    answer.byPerson.filter((each) => isShown(doctor, each)),
  );
  const byPerson = new Map(counts.map(({ personId, count }) => [personId, count]));
  return {
    total: [...byPerson.values()].reduce((sum, count) => sum + count, 0),
    isOnline: answers.some(({ answer }) => answer.isOnline),
    failed: data?.failed ?? [],
  };
}

export const useWaitingTotal = (): number => useWaitingCounts().total;
