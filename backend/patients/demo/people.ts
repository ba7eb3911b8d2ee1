/*
 * Makes up plausible households for the demo practice. Each call of the returned generator draws
 * an origin, an address and a kind of family from the weighted or plain tables below, then makes
 * the adults, then the children. Names already given and the phone counter outlive a call, so all
 * households of one generator share them. Relations come out as ties between positions in the list
 * of people, because cards have no ids until the caller saves them. Every random choice goes
 * through the dice that are passed in, so adding or moving a draw shifts those that come after it.
 */
import { sexOfTitle } from '#shared/patients/card.ts';
import { withCheckDigits } from '#shared/patients/matricule.ts';
import type { RelationType } from '#shared/patients/relations.ts';
import { removeDiacritics } from '#shared/text.ts';
import type { Dice } from '../../core/data/demo-practice.ts';
import type { PatientCard } from '../cards/card.ts';

/** People at one address. A tie says what the second of them is to the first. */
export interface Household {
  people: PatientCard[];
  /**
   * Both numbers are positions in `people`, so the order of that list must not change once ties
   * are made: `[2, 0, 'parent']` says that person 0 is the parent of person 2.
   */
  ties: [person: number, relative: number, type: RelationType][];
}

/** Returns a generator of Luxembourg households. Ages are relative to `thisYear`. */
export function demoHouseholds(dice: Dice, thisYear: number): () => Household {
  // Counts the phone numbers handed out by this generator, across households.
  let phones = 0;
  const taken = new Set<string>();
  /** Namesakes would look like mistakes. */
  const newName = (surname: string, names: readonly string[]): string => {
    // Only first names still free under this surname are offered, and the same first name may
    // return under another surname. The lists must be long enough for the number of households
    // asked for, since a surname whose names are used up leaves the dice an empty list.
    const name = dice.oneOf(names.filter((each) => !taken.has(`${surname} ${each}`)));
    taken.add(`${surname} ${name}`);
    return name;
  };

  return () => {
    const origin = dice.weighted(origins);
    const [country, postalCode, city, address] = dice.oneOf(addresses);
    // Drawn once and spread into each card, so that a household shares its address, fund and
    // additional insurance.
    const home = {
      country,
      postalCode,
      city,
      address,
      houseNumber: String(dice.between(1, 120)),
      insurance: dice.weighted(funds),
      additionalInsurance: dice.weighted(mutuals),
    };
    const person = (title: Title, age: number, surname: string): PatientCard => {
      // Under 22 is young, 22 to 57 is grown, and 58 or more is old, so that first names suit the
      // generation.
      const name = newName(surname, origin[title][age < 22 ? 'young' : age < 58 ? 'grown' : 'old']);
      // Days stop at 28, which exists in every month. With 2025 as this year, an age of 30 can
      // give 1995-03-07; the padding keeps month and day at two digits, which the matricule below
      // relies on.
      const birthDate = [thisYear - age, dice.between(1, 12), dice.between(1, 28)]
        .map((part) => String(part).padStart(2, '0'))
        .join('-');
      // The matricule starts from the eight digits of the birth date and a three-digit counter,
      // such as 19950307 and 942, before the check digits are added. The phone suffix steps by 389
      // modulo 900, giving 100, 489, 878, 367 and so on; as 389 and 900 share no factor, it
      // repeats only after 900 numbers. People of 14 or younger get no number and don't advance
      // the counter.
      return {
        ...home,
        title,
        sex: sexOfTitle(title),
        surname,
        name,
        birthDate,
        // High counters, which the national register rarely reaches.
        matricule: dice.chance(0.98)
          ? withCheckDigits(birthDate.replaceAll('-', '') + dice.between(900, 999))
          : undefined,
        // No mobile network assigns numbers that continue with 000.
        phone: age > 14 ? `${dice.oneOf(networks)} 000 ${100 + ((phones++ * 389) % 900)}` : undefined,
        email: dice.chance(age < 18 ? 0 : age < 70 ? 0.75 : 0.3) ? emailOf(name, surname) : undefined,
      };
    };

    // `age` is that of the first adult; the ages of the partner and the children are derived from
    // it.
    const { ages, isCouple, children } = dice.weighted(kinds);
    const age = dice.between(...ages);
    const surname = dice.oneOf(origin.surnames);
    const people = [person(dice.oneOf(titles), age, surname)];
    const ties: Household['ties'] = [];
    if (isCouple) {
      // A partner starts with a different surname, which becomes the maiden name if she takes her
      // husband's.
      const ownName = dice.oneOf(origin.surnames.filter((name) => name !== surname));
      // The partner has the other title, so a couple has exactly one Madame, which the renaming
      // below counts on.
      people.push(
        person(people[0]!.title === 'Madame' ? 'Monsieur' : 'Madame', age + dice.between(-3, 4), ownName),
      );
      ties.push([0, 1, 'spouse']);
    }
    const parents = people.map((_, index) => index);
    const wife = people.find(({ title }) => title === 'Madame');
    // In a couple this is the husband's surname, which the children get too. A mother alone leaves
    // nobody else to find, so her own surname is used; a father alone finds himself.
    const family = people.find((each) => each !== wife)?.surname ?? surname;
    // Women of that age often go by their husband's name.
    if (isCouple && age > 55) Object.assign(wife!, { surname: family, maidenName: wife!.surname });
    // Counts down, so the youngest child comes first and the others follow three years apart. At
    // 40 with three children, the ages are 5, 8 and 11. At 32 with two, the first would be 0 and
    // is skipped, which leaves one child of 3.
    for (let child = dice.between(...children); child > 0; child--) {
      const childAge = age - 26 - child * 3;
      if (childAge < 1) continue;
      // The position that the child is about to take; it must be read before the push.
      const own = people.length;
      // Children are reached at the first adult's number, even those old enough to have drawn one
      // of their own.
      people.push({ ...person(dice.oneOf(titles), childAge, family), phone: people[0]!.phone });
      for (const parent of parents) ties.push([own, parent, 'parent']);
      // Children start right after the parents, so this ties the new child to each earlier one.
      // The second child of a couple is person 3 and gets parents 0 and 1 and sibling 2.
      for (let sibling = parents.length; sibling < own; sibling++) ties.push([own, sibling, 'sibling']);
    }
    return { people, ties };
  };
}

