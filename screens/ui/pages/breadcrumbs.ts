import { createContext, use } from 'react';
import { useMatches } from 'react-router';
import { WindowDoctor } from '../../data/operations.ts';
import type { Text } from '../../data/text.ts';

export interface Breadcrumb {
  path: string;
  title: Text;
  /** There also while no doctor's account is open. */
  atStart?: object;
  /** The hub above shows the same pages. */
  isHub?: true;
}

/** Whether the page shows a doctor's data although no account is open. */
export const BeforeAccount = createContext(false);

/** Returns the pages from the top down to the open one, which its route carries. */
export function useBreadcrumbs(): readonly Breadcrumb[] {
  const isInAccount = !!use(WindowDoctor) && !use(BeforeAccount);
  const steps = (useMatches().at(-1)?.handle as readonly Breadcrumb[] | undefined) ?? [];
  return steps
    .filter(({ atStart }) => isInAccount || atStart)
    .filter(({ isHub }, index, { length }) => !isHub || index === 0 || index === length - 1);
}
