import { replaceEqualDeep } from '@tanstack/react-query';
import { byName } from '#shared/agenda/persons.ts';
import { type AnswerOf, useAnswer } from '../data/operations.ts';

/**
 * The persons of the whole practice. Those of a doctor who doesn't answer stay as they were last known, and so does what
 * is open or being typed in their agendas.
 */
export const usePracticePersons = ({ enabled = true } = {}) =>
  useAnswer('agenda-practice-persons', {}, { enabled, structuralSharing: withLastKnown });

function withLastKnown(before: unknown, now: unknown): unknown {
  const known = (before as AnswerOf<'agenda-practice-persons'> | undefined)?.persons ?? [];
  const { persons, failed, ...rest } = now as AnswerOf<'agenda-practice-persons'>;
  const lost = new Set<string>(failed.filter(isLost).map(({ doctor }) => doctor));
  const missing = known.filter(
    ({ id, doctorCode }) => lost.has(doctorCode) && !persons.some((person) => person.id === id),
  );
  return replaceEqualDeep(before, { ...rest, failed, persons: [...persons, ...missing].sort(byName) });
}

/** A doctor who doesn't answer, rather than one to whom the user hasn't signed in. */
export const isLost = ({ code }: { code: string }): boolean => !code.endsWith('_user_password');
