import type { Language } from '#shared/languages.ts';

/** Each in its own language, so that everybody finds his. */
export const languageChoices: readonly { value: Language; label: string }[] = [
  { value: 'de', label: 'Deutsch' },
  { value: 'en', label: 'English' },
  { value: 'fr', label: 'Français' },
  { value: 'lb', label: 'Lëtzebuergesch' },
];

export const languageNames = Object.fromEntries(
  languageChoices.map(({ value, label }) => [value, label]),
) as Record<Language, string>;
