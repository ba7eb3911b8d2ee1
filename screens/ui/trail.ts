import { useMatches } from 'react-router';
import type { Text } from './text.ts';

export interface Step {
  path: string;
  title: Text;
}

/** The way to the open page, from the ones above down to itself; its route carries it. */
export const useTrail = (): readonly Step[] =>
  (useMatches().at(-1)?.handle as readonly Step[] | undefined) ?? [];
