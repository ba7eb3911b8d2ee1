import type { Hunspell } from 'hunspell-asm';
import { serveTasks } from '../core/processes/worker.ts';
import type { DictionaryLanguage } from './settings.ts';

const sources = {
  fr: () => import('dictionary-fr'),
  de: () => import('dictionary-de'),
  en: () => import('dictionary-en'),
};

const opened = new Map<DictionaryLanguage, Promise<Hunspell>>();

function dictionary(language: DictionaryLanguage): Promise<Hunspell> {
  const known = opened.get(language);
  if (known) return known;
  const opening = open(language);
  opened.set(language, opening);
  opening.catch(() => opened.delete(language));
  return opening;
}

async function open(language: DictionaryLanguage): Promise<Hunspell> {
  const [{ loadModule }, source] = await Promise.all([import('hunspell-asm'), sources[language]()]);
  const { aff, dic } = source.default;
  const hunspell = await loadModule();
  return hunspell.create(hunspell.mountBuffer(aff), hunspell.mountBuffer(dic));
}

export const dictionaryTasks = serveTasks({
  async misspelt(language: DictionaryLanguage, words: string[]): Promise<string[]> {
    const known = await dictionary(language);
    return words.filter((word) => !known.spell(word));
  },
  async suggest(language: DictionaryLanguage, word: string): Promise<string[]> {
    const known = await dictionary(language);
    // The dictionary takes "oedeme" for three mistakes, which is too many.
    const joined = language === 'fr' ? word.replaceAll('oe', 'œ').replace('Oe', 'Œ') : word;
    return [...(joined === word ? [] : known.suggest(joined)), ...known.suggest(word)];
  },
});
