/*
 * Times two searches as a user types, one over invented product names and one over invented
 * diagnoses, and sets each key against the length of a frame. Both lists are made of the same
 * 12,000 random words, and are indexed before the timing starts, so only the search itself is
 * measured.
 */
import { fuzzySearch } from '#shared/fuzzy-search.ts';
import { icd10Options, searchIcd10Codes } from '#shared/records/icd10.ts';
import { compare, type Figure, timed } from '../../tools/compare.ts';
import { Dice } from '../core/data/demo-practice.ts';

const FRAME_MS = 1000 / 60;

/** A key's suggestions among 30,000 products and 43,000 diagnoses, against one frame. The slowest key counts. */
export async function bench(): Promise<Figure[]> {
  const dice = new Dice(1);
  const syllables = 'a mo xi ci li ne pa ra cé ta mol pro zo le vas ti du fen cor ben'.split(' ');
  const words = Array.from({ length: 12_000 }, () =>
    Array.from({ length: dice.between(3, 5) }, () => dice.oneOf(syllables)).join(''),
  );
  const products = Array.from(
    { length: 30_000 },
    () =>
      `${dice.oneOf(words)} ${dice.between(1, 200) * 5} mg, comprimés pelliculés, boîte de ${dice.between(1, 100)}`,
  );
  // The number is padded to five digits and split after the second: 27 gives B00.027, and 12345
  // gives V12.345. No two codes are alike.
  const diagnoses = icd10Options(
    Array.from({ length: 43_000 }, (_, at) => ({
      code: `${String.fromCharCode(65 + (at % 26))}${String(at).padStart(5, '0').replace(/^../, '$&.')}`,
      label: Array.from({ length: 7 }, () => dice.oneOf(words)).join(' '),
    })),
  );
  const searchDrugs = fuzzySearch(products, String, { kind: 'product' });

  // Searches for each beginning of the typed text in turn, p, pa, par and so on, since a short
  // query can cost more than the full one.
  async function slowestKey(name: string, typed: string, search: (query: string) => unknown) {
    const keys: Figure[] = [];
    for (let length = 1; length <= typed.length; length++)
      keys.push(
        await compare(
          name,
          () => timed(async () => search(typed.slice(0, length))),
          async () => FRAME_MS,
          9,
        ),
      );
    return keys.reduce((slowest, key) => (key.value > slowest.value ? key : slowest));
  }
  return [
    await slowestKey('drug-key', 'paracetmaol 500 comp', (query) => searchDrugs(query, 0.5)),
    await slowestKey('icd10-key', 'paracetamol benfen', (query) => searchIcd10Codes(diagnoses, query, [])),
  ];
}
