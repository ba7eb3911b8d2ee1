import { startsWithDigit, wordsOf } from '#shared/fuzzy-search.ts';
import {
  beforeForm,
  hasSecondName,
  isInTube,
  milligrams,
  unusualness,
} from '#shared/prescriptions/match-medicine.ts';
import type { DrugEntry } from '#shared/reference/entries.ts';
import { type Database, sql } from '../core/database.ts';

/** Joins the registries to a query's `medications AS medication`. */
export const registryJoins = sql`
  LEFT JOIN medications_esante_registry AS esante ON esante.id = medication.esante_id
  LEFT JOIN medications_cns_registry AS pack ON pack.id = medication.cns_id
  LEFT JOIN medications_b1cns_registry AS cns_name ON cns_name.cns_id = medication.cns_id
  LEFT JOIN medications_extra_registry AS extra ON extra.id = medication.extra_id`;

/** A medicine's display name in a query with `registryJoins`: the typed name, or the product and its package. */
export const medicineName = sql`coalesce(
  extra.name, coalesce(esante.name, cns_name.name) || coalesce(', ' || nullif(pack.package, ''), ''))`;

/**
 * The medicines that can be searched, one for each name. A product goes before a typed name, which has no price and can't
 * be checked; then the oldest row stands for the name: it has the history. Among equal matches, a search takes the first
 * one of this list.
 */
export function getDrugs(db: Database): DrugEntry[] {
  const drugs = db.all<DrugEntry>`
    SELECT medication.id AS medication_id, medication.esante_id, medication.cns_id, pack.price, pack.coverage,
      CASE WHEN esante.vmp_id > 0 THEN esante.vmp_id END AS vmp_id, ${medicineName} AS full_name
    FROM medications AS medication ${registryJoins}
    WHERE NOT coalesce(esante.is_removed, 0) AND NOT coalesce(extra.hidden_from_search, 0) AND full_name <> ''
    GROUP BY full_name
    -- The columns come from the row that has the minimum.
    HAVING min((medication.esante_id IS NULL) * 2e15 + (medication.cns_id IS NULL) * 1e15 + medication.id)`;
  return inOrderOfStrength(drugs);
}

const units = new Set([
  'g',
  'mg',
  'µg',
  'μg',
  'mcg',
  'ug',
  'ml',
  'u',
  'ui',
  'iu',
  'ie',
  'e',
  'unites',
  'einheiten',
]);

/**
 * Each medicine's products in the order of their strengths: "500 mg" before "1 g", and "comprimés" before "comprimés
 * sécables". Without a strength, the shorter name comes first: "Priorix" before "Priorix Tetra". Combinations and other
 * forms than tablets come after all others: who has typed "meto" gets no injection.
 */
function inOrderOfStrength(drugs: readonly DrugEntry[]): DrugEntry[] {
  const keyed = drugs.map((drug) => {
    const name = drug.full_name;
    const words = wordsOf(name).map((word) => (startsWithDigit(word) ? Number(word) : word));
    const numbers = words.flatMap((word, index) =>
      typeof word === 'number' ? [{ number: word, unit: `${words[index + 1]}` }] : [],
    );
    // The number in "Mix 25, 100 U/ml" belongs to the name.
    const first = numbers.find(({ unit }) => units.has(unit)) ?? numbers[0];
    const { number, unit } = first ?? { number: 0, unit: '' };
    const isStrength = units.has(unit) && unit !== 'ml' && !(unit === 'g' && isInTube(name));
    const ownName = name.split(/,(?!\d)/, 1)[0]!;
    // "Dafalgan Codeine, 30 comprimés" isn't weaker than "Dafalgan 500 mg": the number is that of the package. Without a comma,
    // so is the only number after the form: "Dafalgan Codeine comp. 30".
    const named = ownName === name && numbers.length === 1 ? beforeForm(name) : ownName;
    const isVariant = hasSecondName(named) && !/\d/.test(named) && !isInTube(name);
    const order = isStrength
      ? [number * (milligrams[unit] ?? 1), 0]
      : [isVariant ? Infinity : number, wordsOf(ownName).length];
    return { drug, key: [unusualness(name), words[0] ?? '', ...order, ...words] };
  });
  return keyed.sort((one, other) => compareKeys(one.key, other.key)).map(({ drug }) => drug);
}

type Key = readonly (string | number)[];

/** A number comes before a word, and the end of the shorter key before both. */
function compareKeys(one: Key, other: Key): number {
  const place = one.findIndex((part, index) => part !== other[index]);
  const [a, b] = [one[place], other[place]];
  if (a === undefined || b === undefined) return one.length - other.length;
  if (typeof a === typeof b) return a < b ? -1 : 1;
  return typeof a === 'number' ? -1 : 1;
}
