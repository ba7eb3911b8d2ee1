import { createContext, useContext } from 'react';
import type { Text } from './text.ts';

export interface Step {
  path: string;
  title: Text;
}

/** The way to the open page, from its hub down to itself. */
export const Trail = createContext<readonly Step[]>([]);
export const useTrail = () => useContext(Trail);
