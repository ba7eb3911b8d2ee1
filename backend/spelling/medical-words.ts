import { readFile } from 'node:fs/promises';
import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';
import type { Hunspell } from 'hunspell-asm';
import { readResource } from '../core/files/resources.ts';

/** The package also has formulas and abbreviations. In short words, they would hide mistakes. */
const notTerms = /^(?:.{0,6}|.*[^\p{L}'\n-].*)\n/gmu;

/** The package has hardly any plural. "S" makes one of a word in the English dictionary. */
const countable = /(?<=cyte|gram|ist|oma|pathy|plasty|scopy|tomy)\n/g;

/** Returns English medical terms as a Hunspell dictionary, which begins with about how many words it has. */
export async function readEnglishTerms(): Promise<Buffer> {
  const file = new URL('dict/medicalterms-en.txt.gz', import.meta.resolve('@cspell/dict-medicalterms'));
  const terms = String(await promisify(gunzip)(await readFile(file)));
  return Buffer.from(`100000\n${terms.replace(notTerms, '').replace(countable, '/S\n')}`);
}

/** Adds our own list of medical words, which `resources/spelling/README.md` describes. */
export function addMedicalWords(hunspell: Hunspell, language: 'de' | 'en'): void {
  let example = '';
  for (const word of readResource(`spelling/${language}.txt`).trim().split(/\s+/)) {
    if (word.endsWith(':')) {
      example = word.slice(0, -1);
      continue;
    }
    hunspell.addWordWithAffix(word, example);
    // German nouns have a second entry, for the end of joined words.
    if (language === 'de' && /^\p{Lu}/u.test(word))
      hunspell.addWordWithAffix(uncapitalize(word), uncapitalize(example));
  }
}

const uncapitalize = (word: string): string => word.charAt(0).toLowerCase() + word.slice(1);
