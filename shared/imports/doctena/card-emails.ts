/*
 * Chooses which of an imported person's addresses a patient's card may receive. The tests go from
 * strong to weak: the person is the patient, the two families share a surname, he has booked for
 * the patient, and last the address itself must fit the family. Once the first test has failed,
 * the later ones work on a filtered list, so none of them can bring back an address that the
 * filter dropped.
 */
import { tokensOf } from './classify.ts';
import { emailDomain, emailMatchesPerson, isPublicMailDomain, normalizeEmail } from './emails.ts';
import { evidenceOfPerson } from './foreign-emails.ts';
import { longNameTokens, namesOverlap, namesSimilar, personNameTokens, tokensNear } from './names.ts';
import {
  evidenceOf,
  type PatientIdentity,
  type PatientMatchIndex,
  patientBirthDate,
  variantsOf,
} from './patients.ts';
import type { DoctenaPerson } from './persons.ts';

/** Which of a person's addresses may go to this card: all if he is the patient, or those of the patient's family. */
export function emailsForPatient(
  card: PatientIdentity,
  person: DoctenaPerson,
  index: PatientMatchIndex,
): readonly string[] {
  const tokens = tokensOf(person);
  const variants = variantsOf(card);
  const born = patientBirthDate(card);
  const isBorn = born !== null && [...person.birthDates, ...person.bookedBirthDates].includes(born);
  // A partly shared name isn't enough alone. It needs the same birth date here, or a booking
  // further down.
  const isOverlapping = variants.some((variant) => namesOverlap(variant, tokens));
  if (variants.some((variant) => namesSimilar(variant, tokens)) || (isBorn && isOverlapping))
    return person.emails;

  const ofCard = evidenceOf([card]);
  // An address outside the public mail domains, such as an employer's, goes on only if it matches
  // this card.
  const possible = person.emails.filter((email) => {
    const address = normalizeEmail(email);
    return address && (isPublicMailDomain(emailDomain(address)) || emailMatchesPerson(email, ofCard));
  });
  const family = index.relativesOf(card);
  // The first word of each name variant is taken as a surname.
  const surnames = personNameTokens(
    person.surname,
    ...person.nameVariants.map((each) => each.split(' ', 1)[0]),
  );
  const familyNames = family.flatMap(({ surname, maiden_name }) => personNameTokens(surname, maiden_name));
  if (familyNames.some((name) => surnames.some((each) => tokensNear(name, each)))) return possible;

  const isBooked = isFamilyBooked(card, family, [...person.bookedFor, ...person.companions]);
  if (isBooked && isOverlapping) return possible;
  // A booking widens the evidence: an address that fits the person who booked then counts as well.
  const [ofFamily, ofPerson] = [evidenceOf(family), evidenceOfPerson(person)];
  return possible.filter(
    (email) => emailMatchesPerson(email, ofFamily) || (isBooked && emailMatchesPerson(email, ofPerson)),
  );
}

/** Whether the person has booked for this patient, or for somebody of his name who shares his telephone. */
function isFamilyBooked(
  card: PatientIdentity,
  family: readonly PatientIdentity[],
  booked: readonly string[],
): boolean {
  const surnamesOf = ({ surname, maiden_name }: PatientIdentity) =>
    longNameTokens(surname, maiden_name).filter((name) => name.length >= 5);
  // If this is empty, no relative can match by surname, and the only possible member is the card
  // itself.
  const own = surnamesOf(card);
  const members = family.filter(
    (each) => each === card || surnamesOf(each).some((name) => own.some((other) => tokensNear(name, other))),
  );
  // One word near a member's surname is enough, so a booking for a child without a card still
  // counts.
  return booked
    .map((name) => personNameTokens(name))
    .some((name) =>
      members.some(
        (member) =>
          variantsOf(member).some((variant) => namesSimilar(variant, name)) ||
          name.some((token) => surnamesOf(member).some((surname) => tokensNear(token, surname))),
      ),
    );
}
