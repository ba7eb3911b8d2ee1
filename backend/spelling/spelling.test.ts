/*
 * Exercises the spelling operations as a caller sees them: which words are marked, which
 * suggestion comes first, and how a doctor's settings and own words are kept. Each test gets a
 * practice from testPractice and works through its ask. The order of steps matters where a word
 * must be taught before it can be suggested.
 */
import { expect, test } from 'vitest';
import { addDoctor, testPractice } from '../app/testing.ts';

test('the dictionaries, the reference lists and the doctor’s own words decide what is misspelt', async () => {
  const { ask } = testPractice();
  const words = ['patiant', 'l’hôpital', 'Atorvastatine', 'd’atorvastatine', 'Grisemont'];
  // The medicine passes with a capital and also in lower case after an elision, so the lookup has
  // to cover both forms.
  expect(await ask('check-spelling', { language: 'fr', words })).toEqual(['patiant', 'Grisemont']);
  expect(
    await ask('check-spelling', { language: 'de', words: ['Blutdruckmessung', 'Schmertz', 'Schmerz'] }),
  ).toEqual(['Schmertz']);

  // The surrounding spaces must go before the word is stored, or the suggestion below would not
  // equal the bare name.
  await ask('add-spellcheck-word', { word: ' Grisemont ' });
  expect(await ask('suggest-spelling', { language: 'fr', word: 'Grisemnot' })).toContain('Grisemont');
  expect(await ask('suggest-spelling', { language: 'fr', word: 'atorvastaine' })).toContain('Atorvastatine');
  // Here the first place counts. For "d’atorvastaine" the elision is cut off, the rest is compared
  // with the names, and "d’" is put back before the match.
  for (const [word, first] of [
    ['patiant', 'patient'],
    ['oedeme', 'œdème'],
    ['d’atorvastaine', 'd’Atorvastatine'],
  ] as const)
    expect((await ask('suggest-spelling', { language: 'fr', word }))[0]).toBe(first);
});

test.each([
  {
    language: 'de' as const,
    known:
      'Physiotherapie Pneumonien Beinödeme Harnwegsinfekts Epicondylitis auskultiert Paukenergüsse Extensoren Neugeborenenikterus',
    mistakes: { Bronchitiss: 'Bronchitis', Physiktherapie: 'Physiotherapie', Schildrüse: 'Schilddrüse' },
  },
  {
    language: 'en' as const,
    known: 'hematuria haematuria paediatricians cholecystectomy spirometry oedema papules',
    mistakes: { diptheria: 'diphtheria', abcess: 'abscess', psycosis: 'psychosis', histor: 'history' },
  },
])('usual medical words in $language and their mistakes', async ({ language, known, mistakes }) => {
  const { ask } = testPractice();
  const words = [...known.split(' '), ...Object.keys(mistakes)];
  // The answer keeps the order of the input, where the mistakes come last. Exact equality also
  // proves that no known word is marked.
  expect(await ask('check-spelling', { language, words })).toEqual(Object.keys(mistakes));
  for (const [word, right] of Object.entries(mistakes))
    expect((await ask('suggest-spelling', { language, word }))[0]).toBe(right);
});

test('a doctor keeps his own settings and words', async () => {
  const { ask, db } = testPractice();
  const colleague = addDoctor();
  // Neither field is valid: "true" is a string and "lb" is not among the languages. Each falls
  // back to its own default instead of making the read fail.
  db.run`INSERT INTO settings (key, value) VALUES ('spellcheck', '{"enabled":"true","language":"lb"}')`;
  expect(await ask('get-spellcheck-settings')).toEqual({ enabled: false, language: 'interface', words: [] });

  await ask('set-spellcheck-settings', { value: { enabled: true } });
  // Sends the language alone. It is merged over the stored settings, so enabled stays true.
  await ask('set-spellcheck-settings', { value: { language: 'de' } });
  // One of the four entries remains: the repeat is ignored, the blank normalizes to nothing, and
  // the entry of two words is not kept either.
  for (const word of ['Dupont-Weis', 'Dupont-Weis', '  ', 'zwee Wierder'])
    await ask('add-spellcheck-word', { word });
  const settings = { enabled: true, language: 'de', words: ['Dupont-Weis'] };
  expect(await ask('get-spellcheck-settings')).toEqual(settings);
  expect(await colleague.ask('get-spellcheck-settings')).toMatchObject({ enabled: false, words: [] });
  expect(await ask('remove-spellcheck-word', { word: 'Dupont-Weis' })).toEqual({ ...settings, words: [] });
});
