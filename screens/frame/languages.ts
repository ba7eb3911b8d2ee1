import type { Language } from '#shared/languages.ts';

/** Each in its own language, so that everybody finds his. */
export const languageNames: Record<Language, string> = {
  fr: 'Français',
  de: 'Deutsch',
  en: 'English',
  lb: 'Lëtzebuergesch',
};
