/*
 * Serves the spelling tasks that check words against a Hunspell dictionary or suggest
 * replacements. Each task first gets the dictionary of its language, which is opened on first use
 * and then shared by later calls. Opening loads the word lists and, for English and German, adds
 * medical words before any task can use the result.
 */
import type { Hunspell } from 'hunspell-asm';
import { serveTasks } from '../core/processes/worker.ts';
import { addMedicalWords, readEnglishTerms } from './medical-words.ts';
import type { DictionaryLanguage } from './settings.ts';

const sources = {
  fr: () => import('dictionary-fr'),
  de: () => import('dictionary-de'),
  en: () => import('dictionary-en'),
};

/**
 * Holds promises, not finished dictionaries, so that calls arriving during the first load share
 * it.
 */
const opened = new Map<DictionaryLanguage, Promise<Hunspell>>();

function dictionary(language: DictionaryLanguage): Promise<Hunspell> {
  const known = opened.get(language);
  if (known) return known;
  const opening = open(language);
  opened.set(language, opening);
  // A failed load leaves the map, so the next call tries again. Those waiting for this one still
  // get the error.
  opening.catch(() => opened.delete(language));
  return opening;
}

async function open(language: DictionaryLanguage): Promise<Hunspell> {
  const [{ loadModule }, source] = await Promise.all([import('hunspell-asm'), sources[language]()]);
  const { aff, dic } = source.default;
  const { create, mountBuffer } = await loadModule();
  const hunspell = create(mountBuffer(aff), mountBuffer(dic));
  if (language === 'en') {
    hunspell.addDictionary(mountBuffer(await readEnglishTerms()));
    // The dictionary has no mistake that could be an example for others.
    hunspell.addWord('abcess');
    hunspell.removeWord('abcess');
  }
  // The French dictionary knows medicine.
  if (language !== 'fr') addMedicalWords(hunspell, language);
  return hunspell;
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
    // Suggestions for the joined spelling come first: "oedeme" is tried as "œdeme", then as typed.
    const suggested = [...(joined === word ? [] : known.suggest(joined)), ...known.suggest(word)];
    // German also has the parts of "Haus- und Handarbeit".
    return suggested.filter((each) => !/^-|-$/.test(each));
  },
});
