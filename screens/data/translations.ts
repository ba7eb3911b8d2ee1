import type { Language } from '#shared/languages.ts';

/** One file for each area of the screens: key, then language. */
const areas = import.meta.glob<Record<string, Partial<Record<Language, string>>>>(
  '../**/*translations.json',
  { eager: true, import: 'default' },
);

export function translations(language: Language): Record<string, string> {
  const texts: Record<string, string> = {};
  for (const area of Object.values(areas)) {
    for (const [key, byLanguage] of Object.entries(area)) {
      const text = byLanguage[language];
      if (text) texts[key] = text;
    }
  }
  return texts;
}
