import { areOfTwoPeople, normalizeMatricule } from '#shared/patients/matricule.ts';
import { isSamePerson } from '#shared/patients/names.ts';
import { birthDateOf, compareCards, type Person } from '#shared/patients/same-person.ts';

/** Whether a card that the service has for an account may be its holder's own, and not a child's or a stranger's. */
export const mayBeHisCard = (holder: Person, card: Person): boolean =>
  compareCards(holder, card) !== 'different' || isAlike(holder, card);

/**
 * Whether a card that the service names is this person's although it says otherwise: "Jos" in the app is often "Joseph"
 * here, and a birth date is soon mistyped. Without that card he would have no name in the chat and no record at his visit.
 */
export function isAlike(one: Person, other: Person): boolean {
  if (areOfTwoPeople(normalizeMatricule(one.matricule), normalizeMatricule(other.matricule))) return false;
  const [born, otherBorn] = [birthDateOf(one), birthDateOf(other)];
  if (!born || !otherBorn) return false;
  return born === otherBorn || (isSamePerson(one, other) && mayBeMistyped(born, otherBorn));
}

const mayBeMistyped = (day: string, other: string): boolean =>
  day.slice(0, 4) === other.slice(0, 4) || [...day].filter((digit, at) => digit !== other[at]).length <= 2;
