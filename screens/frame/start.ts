import type { Installation } from './page.ts';

/** What a window still has to know before it can open a doctor's account. */
export type StartStage = 'language' | 'role' | 'doctor';

export function startStage({ lang, isClient }: Pick<Installation, 'lang' | 'isClient'>): StartStage {
  if (!lang) return 'language';
  return isClient === null ? 'role' : 'doctor';
}
