// Names every text of the screens that one of the other languages lacks, and every translation without a text.
// `node tools/translations.mjs patients` looks at one area, the first word of its keys.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

const top = join(import.meta.dirname, '..');
const languages = ['de', 'en', 'lb'];
const only = process.argv[2];
const faults = [];

const texts = new Map();
for (const file of filesIn('screens', /(?<!\.test)\.tsx?$/)) {
  const code = readFileSync(join(top, file), 'utf8');
  const calls = /\b(?:t|text)\(\s*'([\w.-]+)',\s*(?:'((?:[^'\\]|\\.)*)'|"([^"]*)"|`([^`]*)`)/g;
  for (const [, key, ...quoted] of code.matchAll(calls)) {
    const french = quoted.find((text) => text !== undefined).replaceAll("\\'", "'");
    const before = texts.get(key);
    if (before && before.french !== french)
      faults.push(`${file}: ${key} has another French text in ${before.file}`);
    texts.set(key, { french, file });
  }
}

const translated = new Map();
for (const file of filesIn('resources/translations', /\.json$/)) {
  for (const [key, inOthers] of Object.entries(JSON.parse(readFileSync(join(top, file), 'utf8')))) {
    translated.set(key, inOthers);
    if (!texts.has(key)) faults.push(`${file}: no screen says ${key}`);
  }
}

for (const [key, { french, file }] of texts) {
  const holes = (text) =>
    [...text.matchAll(/\{\{\s*(\w+)/g)]
      .map(([, name]) => name)
      .sort()
      .join();
  for (const language of languages) {
    const text = translated.get(key)?.[language];
    if (!text) faults.push(`${file}: ${key} is missing in ${language}: ${french}`);
    else if (holes(text) !== holes(french)) faults.push(`${file}: ${key} fills other places in ${language}`);
  }
}

const shown = only ? faults.filter((fault) => fault.includes(` ${only}.`)) : faults;
if (shown.length) {
  console.error(shown.join('\n'));
  process.exit(1);
}

function filesIn(folder, pattern) {
  return readdirSync(join(top, folder), { recursive: true })
    .map((file) => `${folder}/${file.replaceAll('\\', '/')}`)
    .filter((file) => pattern.test(file))
    .sort();
}
