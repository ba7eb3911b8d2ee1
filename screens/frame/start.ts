import type { Installation, Page } from './page.ts';

/** What a window still has to know before it can show the practice's pages. */
export type StartStage = 'language' | 'role' | 'doctor' | 'ready';

export function startStage({
  lang,
  isClient,
  doctor,
}: Pick<Installation, 'lang' | 'isClient' | 'doctor'>): StartStage {
  if (doctor) return 'ready';
  if (!lang) return 'language';
  if (isClient === null) return 'role';
  return 'doctor';
}

/** Some pages, such as adding a doctor, also open while none is chosen. */
export const showsPage = (stage: StartStage, page: Page | undefined): boolean =>
  stage === 'ready' || (stage === 'doctor' && page?.atStart !== undefined);
