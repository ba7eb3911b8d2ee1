import i18next, { type PostProcessorModule } from 'i18next';
import { initReactI18next } from 'react-i18next';
import type { Language } from '#shared/languages.ts';

// Components give `t` a key and its French text; tables use `text`.
export { type Text, text } from '#shared/screen-text.ts';

/** In French, the space before ? ! : ; and inside guillemets must not break. */
const frenchBlanks: PostProcessorModule = {
  type: 'postProcessor',
  name: 'frenchBlanks',
  process: (value: string) =>
    i18next.language === 'fr' ? value.replace(/ (?=[?!:;»])|(?<=«) /g, '\u00a0') : value,
};

/** "la fiche d’Exemple Paul", "le décompte d’octobre". */
const frenchElision: PostProcessorModule = {
  type: 'postProcessor',
  name: 'frenchElision',
  process(text: string, _key, values: Record<string, unknown>) {
    if (i18next.language !== 'fr') return text;
    let elided = text;
    for (const value of Object.values(values)) {
      if (typeof value !== 'string' || !/^[aeiouàâäéèêëîïôöùûü]/i.test(value)) continue;
      elided = elided.replaceAll(` de ${value}`, ` d’${value}`);
      if (elided.startsWith(`De ${value}`)) elided = `D’${elided.slice(3)}`;
    }
    return elided;
  },
};

/** What stands between a label and its value: `${label}${colon()} ${value}`. */
export const colon = (): string => (i18next.language === 'fr' ? '\u00a0:' : ':');

void i18next
  .use(initReactI18next)
  .use(frenchBlanks)
  .use(frenchElision)
  .init({
    lng: 'fr',
    fallbackLng: false,
    keySeparator: false,
    nsSeparator: false,
    interpolation: { escapeValue: false },
    postProcess: ['frenchElision', 'frenchBlanks'],
    initAsync: false,
    resources: {},
  });

type Translate = (key: string, french?: unknown, ...values: unknown[]) => string;

/** The finished texts of each language, except those with values in them. */
const finished: Record<string, Map<string, { french: string; text: string }>> = {};

const getFixedT = i18next.getFixedT.bind(i18next) as (...of: unknown[]) => unknown;
Object.assign(i18next, {
  /** `useTranslation` takes its `t` from here. */
  getFixedT(language: string, ...of: unknown[]): Translate {
    const translate = getFixedT(language, ...of) as Translate;
    finished[language] ??= new Map();
    const texts = finished[language];
    return (key, french, ...values) => {
      if (typeof french !== 'string' || values.length) return translate(key, french, ...values);
      const known = texts.get(key);
      if (known?.french === french) return known.text;
      const text = translate(key, french);
      // After a change of language, a component may still translate once into the one before.
      if (language === i18next.language) texts.set(key, { french, text });
      return text;
    };
  },
});

export async function setLanguage(language: Language): Promise<void> {
  if (language !== 'fr' && !i18next.hasResourceBundle(language, 'translation')) {
    const { loadTranslations } = await import('./translations.ts');
    i18next.addResourceBundle(language, 'translation', await loadTranslations(language));
  }
  await i18next.changeLanguage(language);
  document.documentElement.lang = language;
}
