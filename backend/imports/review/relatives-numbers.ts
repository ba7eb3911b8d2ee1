import { birthDateFromMatricule, normalizeMatricule } from '#shared/patients/matricule.ts';
import { compareCards, type Person } from '#shared/patients/same-person.ts';
import type { Database } from '../../core/database.ts';
import type { SourcePerson } from '../source.ts';

/**
 * Tells who stands under a relative's number, so that he doesn't get that one's birth date. A date that isn't the
 * number's may just be mistyped: only if somebody of another first name has the number's own is it clear whose it is.
 */
export class RelativesNumbers {
  readonly #owners = new Map<string, Person[]>();
  readonly #doubtful: { id: number; person: Person; written: string | null }[] = [];

  /** Takes him as the owner of his number if his written birth date is that of the number. */
  addOwner({ card, writtenBirthDate, isDeleted }: SourcePerson): void {
    // A deleted card may be the same person's, misspelt.
    if (isDeleted || !writtenBirthDate || writtenBirthDate !== birthDateFromMatricule(card.matricule)) return;
    const number = normalizeMatricule(card.matricule);
    const known = this.#owners.get(number);
    if (known) known.push(identityOf(card));
    else this.#owners.set(number, [identityOf(card)]);
  }

  /** Notes somebody who has his birth date from the number alone. `id` is that of his row in `own_people`. */
  addDoubtful(id: number, { card, writtenBirthDate: written }: SourcePerson): void {
    const ofNumber = birthDateFromMatricule(card.matricule);
    if (ofNumber && card.birthDate === ofNumber && written !== ofNumber)
      this.#doubtful.push({ id, person: identityOf(card), written });
  }

  /** Gives those who stand under a relative's number the birth dates that were written for themselves, or none. */
  correct(db: Database): void {
    for (const { id, person, written } of this.#doubtful) {
      const owners = this.#owners.get(normalizeMatricule(person.matricule)) ?? [];
      // Another card under the number may be his own.
      if (owners.length && owners.every((owner) => compareCards(person, owner) === 'different'))
        db.run`UPDATE own_people SET person = json_set(person, '$.card.birthDate', ${written}) WHERE id = ${id}`;
    }
  }
}

const identityOf = ({ surname, maidenName, name, matricule, birthDate }: Person): Person => ({
  ...{ surname, maidenName, name, matricule, birthDate },
});
