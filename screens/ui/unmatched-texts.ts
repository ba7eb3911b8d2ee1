import { createContext } from 'react';

/**
 * What was typed into the search fields of a form and matched nothing, by field. A form that is drawn again from a
 * draft provides it, so that the texts come back too.
 */
export const UnmatchedTexts = createContext<{
  texts: Readonly<Record<string, string>>;
  keep(field: string, text: string | null): void;
} | null>(null);
