import { trustOfNumber } from '#shared/patients/card.ts';
import { isPlaceholder, normalizeMatricule } from '#shared/patients/matricule.ts';
import { compareFirstNames, hasFamilyName, nameKeys } from '#shared/patients/names.ts';
import { birthDateOf, compareCards, type Person, type SamePerson } from '#shared/patients/same-person.ts';

export interface Match<Card extends Person> {
  card: Card;
  verdict: Exclude<SamePerson, 'different'>;
}

/** A deleted card as an index has it. Who was on one that was merged is the patient who has its record now. */
export function removedCard(id: number, merged: ReadonlyMap<number, number>) {
  const survivor = merged.get(id);
  return { id: survivor ?? id, isRemoved: survivor === undefined };
}

/** Each patient once, also if a merged card names him too. */
export const eachPatient = <Card extends { id: number }>(cards: readonly Card[]): Card[] =>
  cards.filter(({ id }, place) => cards.findIndex((card) => card.id === id) === place);

/** Finds the cards that may be a person's, without comparing him with everybody. */
export class CardIndex<Card extends Person> {
  readonly #byNumber = new Map<string, Card[]>();
  readonly #byBirthDate = new Map<string, Card[]>();
  readonly #byName = new Map<string, Card[]>();

  add(card: Card): void {
    const number = numberOf(card);
    if (number) push(this.#byNumber, number, card);
    const born = birthDateOf(card);
    if (born) push(this.#byBirthDate, born, card);
    for (const name of nameKeys(card)) push(this.#byName, name, card);
  }

  /** Whoever holds this number, whether it was made up or not. */
  holdersOf(matricule: unknown): readonly Card[] {
    return this.#byNumber.get(normalizeMatricule(matricule)) ?? [];
  }

  /** The cards that are this person's or, where none is for certain, those that may be. His own number comes first. */
  matchesOf(person: Person): Match<Card>[] {
    const sameNumber = trustOf(person) ? this.holdersOf(person.matricule) : [];
    const sameName = nameKeys(person).flatMap((name) => this.#byName.get(name) ?? []);
    // Two strangers of one birth date often share a second first name.
    const sameBirthDate = (this.#byBirthDate.get(birthDateOf(person) ?? '') ?? []).filter(
      (card) => compareFirstNames(person.name, card.name) === 'exact' || haveFamilyNameInCommon(person, card),
    );
    const matches = [...new Set([...sameNumber, ...sameName, ...sameBirthDate])].flatMap((card) => {
      const verdict = compareCards(person, card);
      return verdict === 'different' ? [] : { card, verdict };
    });
    const certain = matches.filter(({ verdict }) => verdict === 'same');
    return certain.length ? certain : matches;
  }
}

const haveFamilyNameInCommon = (one: Person, other: Person): boolean =>
  [one.surname, one.maidenName].some((name) => name && hasFamilyName(other, name));

/** A made-up number says nothing by itself: each program counts its own. */
const trustOf = ({ matricule, noMatricule }: Person) =>
  trustOfNumber({ matricule, no_matricule: noMatricule ? 1 : 0 });

const numberOf = ({ matricule }: Person): string | null =>
  isPlaceholder(matricule) && !/^9/.test(normalizeMatricule(matricule))
    ? null
    : normalizeMatricule(matricule);

function push<Card>(map: Map<string, Card[]>, key: string, card: Card): void {
  const known = map.get(key);
  if (known) known.push(card);
  else map.set(key, [card]);
}
