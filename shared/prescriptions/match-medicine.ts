import type { FuzzySearch } from '../fuzzy-search.ts';
import type { DrugEntry } from '../reference/entries.ts';
import { fold } from '../text.ts';

/** A medicine as it was said. */
export interface SpokenMedicine {
  name: string;
  strength: string;
  form: string;
}

const MAX_CHOICES = 6;

/**
 * Finds the products that a spoken medicine can be, the likeliest first. One is picked only if its strength was said:
 * otherwise the doctor chooses.
 */
export function matchAiMedicine(
  drugs: readonly DrugEntry[],
  { name, strength, form }: SpokenMedicine,
  search: (query: string) => ReturnType<FuzzySearch<DrugEntry>>,
): { picked: DrugEntry | null; choices: DrugEntry[] } {
  const words = wordsOf(name);
  if (!words.length) return { picked: null, choices: [] };
  const asked = strengthsOf(strength);
  const isStrong = startsWithNumbers([...numbersIn(name).map((number) => ({ number })), ...asked]);
  const candidates = drugs
    .filter(({ full_name }) => isNamed(full_name, words))
    .sort((one, other) => one.full_name.length - other.full_name.length || compare(one, other));
  const strong = candidates.filter(({ full_name }) => asked.length && isStrong(full_name));
  if (strong.length) {
    const choices = byRank(strong, ({ full_name }) => (isOfForm(full_name, form) ? 0 : 1)).slice(
      0,
      MAX_CHOICES,
    );
    return { picked: choices[0]!, choices };
  }
  const numbers = numbersIn(strength);
  const near = byRank(candidates, ({ full_name }) =>
    numbersIn(full_name).some((number) => numbers.includes(number)) ? 0 : 1,
  );
  const similar = () =>
    search(`${name} ${strength}`.trim()).items.filter(({ full_name }) => fold(full_name).includes(words[0]!));
  return { picked: null, choices: (near.length ? near : similar()).slice(0, MAX_CHOICES) };
}

const wordsOf = (name: string): string[] =>
  fold(name)
    .split(/[\s/,()+-]+/)
    .filter(Boolean);

/** "Co-amoxicilline" isn't amoxicilline: what follows a hyphen counts only with the word before it. */
function isNamed(product: string, words: readonly string[]): boolean {
  const own = fold(product)
    .split(/[\s/,()+]+/)
    .flatMap((part) => part.split('-').map((word, index, all) => ({ word, before: all[index - 1] })));
  return words.every((said) =>
    own.some(({ word, before }) => word === said && (!before || words.includes(before))),
  );
}

const compare = (one: DrugEntry, other: DrugEntry) => one.full_name.localeCompare(other.full_name);

const byRank = <Item>(items: readonly Item[], rankOf: (item: Item) => number): Item[] =>
  items.toSorted((one, other) => rankOf(one) - rankOf(other));

export const milligrams: Record<string, number> = {
  g: 1000,
  mg: 1,
  µg: 0.001,
  μg: 0.001,
  mcg: 0.001,
  ug: 0.001,
};

const numbersIn = (text: string): number[] =>
  [...text.matchAll(/\d+(?:[.,]\d+)?/g)].map(([number]) => Number(number.replace(',', '.')));

interface Strength {
  number: number;
  /** Without a unit, the number fits any. */
  strength?: string;
}

/** "1 g" and "1000 mg" are the same strength. Other units, such as "%" and "UI", stay as they are. */
function strengthsOf(text: string): Strength[] {
  const found = fold(text)
    .replace(/(?<=\d)[ \u00a0\u202f](?=\d{3}\b)/g, '')
    .matchAll(/(\d+(?:[.,]\d+)?)\s*([a-zµμ]+|%)?/g);
  return [...found].map(([, number = '', unit = '']) => {
    const value = Number(number.replace(',', '.'));
    if (!unit) return { number: value };
    const isWeight = unit in milligrams;
    const amount = isWeight ? Number((value * milligrams[unit]!).toPrecision(6)) : value;
    return { number: value, strength: `${amount} ${isWeight ? 'mg' : unit}` };
  });
}

