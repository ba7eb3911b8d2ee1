// Lists the screens' texts that lack a translation or break a rule of wording, and unused translations. `node
// tools/translations.mjs patients` checks only the keys with that prefix.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { frenchTexts, translationFiles } from './screen-texts.mjs';
import { goOnInPinnedRuntime, top } from './setup.mjs';
import { wordingFaults } from './wording.mjs';

// This may start the script again in another Node.js, so it precedes the work. The import below is
// dynamic because a static one would load the TypeScript file before this check.
await goOnInPinnedRuntime();
// The French texts stand in the code.
const languages = (await import('#shared/languages.ts')).languages.filter((language) => language !== 'fr');
const only = process.argv[2] ?? '';
const faults = [];

const french = new Map();
for (const { key, text, file } of frenchTexts()) {
  const before = french.get(key);
  // A key may be said in several places, but with one text. Each is compared with the one found
  // just before it.
  if (before && before.text !== text)
    faults.push([key, `says “${text}” in ${file} and “${before.text}” elsewhere`]);
  french.set(key, { text, file });
}

const translated = new Map();
const definedIn = new Map();
for (const file of translationFiles()) {
  for (const [key, texts] of Object.entries(JSON.parse(readFileSync(join(top, file), 'utf8')))) {
    // The texts of the later file replace the earlier ones as a whole, and the checks below see
    // only those.
    if (definedIn.has(key)) faults.push([key, `is defined in both ${definedIn.get(key)} and ${file}`]);
    definedIn.set(key, file);
    translated.set(key, texts);
    if (!french.has(key)) faults.push([key, `stands in ${file}, but no screen says it`]);
  }
}

/**
 * The sorted names of a text's placeholders. Their order may differ between languages, but not
 * their number: “{{total}} / {{count}}” and “{{count}} sur {{total}}” both give “count,total”.
 */
const holes = (text) =>
  [...text.matchAll(/\{\{\s*(\w+)/g)]
    .map(([, name]) => name)
    .sort()
    .join();
for (const [key, { text, file }] of french) {
  const texts = translated.get(key) ?? {};
  // An empty translation counts as missing too, and the comparison of placeholders then skips it.
  const missing = languages.filter((language) => !texts[language]);
  if (missing.length) faults.push([key, `“${text}” (${file}) is missing in ${missing.join(', ')}`]);
  for (const language of languages) {
    if (texts[language] && holes(texts[language]) !== holes(text))
      faults.push([key, `fills other places in ${language}`]);
  }
  const all = { fr: text, ...texts };
  for (const language of Object.keys(all))
    for (const fault of wordingFaults(key, language, all)) faults.push([key, fault]);
}

/**
 * The prefix only filters the report, as the checks above need the keys of all files.
 */
const shown = faults.filter(([key]) => key.startsWith(only));
if (shown.length) {
  console.error(shown.map(([key, fault]) => `${key}: ${fault}`).join('\n'));
  console.error(
    'Translations stand in screens/FEATURE/translations.json: { "key": { "de": …, "en": …, "lb": … } }',
  );
  process.exitCode = 1;
}