type Title = 'Madame' | 'Monsieur';
const titles: Title[] = ['Madame', 'Monsieur'];

/**
 * Accents, spaces and apostrophes go, while hyphens stay: Maria José Da Silva becomes
 * mariajose.dasilva before the at sign.
 */
const emailOf = (name: string, surname: string) =>
  `${removeDiacritics(`${name}.${surname}`)
    .toLowerCase()
    .replace(/[\s'’]/g, '')}@courriel.example`;

/**
 * Both pairs are lowest and highest values for the dice. `ages` is for the first adult, and
 * `children` is the number tried, before those too young to be born are left out.
 */
interface Kind {
  ages: [number, number];
  isCouple: boolean;
  children: [number, number];
}

/**
 * The first number is a weight: 5 of 16 for someone living alone. Kinds with children need adults
 * of at least 30, since the first child is 29 years younger and must be 1 or older.
 */
const kinds: [number, Kind][] = [
  [5, { ages: [19, 92], isCouple: false, children: [0, 0] }],
  [4, { ages: [30, 86], isCouple: true, children: [0, 0] }],
  [4, { ages: [32, 48], isCouple: true, children: [1, 3] }],
  [2, { ages: [46, 56], isCouple: true, children: [1, 2] }],
  [1, { ages: [32, 46], isCouple: false, children: [1, 2] }],
];

const networks = ['621', '661', '691'];

const funds: [number, string][] = [
  [90, 'CNS'],
  [5, 'CMFEP'],
  [2, 'CMFEC'],
  [1, 'EMCFL'],
  [2, 'RCAM'],
];
/**
 * Half of the weight goes to `undefined`, for households without additional insurance.
 */
const mutuals: [number, string | undefined][] = [
  [50, undefined],
  [40, 'CMCM'],
  [6, 'DKV'],
  [4, 'Foyer'],
];

/**
 * Splits at a comma with a space, so names such as Da Costa keep their inner space.
 */
const list = (names: string): string[] => names.split(', ');

/**
 * The keys are the titles and the age bands by which a person's first name is looked up. A couple
 * needs at least two surnames here.
 */
interface Origin {
  surnames: string[];
  Madame: Record<'young' | 'grown' | 'old', string[]>;
  Monsieur: Record<'young' | 'grown' | 'old', string[]>;
}

