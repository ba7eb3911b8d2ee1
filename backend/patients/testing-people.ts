import { withCheckDigits } from '#shared/patients/matricule.ts';
import { Dice } from '../core/data/demo-practice.ts';
import type { PatientCard } from './cards/card.ts';

/** Who somebody really is, whatever his cards say. */
export interface TestPerson {
  /** On each of his cards, and on nobody else's. */
  phone: string;
  surname: string;
  name: string;
  /** "YYYY-MM-DD" */
  birthDate: string;
  /** His valid national number. Some of his doctors may not know it. */
  matricule: string;
}

export interface TestCard {
  person: TestPerson;
  /** The index of the doctor who wrote it. */
  doctor: number;
  card: PatientCard;
}

/**
 * The cards of a practice that are hard to tell apart: newborns under the number of their mother, twins and namesakes,
 * generated and mistyped numbers, second cards, second first names, maiden names, and umlauts as each program writes them.
 * Nobody is left who couldn't be told apart with the cards in hand. The same seed gives the same practice.
 */
export function difficultPractice({ seed = 1, doctors = 3, cards: wanted = 3000 } = {}): TestCard[] {
  const dice = new Dice(seed);
  const cards: TestCard[] = [];
  const people = new Set<string>();
  let count = 0;

  const born = (surname: string, name: string, birthDate: string): TestPerson => {
    const day = birthDate.replaceAll('-', '');
    const matricule = withCheckDigits(`${day}${dice.between(100, 999)}`);
    // Namesakes of one birth date, and two people of one number, exist only by mistake.
    if (people.has(matricule) || people.has(`${surname} ${name} ${day}`))
      return born(surname, name, dayIn(dice, Number(birthDate.slice(0, 4))));
    people.add(matricule).add(`${surname} ${name} ${day}`);
    return { surname, name, birthDate, matricule, phone: `621 ${String(++count).padStart(6, '0')}` };
  };
  const isTaken = (doctor: number, matricule: string) => numbers.has(`${doctor} ${matricule}`);
  const numbers = new Set<string>();
  const write = (person: TestPerson, doctor: number, number: PatientCard, names: PatientCard = person) => {
    if (isTaken(doctor, number.matricule!)) return;
    numbers.add(`${doctor} ${number.matricule}`);
    const { surname, maidenName, name } = names;
    cards.push({ person, doctor, card: { surname, maidenName, name, phone: person.phone, ...number } });
  };
  /** A made-up number belongs to one person of the practice, but each doctor may have made up another one. */
  const unnumbered = ({ birthDate }: TestPerson): PatientCard => {
    const day = birthDate.replaceAll('-', '');
    for (let counter = 0; ; counter++) {
      const matricule = `${day}${String(counter).padStart(5, '0')}`;
      if (Array.from({ length: doctors }, (_, doctor) => isTaken(doctor, matricule)).some(Boolean)) continue;
      return { matricule, noMatricule: true, birthDate };
    }
  };

  while (cards.length < wanted) {
    const adult = born(dice.oneOf(surnames), dice.oneOf(names), dayIn(dice, dice.between(1935, 2004)));
    const home = dice.between(0, doctors - 1);
    for (let doctor = 0; doctor < doctors; doctor++) {
      if (doctor !== home && dice.chance(0.4)) continue;
      const number = dice.weighted<PatientCard>([
        [80, { matricule: adult.matricule }],
        [15, unnumbered(adult)],
        [5, { matricule: mistyped(adult.matricule) }],
      ]);
      write(adult, doctor, number, misspelled(dice, adult));
    }
    // He was entered again when his number wasn't at hand.
    if (dice.chance(0.1)) write(adult, home, unnumbered(adult));
    if (dice.chance(0.25)) {
      // The mother's colleague has the child under her number.
      const [first = adult.name] = adult.name.split(/[ -]/);
      const child = born(adult.surname, dice.chance(0.5) ? `${first} Luna` : 'Luna', dayIn(dice, 2025));
      write(child, (home + 1) % doctors, { matricule: adult.matricule });
      write(child, home, unnumbered(child));
    }
    if (dice.chance(0.1)) {
      const day = dayIn(dice, dice.between(2006, 2024));
      for (const name of ['Marie', 'Marie Claire'])
        for (const [doctor, twin] of Array(doctors)
          .fill(born(adult.surname, name, day))
          .entries())
          if (dice.chance(0.7)) write(twin, doctor, unnumbered(twin));
    }
  }
  return cards;
}

const surnames = ['Müller', 'Weiß', 'Schäfer', 'Kieffer', 'da Silva', 'Faber-Roth', 'Thill', 'Majerus'];
const names = ['Jörg', 'Zoé', 'Jean-Paul', 'Jean', 'Anna', 'Anna Maria', 'François', 'Günther', 'Léa', 'Ana'];

const dayIn = (dice: Dice, year: number): string =>
  `${year}-${String(dice.between(1, 12)).padStart(2, '0')}-${String(dice.between(1, 28)).padStart(2, '0')}`;

const mistyped = (matricule: string): string =>
  `${matricule.slice(0, 11)}${(Number(matricule[11]) + 1) % 10}${matricule[12]}`;

/** How another secretary, or another program, writes the same names. */
function misspelled(dice: Dice, { surname, name }: TestPerson): PatientCard {
  const umlauts = { ä: 'ae', ö: 'oe', ü: 'ue', ß: 'ss' };
  const spelledOut = (text: string) => text.replace(/[äöüß]/g, (letter) => umlauts[letter as 'ä']);
  return dice.weighted<PatientCard>([
    [60, { surname, name }],
    [15, { surname: surname.toUpperCase(), name: name.toUpperCase() }],
    [10, { surname: spelledOut(surname), name: spelledOut(name) }],
    [10, { surname: 'Roeder', maidenName: surname, name }],
    [5, { surname, name: name.split(/[ -]/)[0] }],
  ]);
}
