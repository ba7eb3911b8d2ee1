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

/** The way to the open page, from the ones above down to itself; its route carries it. */
export function useBreadcrumbs(): readonly Breadcrumb[] {
  const doctor = use(WindowDoctor);
  const steps = (useMatches().at(-1)?.handle as readonly Breadcrumb[] | undefined) ?? [];
  return steps
    .filter(({ atStart }) => doctor || atStart)
    .filter(({ isHub }, index, { length }) => !isHub || index === 0 || index === length - 1);
}
