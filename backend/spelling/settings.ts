import { z } from 'zod';
import { normalizeWord } from '#shared/spelling/words.ts';
import { shortText } from '../core/calls/fields.ts';
import type { Database, DoctorData } from '../core/database.ts';
import { announce } from '../core/events.ts';
import { operation } from '../core/operation.ts';
import { readJsonSetting, writeSetting } from '../db/settings.ts';

export const dictionaryLanguages = ['fr', 'de', 'en'] as const;
export type DictionaryLanguage = (typeof dictionaryLanguages)[number];

const KEY = 'spellcheck';
const MOST_WORDS = 5000;

/** "interface" is the language of the screens. */
const language = z.enum([...dictionaryLanguages, 'interface']);
const stored = z
  .object({
    enabled: z.boolean().catch(false),
    language: language.catch('interface'),
  })
  .catch({ enabled: false, language: 'interface' });

export interface SpellcheckSettings {
  enabled: boolean;
  language: z.infer<typeof language>;
  /** The doctor's own words, oldest first. */
  words: string[];
}

function readSettings(db: Database): SpellcheckSettings {
  const { enabled, language } = stored.parse(readJsonSetting(db, KEY));
  const words = db.all<{ word: string }>`
    SELECT word FROM spellcheck_words ORDER BY created_at, rowid LIMIT ${MOST_WORDS}`;
  return { enabled, language, words: words.map(({ word }) => word) };
}

function changeWords({ db, doctor }: DoctorData, change: () => void): SpellcheckSettings {
  change();
  announce('settings', doctor, { key: KEY });
  return readSettings(db);
}

export const settingsOperations = {
  'get-spellcheck-settings': operation('GET settings/spellcheck', {
    needs: 'user',
    reads: 'settings',
    run: (_, { db }) => readSettings(db),
  }),
  'set-spellcheck-settings': operation('PUT settings/spellcheck', {
    needs: 'settings.access',
    input: { value: z.object({ enabled: z.boolean(), language }).partial() },
    run: ({ value }, { db, doctor }) =>
      db.transaction(() => {
        const { enabled, language } = { ...readSettings(db), ...value };
        writeSetting(db, doctor, KEY, JSON.stringify({ enabled, language }));
        return readSettings(db);
      }),
  }),
  // Whoever writes may teach a word: a dictionary that only some could correct would mark names all day.
  'add-spellcheck-word': operation('POST settings/spellcheck/words', {
    needs: 'user',
    input: { word: shortText },
    run: ({ word }, call) =>
      changeWords(call, () => {
        const added = normalizeWord(word);
        if (added) call.db.run`INSERT OR IGNORE INTO spellcheck_words (word) VALUES (${added})`;
      }),
  }),
  'remove-spellcheck-word': operation('DELETE settings/spellcheck/words', {
    needs: 'user',
    input: { word: shortText },
    run: ({ word }, call) =>
      changeWords(call, () => void call.db.run`DELETE FROM spellcheck_words WHERE word = ${word}`),
  }),
};
