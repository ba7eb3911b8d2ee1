import { type RawText, shownIdentity, trustOfNumber } from './card.ts';
import { normalizeMatricule } from './matricule.ts';
import { isSamePerson, type PersonName, spellingsOf } from './names.ts';

/** A person as any card, document or booking describes him. */
export interface Person extends PersonName {
  /** Of a stored card, in hexadecimal. */
  uuid?: string | null;
  matricule?: string | number | null;
  /** The matricule was generated. */
  noMatricule?: boolean | null;
  /** Where it is missing, the matricule tells it. */
  birthDate?: string | null;
}

/** The person of a stored card. */
export const personOf = (card: StoredPerson): Person => ({
  uuid: card.uuid,
  name: card.name,
  surname: card.surname,
  maidenName: card.maiden_name,
  matricule: card.matricule,
  noMatricule: card.no_matricule === 1,
  birthDate: card.birth_date as string | null,
});

interface StoredPerson extends Pick<Person, 'uuid' | 'name' | 'surname' | 'matricule'> {
  maiden_name: string | null;
  no_matricule: number | null;
  birth_date: string | null | RawText;
}

/** "ask" means that only somebody who knows the person can tell: nothing is written, and nothing hidden. */
export type SamePerson = 'same' | 'ask' | 'different';

/**
 * Decides whether two entries are one person's. Whatever joins, copies, renames or renumbers cards goes by it. Family
 * names change, and a newborn or a twin often stands under another's number, so the first names weigh most.
 */
export function compareCards(one: Person, other: Person): SamePerson {
  const [number, otherNumber] = [validNumber(one), validNumber(other)];
  const [born, otherBorn] = [birthDateOf(one), birthDateOf(other)];
  if (number && otherNumber && number !== otherNumber) return 'different';
  if (born && otherBorn && born !== otherBorn) return 'different';

  const [names, otherNames] = [spellingsOf(one.name), spellingsOf(other.name)];
  if (names.length && otherNames.length && !haveCommon(wordsOf(names), wordsOf(otherNames)))
    return 'different';
  if (!haveCommon(names, otherNames)) return 'ask';

  if (number && number === otherNumber) return 'same';
  return isSamePerson(one, other) && born && otherBorn ? 'same' : 'ask';
}

/**
 * The same for a card that was changed. As it was counts too, or a corrected name would never reach a colleague. But a
 * valid number that gives way to another one may have been somebody else's, who still has his card under it.
 */
export function compareChangedCard(now: Person, formerly: Person, other: Person): SamePerson {
  const { name, surname, maidenName } = formerly;
  // The colleague may have the new number already, and the old names still.
  const halfway = compareCards({ ...now, name, surname, maidenName }, other);
  const [today, before] = [
    halfway === 'same' ? halfway : compareCards(now, other),
    compareCards(formerly, other),
  ];
  if (today === 'same') return 'same';
  const [number, formerNumber] = [validNumber(now), validNumber(formerly)];
  if (before === 'same') return number && formerNumber && number !== formerNumber ? 'ask' : 'same';
  return today === 'ask' || before === 'ask' ? 'ask' : 'different';
}

interface AnsweredCard extends StoredPerson {
  /** Whether another card is the same person's, by its uuid, where somebody said so. Older servers don't tell. */
  answers?: Record<string, boolean>;
}

/** Whether two doctors' cards are one person's: by what somebody answered about them, else by what they hold. */
export const areOnePerson = (one: AnsweredCard, other: StoredPerson): boolean =>
  one.answers?.[other.uuid ?? ''] ?? compareCards(personOf(one), personOf(other)) === 'same';

const wordsOf = (names: readonly string[]): string[] => names.flatMap((name) => name.split(' '));
const haveCommon = (some: readonly string[], others: readonly string[]): boolean =>
  some.some((each) => others.includes(each));

const asCard = ({ matricule, noMatricule, birthDate }: Person) => ({
  matricule,
  no_matricule: noMatricule ? 1 : 0,
  birth_date: birthDate,
});

const validNumber = (person: Person): string | null =>
  trustOfNumber(asCard(person)) === 2 ? normalizeMatricule(person.matricule) : null;

/** "YYYY-MM-DD", from the matricule if need be. */
export const birthDateOf = (person: Person): string | null =>
  /^\d{4}-\d{2}-\d{2}/.exec(shownIdentity(asCard(person)).birth_date ?? '')?.[0] ?? null;
