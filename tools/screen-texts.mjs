// Finds the screens' texts: the French ones in the code, the others in the translation files.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { top } from './setup.mjs';

/** `t('key', 'French')`, `text('key', 'French')`, and `t('key', { defaultValue_one: 'French', … })`. */
const quoted = String.raw`(?:'((?:[^'\\]|\\.)*)'|"([^"]*)")`;
const said = new RegExp(String.raw`\b(?:t|text)\(\s*'([\w.-]+)',\s*${quoted}`, 'g');
const counted = /\bt\(\s*'([\w.-]+)',\s*\{((?:[^{}]|\{\{\w+\}\})*defaultValue_(?:[^{}]|\{\{\w+\}\})*)\}/g;
const form = new RegExp(String.raw`defaultValue(_\w+):\s*${quoted}`, 'g');

/** Every place that says a text, as `{ key, text, file }`. */
export const frenchTexts = () =>
  ['screens', 'shared/documents', 'shared/esante']
    .flatMap((folder) => filesIn(folder, /(?<!\.test)\.tsx?$/))
    .flatMap((file) => {
      const code = readFileSync(join(top, file), 'utf8').replace(/(?<=^|[\s{(])\/\*[\s\S]*?\*\//g, '');
      const found = [...code.matchAll(said)].map(([, key, ...texts]) => [key, ...texts]);
      for (const [, key, forms] of code.matchAll(counted)) {
        for (const [, suffix, ...texts] of forms.matchAll(form)) found.push([key + suffix, ...texts]);
      }
      return found.map(([key, single, double]) => ({
        key,
        text: (single ?? double).replaceAll("\\'", "'"),
        file,
      }));
    });

export const translationFiles = () => filesIn('screens', /[/.]translations\.json$/);

function filesIn(folder, pattern) {
  return readdirSync(join(top, folder), { recursive: true })
    .map((file) => `${folder}/${file.replaceAll('\\', '/')}`)
    .filter((file) => pattern.test(file))
    .sort();
}
