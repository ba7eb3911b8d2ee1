import { type AnswerOf, useAnswer } from '../../data/operations.ts';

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

/** How many booking requests wait, and whether the online agenda is in use at all. */
export function useWaitingCounts(): { total: number; isOnline: boolean; failed: readonly string[] } {
  const { data } = useAnswer('shown-waiting-counts', {}, keepsLastKnown);
  const answers = data?.answers.map(({ answer }) => answer) ?? [];
  const byPerson = new Map(
    answers.flatMap((answer) => answer.byPerson.map(({ personId, count }) => [personId, count] as const)),
  );
  return {
    total: [...byPerson.values()].reduce((sum, count) => sum + count, 0),
    isOnline: answers.some(({ isOnline }) => isOnline),
    failed: data?.failed ?? [],
  };
}

export const useWaitingTotal = (): number => useWaitingCounts().total;
