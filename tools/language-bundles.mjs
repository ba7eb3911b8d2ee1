import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

const PREFIX = 'virtual:texts/';

/** A Vite plugin: "virtual:texts/de" holds the German texts of all translation files, so a window loads one language. */
export function languageBundles(screens) {
  return {
    name: 'language-bundles',
    resolveId: (id) => (id.startsWith(PREFIX) ? `\0${id}` : null),
    load(id) {
      if (!id.startsWith(`\0${PREFIX}`)) return null;
      const language = id.split('/').at(-1);
      const texts = readdirSync(screens, { recursive: true })
        .filter((file) => file.endsWith('translations.json'))
        .flatMap((file) => Object.entries(JSON.parse(readFileSync(join(screens, file), 'utf8'))))
        .map(([key, byLanguage]) => [key, byLanguage[language]]);
      return `export default ${JSON.stringify(Object.fromEntries(texts))};`;
    },
  };
}
