import type { Language } from '#shared/languages.ts';

/** The build gathers each language's texts from the features' translation files: see tools/language-bundles.mjs. */
const bundles = {
  de: () => import('virtual:texts/de'),
  en: () => import('virtual:texts/en'),
  lb: () => import('virtual:texts/lb'),
};

export const loadTranslations = async (language: Exclude<Language, 'fr'>) =>
  (await bundles[language]()).default;
