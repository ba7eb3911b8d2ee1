import { type Installation, isOffered, type Page } from '../shell/page.ts';

/** What a window shows while no doctor's account is open: a question or the page at its address, beside a rail or alone. */
export interface StartState {
  shows: 'language' | 'role' | 'duty' | 'doctor' | 'page';
  hasRail: boolean;
  hasData?: boolean;
  isWide?: boolean;
}

export function startState(installation: Installation, pages: readonly Page[], path: string): StartState {
  if (!installation.lang) return { shows: 'language', hasRail: false };
  if (installation.isClient === null) return { shows: 'role', hasRail: false };
  if (installation.waitsForDutyDrive) return { shows: 'duty', hasRail: false };
  const atStart = pages.filter((page) => page.atStart);
  const page = atStart.find((each) => each.path === path);
  if (page) {
    const { isAlone, hasData } = page.atStart ?? {};
    return { shows: 'page', hasRail: !isAlone, hasData, ...(isAlone === 'wide' && { isWide: true }) };
  }
  return { shows: 'doctor', hasRail: atStart.some((each) => each.rail && isOffered(each, installation)) };
}
