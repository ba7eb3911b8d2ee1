/*
 * Decides for the persons of an export which card each may have, and where the user must be asked.
 * All are classified against the cards first, then addresses that aren't theirs are separated, and
 * each verdict is settled on its own. Only then are persons who claim the same card compared with
 * each other. The scope runs through all steps: with "all" a doubt becomes a conflict that
 * proposes to skip, while with "email" further evidence is sought first. Persons about whom there
 * is nothing to ask or do are left out.
 */
import { areOfTwoPeople, normalizeMatricule } from '../../patients/matricule.ts';
import { compareCards, personOf, type SamePerson } from '../../patients/same-person.ts';
import {
  classifyDoctenaPerson,
  confirmByNameAndBirthDate,
  type DoctenaClassification,
  type DoctenaMatch,
} from './classify.ts';
import { separateForeignEmails } from './foreign-emails.ts';
import { type PatientIdentity, PatientMatchIndex, patientBirthDate } from './patients.ts';
import { PersonIndex } from './person-index.ts';
import type { DoctenaPerson } from './persons.ts';

/** "email" only completes the addresses of known patients. */
export type DoctenaScope = 'all' | 'email';

export interface ReviewedPerson {
  /**
   * The place in the list that was passed in. It stays the same when others are left out, so it
   * may have gaps.
   */
  index: number;
  person: DoctenaPerson;
  found: DoctenaClassification;
}

/** Says for each person of the export whose card he has. Whoever the practice has never seen needs better reasons. */
export function reviewDoctena(
  persons: readonly DoctenaPerson[],
  cards: readonly PatientIdentity[],
  scope: DoctenaScope,
): { rows: ReviewedPerson[]; index: PatientMatchIndex } {
  const index = new PatientMatchIndex(cards);
  const classified = persons.map((person) => classifyDoctenaPerson(person, index));
  // Needs the classifications, so it comes second. The verdicts are looked up by position below,
  // which requires that it returns the persons in the same order and number.
  const separated = separateForeignEmails(persons, classified, index);
  const others = new PersonIndex(separated);
  const rows = separated.flatMap((person, at): ReviewedPerson[] => {
    // Looks at the addresses left after the separation. Without one there is nothing to complete.
    if (scope === 'email' && !person.emails.length) return [];
    const found = settle(person, classified[at]!, { scope, index, others });
    return found ? [{ index: at, person, found }] : [];
  });
  return { index, rows: giveCardsToOne(rows, scope) };
}

interface Context {
  scope: DoctenaScope;
  index: PatientMatchIndex;
  others: PersonIndex;
}

/**
 * Returns null for a person who is to be left out. The steps for the unseen come first, since they
 * may replace the verdict that the later ones judge.
 */
function settle(
  person: DoctenaPerson,
  classification: DoctenaClassification,
  { scope, index, others }: Context,
): DoctenaClassification | null {
  const confirm = (cards: readonly PatientIdentity[]) =>
    confirmByNameAndBirthDate(person, cards, index, others);
  let found: DoctenaClassification | null = classification;
  if (!person.seen) {
    if (found.kind === 'unmatched') return null;
    if (found.kind === 'match' && !isWellFounded(person, found.match)) {
      if (scope === 'all') return { kind: 'conflict', candidates: [found.match], suggested: 'skip' };
      found = confirm([found.match.patient]);
    } else if (found.kind === 'conflict') {
      // A telephone or mailbox alone doesn't show that somebody unseen is a patient. With "email"
      // he stays if a card is nevertheless suggested.
      const isByContactOnly = found.candidates.every(({ matchedBy }) => matchedBy === 'contact');
      if (isByContactOnly && (scope === 'all' || found.suggested === 'skip')) return null;
    }
  }
  if (found?.kind === 'conflict' && scope === 'email' && found.suggested === 'skip')
    found = confirm(found.candidates.map(({ patient }) => patient));
  if (found?.kind === 'conflict' && scope === 'all') {
    // A telephone that is also his family's doesn't make a new patient a question.
    const candidates = found.candidates.filter(
      ({ patient, matchedBy }) => matchedBy !== 'contact' || judge(person, patient) !== 'different',
    );
    // Becomes unmatched only if he has been seen: an unseen person who gets this far has a
    // candidate found by more than a contact, and the filter keeps that one.
    return candidates.length ? { ...found, candidates, suggested: 'skip' } : { kind: 'unmatched' };
  }
  if (!found || found.kind === 'unmatched') return found;
  if (scope === 'email') return askUnlessCertain(person, found);
  // Conflicts with the scope "all" have returned above, so this mainly tells the compiler that a
  // match is left.
  if (found.kind === 'conflict') return found;
  // Nobody is given somebody else's record because of a telephone or a birth date that is nearly the same.
  return judge(person, found.match.patient) === 'same'
    ? found
    : { kind: 'conflict', candidates: [found.match], suggested: 'skip' };
}

