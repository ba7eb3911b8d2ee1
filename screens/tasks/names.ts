import i18next, { type TFunction } from 'i18next';
import type { Language } from '#shared/languages.ts';
import { displayName } from '#shared/tasks/shipped.ts';

/** How a board, column, label, instruction or executor is called on screen. */
export const nameOf = (item: Parameters<typeof displayName>[0]): string =>
  displayName(item, i18next.language as Language);

/** How a person is called on screen: the practice may have given him only a password. */
export const personName = (name: string | null | undefined, t: TFunction): string =>
  name || t('tasks.board.nameless', 'Sans nom');
