/*
 * Measures the time one keystroke takes in the patient search and sets it against a plain
 * substring scan. One database is filled with generated cards and copied for the other doctors,
 * then sample names are typed letter by letter into all of them. The scan goes through the same
 * folded names once per database, so both figures cover equal work, and a ratio below 1 means the
 * search is faster.
 */
import { foldName } from '#shared/patients/names.ts';
import { Database } from '../core/database.ts';
import { testDatabase } from '../db/testing.ts';
import { writeCard } from './cards/card.ts';
import { searchPatientCards } from './search/search.ts';

const DOCTORS = 3;
const CARDS = 100_000;
const syllables = ['ma', 'ri', 'lü', 'ka', 'to', 'we', 'ber', 'schm', 'it', 'no', 'el', 'an'];

/** A keystroke in the patient search of a large practice, against a bare look through as many folded names. */
export async function bench() {
  const names = Array.from({ length: CARDS }, (_, index) => ({
    surname: nameOf(index * 17 + 3),
    name: nameOf(index * 31),
  }));
  const first = testDatabase();
  first.transaction(() => {
    for (const [index, person] of names.entries()) {
      writeCard(first, null, {
        ...person,
        matricule: String(1_900_010_100_000 + index * 940_001),
        phone: `621${index}`,
      });
    }
  });
  // Taken after the transaction has committed, so that every copy holds all the cards without
  // writing them again.
  const file = first.connection.serialize();
  const databases = [first, ...Array.from({ length: DOCTORS - 1 }, () => new Database(file))];

  // Names typed letter by letter: the first letters fit thousands of cards, the last ones a few or none.
  const typed = Array.from({ length: 40 }, (_, index) => names[index * 2499]!)
    .map(({ surname, name }) => `${surname} ${name}x`)
    .flatMap((text) => Array.from(text, (_, end) => text.slice(0, end + 1)));
  const value = perKeystroke(typed, (text) => databases.map((db) => searchPatientCards(db, text)));

  const folded = names.map(({ surname, name }) => foldName(`${surname} ${name}`));
  const against = perKeystroke(typed, (text) => {
    const wanted = foldName(text);
    return databases.map(() => folded.filter((name) => name.includes(wanted)));
  });
  for (const db of databases) db.close();
  return [{ name: 'patient-search-keystroke', value, unit: 'ms', against, ratio: value / against }];
}

/**
 * The first, untimed pass warms caches and compiled code; only the second counts towards the mean.
 */
function perKeystroke(typed: readonly string[], search: (text: string) => unknown): number {
  for (const text of typed) search(text);
  const start = performance.now();
  for (const text of typed) search(text);
  return (performance.now() - start) / typed.length;
}

/**
 * Reads the seed as base-12 digits, shifted by 7 per place: seed 3 picks 3, 7, 2, 9, "kaschmlüno".
 * Names repeat after 12 ** 4 seeds.
 */
function nameOf(seed: number): string {
  const parts = Array.from(
    { length: 4 },
    (_, place) => syllables[Math.floor(seed / 12 ** place + place * 7) % 12],
  );
  return parts.join('');
}