/** An address goes to a card without a question only if nothing speaks against the card's being the person's. */
function askUnlessCertain(
  person: DoctenaPerson,
  found: Exclude<DoctenaClassification, { kind: 'unmatched' }>,
): DoctenaClassification {
  const candidates = found.kind === 'match' ? [found.match] : found.candidates;
  // Only the cards that would get the address are examined. With candidates 7 and 9 and the
  // suggestion "patient:7", doubts about 9 don't matter.
  const proposed =
    found.kind === 'match' || found.suggested === 'all'
      ? candidates
      : candidates.filter(({ patient }) => found.suggested === `patient:${patient.id}`);
  const isCertain = ({ patient, matchedBy }: DoctenaMatch) =>
    matchedBy === 'matricule' ||
    judge(person, patient) === 'same' ||
    (matchedBy === 'contactAndName' &&
      !areOfTwoPeople(person.matricule, normalizeMatricule(patient.matricule)));
  // Namesakes who were born on one day are the same for a person without a number.
  const areStrangers = proposed.some(({ patient }) =>
    proposed.some((other) =>
      areOfTwoPeople(normalizeMatricule(patient.matricule), normalizeMatricule(other.patient.matricule)),
    ),
  );
  // If the suggestion is to skip, nothing is proposed, both tests pass and the conflict is
  // returned as it came.
  return proposed.every(isCertain) && !areStrangers
    ? found
    : { kind: 'conflict', candidates, suggested: 'skip' };
}

/**
 * For a match by other means than number or contact, the card's birth date must be exactly one of
 * the person's, booked ones included. A card without a birth date fails.
 */
function isWellFounded(person: DoctenaPerson, { patient, matchedBy }: DoctenaMatch): boolean {
  const born = patientBirthDate(patient);
  const dates = [...person.birthDates, ...person.bookedBirthDates];
  return (
    matchedBy === 'matricule' || matchedBy.startsWith('contact') || (born !== null && dates.includes(born))
  );
}

/** The best that any of the birth dates says which the person gave. */
function judge(person: DoctenaPerson, card: PatientIdentity): SamePerson {
  const { matricule, surname, name } = person;
  const patient = personOf(card);
  // Holds at least one entry, if only null, so that somebody without a birth date is still
  // compared by name and number.
  const dates = [person.birthDate, ...person.birthDates, ...person.bookedBirthDates];
  const verdicts = dates.map((birthDate) =>
    compareCards({ surname, name, birthDate, matricule, noMatricule: !matricule }, patient),
  );
  return (['same', 'ask'] as const).find((verdict) => verdicts.includes(verdict)) ?? 'different';
}

/** Of several persons with one card, the one with the best reasons keeps it. The others are asked about. */
function giveCardsToOne(rows: readonly ReviewedPerson[], scope: DoctenaScope): ReviewedPerson[] {
  // Persons without a match are gathered under null, which the loop passes over.
  const claims = Map.groupBy(rows, ({ found }) => (found.kind === 'match' ? found.match.patient : null));
  const losers = new Set<ReviewedPerson>();
  for (const [card, group] of claims) {
    if (!card || group.length < 2) continue;
    // The index decides last, so the result is the same on each run.
    const [, ...others] = group.toSorted(
      (one, other) =>
        scoreOf(other, card) - scoreOf(one, card) ||
        other.person.rowCount - one.person.rowCount ||
        one.index - other.index,
    );
    for (const row of others) losers.add(row);
  }
  return rows.map((row) => {
    if (!losers.has(row) || row.found.kind !== 'match') return row;
    const { match } = row.found;
    // Each group loses all but its first, so exactly one is found.
    const winner = claims.get(match.patient)!.find((other) => !losers.has(other))!;
    // Two accounts of one person may have remained apart, and then both addresses can go to the
    // card. Numbers of two people rule that out.
    const isSuggested = scope === 'email' && !areOfTwoPeople(row.person.matricule, winner.person.matricule);
    const suggested = isSuggested ? (`patient:${match.patient.id}` as const) : 'skip';
    return { ...row, found: { kind: 'conflict', candidates: [match], suggested } };
  });
}

function scoreOf({ person, found }: ReviewedPerson, card: PatientIdentity): number {
  if (found.kind === 'match' && found.match.matchedBy === 'matricule') return 3;
  const born = patientBirthDate(card);
  if (born && person.birthDate === born) return 2;
  // A birth date that isn't the card's counts less than none. For a card born on 1980-03-04, a
  // person with that date scores 2, one without a date 1, and one born on 1980-04-03 scores 0,
  // unless the matricule gave him 3.
  return person.birthDate ? 0 : 1;
}
