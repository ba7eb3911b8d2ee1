import { use } from 'react';
import { useMatches } from 'react-router';
import { WindowDoctor } from '../data/operations.ts';
import type { Text } from '../data/text.ts';

export interface Breadcrumb {
  path: string;
  title: Text;
  /** There also while no doctor's account is open. */
  atStart?: object;
  /** The hub above shows the same pages. */
  isHub?: true;
}

/** Returns the pages from the top down to the open one, which its route carries. */
export function useBreadcrumbs(): readonly Breadcrumb[] {
  const doctor = use(WindowDoctor);
  const steps = (useMatches().at(-1)?.handle as readonly Breadcrumb[] | undefined) ?? [];
  return steps
    .filter(({ atStart }) => doctor || atStart)
    .filter(({ isHub }, index, { length }) => !isHub || index === 0 || index === length - 1);
}
