import { useInstallation } from '../frame/context.ts';
import type { AnswerOf } from '../ui/data.ts';

export type PracticeUsers = AnswerOf<'get-practice-users'>;
export type PracticeDoctor = PracticeUsers['doctors'][0];
export type PracticePerson = PracticeUsers['people'][0];

/** Through whom the whole practice is asked: while no account is open, any of its doctors knows the way. */
export function usePracticeDoctor(): string | undefined {
  const { doctor, doctors } = useInstallation();
  return doctor ?? doctors[0]?.codePrestataire;
}
