import type { AnswerOf } from '../data/operations.ts';
import { useInstallation } from '../shell/context.ts';

export interface CollectionProps {
  view: AnswerOf<'get-regibox-collection'>;
  readOnly: boolean;
  /** Resolves once `view` shows what is stored. */
  reload(): Promise<unknown>;
}

/** Returns a function that gives a doctor's name, or his code if this computer knows no name. */
export function useDoctorNames(): (code: string) => string {
  const { doctors } = useInstallation();
  return (code) => doctors.find(({ codePrestataire }) => codePrestataire === code)?.name || code;
}