/** The first numbers of a product are its strengths. The others may tell what else it contains, or how many tablets. */
const startsWithNumbers = (asked: readonly Strength[]) => (product: string) => {
  const own = strengthsOf(product);
  return asked.every((strength, index) => isSameStrength(strength, own[index]));
};

const isSameStrength = ({ number, strength }: Strength, own: Strength | undefined): boolean =>
  strength ? own?.strength === strength : own?.number === number;

/** "Ramipril/hydrochlorothiazide 5 mg/25 mg" and "Ibuprofène 20 mg/ml", but not by what follows the first comma. */
export const isCombinedOrLiquid = (product: string): boolean => /[/+]/.test(product.split(/,(?!\d)/, 1)[0]!);

/** How many of the first strengths of two products are the same. */
export function sharedStrengths(one: string, other: string): number {
  if (isCombinedOrLiquid(one) !== isCombinedOrLiquid(other)) return 0;
  const [own, others] = [strengthsOf(one), strengthsOf(other)];
  const different = own.findIndex((strength, index) => !isSameStrength(strength, others[index]));
  return different < 0 ? own.length : different;
}

/**
 * How the forms begin on the lists of medicines and in the languages of the model. A "compte-gouttes" is no tablet, and
 * neither is a "Compositum".
 */
const forms = [
  / (comp(?!resse|te|os)|cpr|tabl)/,
  / (gelu|caps|kaps)/,
  / (sirop|syrup|saft)/,
  / (gouttes|drops|tropfen|collyre|compte-g)/,
  / (supp(?!l)|zapf)/,
  / (creme|cream)/,
  / (pommade|ointment|salbe)/,
  / (sachet|beutel|poudre|powder|pulver)/,
  / (inhal|aerosol|spray)/,
  / (patch|pflaster|dispositif trans)/,
  / (inj|amp|sering|syring|spritz)/,
  / (susp|solut|losung)/,
  / gel(?!u)/,
  / [ck]ompresse/,
];

/** The folded text. The "gél." and "gel." of a list are capsules, and no gel. */
const foldForms = (text: string): string =>
  ` ${fold(text.replace(/(?<!\p{L})(gél(?!\p{L})|gel\.)/giu, 'gélules'))}`;

const isOfForm = (product: string, form: string): boolean =>
  forms.some((begins) => [product, form].every((text) => begins.test(foldForms(text))));

/** A weight in grams is then that of the tube, and no strength. */
export const isInTube = (product: string): boolean =>
  product.includes('%') || / (creme|cream|pomm|ointment|salbe|gel(?!u))/.test(foldForms(product));

/** "Dafalgan Codeine", but not "Dafalgan 500 mg" and "Dafalgan compr.". */
export function hasSecondName(product: string): boolean {
  const rest = foldForms(product).replace(/^ \S+/, '');
  return /^ [a-z]/.test(rest) && !forms.some((begins) => rest.search(begins) === 0);
}

/** "Dafalgan Codeine" of "Dafalgan Codeine comp. efferv. 20". Any abbreviation is taken for a form. */
export function beforeForm(product: string): string {
  const text = foldForms(product).trim();
  return [/ \p{L}+\./u, ...forms].reduce((name, begins) => name.split(begins, 1)[0]!, text);
}

const forChildren = /\b(junior|jr|enfants?|pediatri\w+|nourrissons?|bebes?|kinder|children)\b/;

/**
 * 0 for the usual tablet or capsule. A combination has more, then any other form, whose numbers can be smaller than those of
 * a tablet, and what is made for children most.
 */
export function unusualness(product: string): number {
  const text = foldForms(product);
  const isOf = (begins: RegExp) => begins.test(text);
  const isOtherForm = product.includes('%') || (!forms.slice(0, 2).some(isOf) && forms.slice(2).some(isOf));
  return Number(isCombinedOrLiquid(product)) + 2 * Number(isOtherForm) + 4 * Number(forChildren.test(text));
}
