import i18next from 'i18next';
import type { Language } from '#shared/languages.ts';
import { displayName } from '#shared/tasks/shipped.ts';

/** How a board, column, label, instruction or executor is called on screen. */
export const nameOf = (item: Parameters<typeof displayName>[0]): string =>
  displayName(item, i18next.language as Language);
