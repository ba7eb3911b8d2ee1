import { likeliestFirst, nearWords } from '#shared/spelling/near-words.ts';
import { elisionOf, lookUpForms } from '#shared/spelling/words.ts';
import { listOf, oneOf, shortText } from '../core/calls/fields.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { onChange } from '../core/events.ts';
import { type Call, operation } from '../core/operation.ts';
import { askWorker } from '../core/processes/worker.ts';
import { referenceOperations } from '../reference/operations.ts';
import type { dictionaryTasks } from './dictionaries.worker.ts';
import { type DictionaryLanguage, dictionaryLanguages, settingsOperations } from './settings.ts';

const dictionaries = askWorker<typeof dictionaryTasks>('spelling-dictionaries');
const MOST_SUGGESTIONS = 8;
const MOST_NEAR_WORDS = 3;

/** What the dictionaries don't know: medicines, diseases and analyses. */
interface MedicalWords {
  words: readonly string[];
  lookUp: ReadonlySet<string>;
}
interface Held {
  at: number;
  words: Promise<MedicalWords>;
}

const held = new Map<string, Held>();
/** A workstation may miss a change while its server is away. */
const LIFETIME_MS = 600_000;
onChange(({ kind }) => {
  if (kind === 'reference' || kind === 'drugs') held.clear();
});

/** The words of the reference lists at this doctor, wherever his database is. */
function medicalWords(call: Call, doctor: DoctorCode, language: DictionaryLanguage): Promise<MedicalWords> {
  const key = `${doctor} ${language}`;
  const known = held.get(key);
  if (known && Date.now() - known.at < LIFETIME_MS) return known.words;
  const words = call
    .ask(referenceOperations['get-medical-words'], { language })
    .then((text) => text.split(' '))
    .then((words) => ({ words, lookUp: new Set(words.flatMap(lookUpForms)) }));
  held.set(key, { at: Date.now(), words });
  words.catch(() => held.delete(key));
  return words;
}

/** The dictionaries work on the window's own computer, so that typing never waits for the server. */
export const checkingOperations = {
  /** Returns the words that neither the dictionary nor the reference lists know. The doctor's own words count as misspelt. */
  'check-spelling': operation('desktop', {
    needs: 'delegated',
    input: { language: oneOf(...dictionaryLanguages), words: listOf(shortText) },
    async run({ language, words }, call) {
      const [{ lookUp }, misspelt] = await Promise.all([
        medicalWords(call, call.doctor, language),
        dictionaries.misspelt(language, words),
      ]);
      return misspelt.filter((word) => !lookUpForms(word).some((form) => lookUp.has(form)));
    },
  }),
  'suggest-spelling': operation('desktop', {
    needs: 'delegated',
    input: { language: oneOf(...dictionaryLanguages), word: shortText },
    async run({ language, word }, call) {
      const [medical, { words }, suggested] = await Promise.all([
        medicalWords(call, call.doctor, language),
        call.ask(settingsOperations['get-spellcheck-settings'], {}),
        dictionaries.suggest(language, word),
      ]);
      const names = [...words, ...medical.words];
      const elision = elisionOf(word);
      const near = nearWords(word, names, MOST_NEAR_WORDS);
      const elided = elision ? nearWords(word.slice(elision.length), names, MOST_NEAR_WORDS) : [];
      const found = [...near, ...elided.map((name) => elision + name), ...suggested];
      return likeliestFirst(word, [...new Set(found)]).slice(0, MOST_SUGGESTIONS);
    },
  }),
};