const origins: [number, Origin][] = [
  [
    11,
    {
      surnames: list(
        'Becker, Biver, Faber, Feltes, Flammang, Heinen, Hoffmann, Kayser, Kieffer, Kirsch, Klein, Kohn, Kremer, Krier, Majerus, Molitor, Muller, Pauly, Reuter, Ries, Schmit, Scholtes, Schroeder, Steffen, Theisen, Thill, Wagner, Weber, Weis, Welter, Wirtz, Wolff',
      ),
      Madame: {
        young: list('Anna, Charlotte, Emma, Julie, Lara, Lena, Lisa, Lou, Mia, Zoé'),
        grown: list('Anouk, Carole, Claudine, Joëlle, Martine, Michèle, Nathalie, Sandra, Sylvie, Tania'),
        old: list('Christiane, Germaine, Josette, Liliane, Marguerite, Marie-Anne, Monique, Nicole, Yvonne'),
      },
      Monsieur: {
        young: list('Ben, Felix, Finn, Leo, Max, Noah, Philippe, Sam, Tim, Yann'),
        grown: list('Claude, Georges, Laurent, Luc, Marc, Patrick, Romain, Serge, Steve, Tom'),
        old: list('Camille, Fernand, Guy, Jean-Pierre, Jos, Marcel, Aloyse, Raymond, René, Roger'),
      },
    },
  ],
  [
    5,
    {
      surnames: list(
        'Alves, Da Costa, Da Silva, Dos Santos, Fernandes, Ferreira, Gomes, Lopes, Marques, Martins, Oliveira, Pereira, Ribeiro, Rodrigues',
      ),
      Madame: {
        young: list('Beatriz, Inês, Leonor, Mariana, Matilde, Sofia'),
        grown: list('Ana Paula, Carla, Cristina, Patrícia, Sandra, Sónia'),
        old: list('Fernanda, Maria de Fátima, Maria José, Rosa'),
      },
      Monsieur: {
        young: list('Diogo, Gabriel, Hugo, Rafael, Rodrigo, Tiago'),
        grown: list('Carlos, João, Nuno, Paulo, Pedro, Rui'),
        old: list('António, Joaquim, José, Manuel'),
      },
    },
  ],
  [
    4,
    {
      surnames: list(
        'Bernard, Dubois, Fontaine, Girard, Lambert, Laurent, Lefèvre, Marchal, Mathieu, Renard, Simon, Thomas',
      ),
      Madame: {
        young: list('Camille, Chloé, Inès, Jade, Louise, Manon'),
        grown: list('Aurélie, Céline, Élodie, Hélène, Isabelle, Sophie'),
        old: list('Chantal, Françoise, Jacqueline, Michelle'),
      },
      Monsieur: {
        young: list('Arthur, Hugo, Jules, Louis, Mathis, Théo'),
        grown: list('Christophe, David, Frédéric, Julien, Nicolas, Olivier'),
        old: list('Alain, Bernard, Gérard, Michel'),
      },
    },
  ],
  [
    2,
    {
      surnames: list('Bianchi, Conti, Esposito, Ferrari, Marino, Ricci, Romano, Rossi'),
      Madame: {
        young: list('Alessia, Giulia, Sara'),
        grown: list('Elena, Francesca, Paola'),
        old: list('Giovanna, Lucia, Rosanna'),
      },
      Monsieur: {
        young: list('Alessandro, Luca, Matteo'),
        grown: list('Andrea, Fabio, Marco'),
        old: list('Antonio, Giuseppe, Mario'),
      },
    },
  ],
  [
    1,
    {
      surnames: list('Hadžić, Kovačević, Marković, Muratović, Nikolić, Petrović'),
      Madame: {
        young: list('Amina, Lejla, Sara'),
        grown: list('Amra, Jelena, Sanela'),
        old: list('Fatima, Milica'),
      },
      Monsieur: {
        young: list('Adin, Luka, Tarik'),
        grown: list('Edin, Goran, Mirza'),
        old: list('Dragan, Hasan'),
      },
    },
  ],
];

const luxembourg = 'Luxembourg';
/**
 * Drawn without weights, so an address listed once has one chance in twenty. The house number is
 * drawn apart from the street.
 */
const addresses: [country: string, postalCode: string, city: string, street: string][] = [
  [luxembourg, '1331', 'Luxembourg', 'boulevard Grande-Duchesse Charlotte'],
  [luxembourg, '1611', 'Luxembourg', 'avenue de la Gare'],
  [luxembourg, '1661', 'Luxembourg', 'Grand-Rue'],
  [luxembourg, '1930', 'Luxembourg', 'avenue de la Liberté'],
  [luxembourg, '2227', 'Luxembourg', 'avenue de la Porte-Neuve'],
  [luxembourg, '2550', 'Luxembourg', 'avenue du Dix Septembre'],
  [luxembourg, '3240', 'Bettembourg', 'rue Michel Hack'],
  [luxembourg, '3440', 'Dudelange', 'avenue Grande-Duchesse Charlotte'],
  [luxembourg, '3510', 'Dudelange', 'rue de la Libération'],
  [luxembourg, '4010', 'Esch-sur-Alzette', 'rue de l’Alzette'],
  [luxembourg, '4050', 'Esch-sur-Alzette', 'rue du Canal'],
  [luxembourg, '5612', 'Mondorf-les-Bains', 'avenue François Clément'],
  [luxembourg, '6630', 'Wasserbillig', 'Grand-Rue'],
  [luxembourg, '7520', 'Mersch', 'rue Grande-Duchesse Charlotte'],
  [luxembourg, '8010', 'Strassen', 'route d’Arlon'],
  [luxembourg, '8080', 'Bertrange', 'route de Longwy'],
  [luxembourg, '9051', 'Ettelbruck', 'Grand-Rue'],
  [luxembourg, '9233', 'Diekirch', 'avenue de la Gare'],
  ['France', '57100', 'Thionville', 'rue de Paris'],
  ['Belgique', '6700', 'Arlon', 'rue de Neufchâteau'],
];
