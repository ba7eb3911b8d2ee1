/*
 * Measures how long reviewList takes for 20,000 persons against 100,000 cards, and sets it against
 * the time for reading and indexing those cards. The made-up people go into a fresh installation,
 * which is closed again even if the run fails.
 */
import { emptyPerson, type ListPerson, rulesOf } from '#shared/imports/lists/person.ts';
import { withCheckDigits } from '#shared/patients/matricule.ts';
import { addDoctor, openInstallation } from '../../app/testing.ts';
import { Dice } from '../../core/data/demo-practice.ts';
import { readListCards } from './list-cards.ts';
import { reviewList } from './review-list.ts';

const CARDS = 100_000;
/**
 * The known persons are picked at every fifth card. The last index gives 19,999 × 5 = 99,995,
 * which is below CARDS, so no card is picked twice.
 */
const PERSONS = 20_000;

/** Times the search for a list's persons among all cards, against building their index. */
export async function bench() {
  const { close } = openInstallation();
  try {
    const { db } = addDoctor();
    const dice = new Dice(1);
    const everybody = Array.from({ length: CARDS }, (_, index) => personAt(dice, index));
    db.transaction(() => {
      for (const { matricule, surname, name, phones } of everybody)
        db.run`INSERT OR IGNORE INTO patients (uuid, title, address, matricule, surname, name, phone)
          VALUES (make_uuid(), '', '', ${matricule}, ${surname}, ${name}, ${phones[0]!})`;
    });
    // A quarter of them is new, and everybody has another telephone.
    const list = Array.from({ length: PERSONS }, (_, index) => ({
      ...(index % 4 ? everybody[(index * 5) % CARDS]! : personAt(dice, CARDS + index)),
      phones: [`691${index}`],
    }));
    const [against, cards] = timed(() => readListCards(db));
    const [value] = timed(() => reviewList(cards, list, rulesOf('spreadsheet')));
    return [{ name: 'import-list-matching', value, unit: 's', against, ratio: value / against }];
  } finally {
    await close();
  }
}

/**
 * The running number repeats after 1000 people, so two of them can get the same matricule, and the
 * insert above ignores such a card. Days end at 28 to exist in every month.
 */
function personAt(dice: Dice, index: number): ListPerson {
  const day = `${dice.between(1930, 2020)}${pad(dice.between(1, 12))}${pad(dice.between(1, 28))}`;
  return {
    ...emptyPerson,
    matricule: withCheckDigits(`${day}${String(index % 1000).padStart(3, '0')}`),
    surname: `Nom${dice.between(1, 5000)}`,
    name: `Prénom${dice.between(1, 800)}`,
    phones: [`621${index}`],
  };
}

const pad = (part: number): string => String(part).padStart(2, '0');

/**
 * Takes synchronous work only: a promise would be timed until it is returned, not until it
 * settles.
 */
function timed<Result>(run: () => Result): [seconds: number, Result] {
  const start = performance.now();
  const result = run();
  return [(performance.now() - start) / 1000, result];
}
