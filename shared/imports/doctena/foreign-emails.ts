/*
 * Decides which of a person's e-mail addresses are really someone else's and moves them from his
 * emails to his foreignEmails, each with a reason. An address is kept if a name or birth date of
 * the person fits it, or, on a public mail domain, one of his family. What doesn't fit is judged
 * by its mailbox name and then by how many unrelated families use it. The input persons aren't
 * changed: new ones are returned in the same order.
 */
import type { DoctenaClassification } from './classify.ts';
import { tokensOf } from './classify.ts';
import {
  canonicalEmail,
  classifyEmailOwner,
  emailDomain,
  emailMatchesPerson,
  isPublicMailDomain,
  type MatchEvidence,
  normalizeEmail,
} from './emails.ts';
import { longNameTokens, personNameKey, personNameTokens, tokensNear } from './names.ts';
import {
  evidenceOf,
  type PatientIdentity,
  type PatientMatchIndex,
  PHONE_GROUP_MAX,
  phoneKey,
  phoneKeysOfCard,
} from './patients.ts';
import { PersonIndex } from './person-index.ts';
import type { DoctenaPerson } from './persons.ts';

/** An address of so many unrelated families is nobody's own. */
const SHARED_FAMILY_MIN_COUNT = 3;

/** Takes from each person the addresses of a desk, of a stranger, or of several families, and names his companions. */
export function separateForeignEmails(
  persons: readonly DoctenaPerson[],
  classifications: readonly DoctenaClassification[],
  index: PatientMatchIndex,
): DoctenaPerson[] {
  const byContact = new PersonIndex(persons);
  // Persons and classifications belong together by position, so both lists must have the same
  // order and length. The map is keyed by the person object itself, so later lookups need these
  // same objects and not copies.
  const cards = new Map(persons.map((person, at) => [person, cardsOf(classifications[at]!)]));
  const isShared = new Map<string, boolean>();
  const isOfManyFamilies = (email: string) => {
    // The canonical form is the key, so that all spellings of a mailbox share one count. It can't
    // be null here, because the caller has already dropped what is no valid address.
    const key = canonicalEmail(email)!;
    if (!isShared.has(key))
      isShared.set(key, countFamilies(byContact.withEmail(email), cards) >= SHARED_FAMILY_MIN_COUNT);
    return isShared.get(key)!;
  };
  return persons.map((person, at) => {
    const companions = [
      ...new Set(byContact.sharersOf(person).map(({ surname, name }) => personNameKey(surname, name))),
    ];
    // Companions are set even for a person without any address.
    if (!person.emails.length) return { ...person, companions };
    const classification = classifications[at]!;
    // Only a matched card adds to the person's own evidence. The candidates of a conflict may be
    // other people, so they count just in the wider evidence.
    const own = join(
      evidenceOfPerson(person),
      evidenceOf(classification.kind === 'match' ? cards.get(person)! : []),
    );
    const wide = join(own, wideEvidence(person, cards.get(person)!, byContact, index));
    const foreign = person.emails.flatMap((email) => {
      const address = normalizeEmail(email);
      // A relative's name excuses an address on a public domain, but not one at a firm: a
      // husband's mailbox at his work isn't his wife's. Text that is no valid address stays where
      // it is.
      if (!address || emailMatchesPerson(email, isPublicMailDomain(emailDomain(address)) ? wide : own))
        return [];
      // Families are counted only if the mailbox name gives no reason. On a public domain it never
      // does, so "shared" is the one reason possible there.
      const reason = classifyEmailOwner(email) ?? (isOfManyFamilies(email) ? ('shared' as const) : null);
      return reason ? [{ email, reason }] : [];
    });
    const taken = new Set(foreign.map(({ email }) => email));
    return {
      ...person,
      companions,
      emails: person.emails.filter((email) => !taken.has(email)),
      foreignEmails: [...person.foreignEmails, ...foreign],
    };
  });
}

const cardsOf = (classification: DoctenaClassification): PatientIdentity[] => {
  if (classification.kind === 'match') return [classification.match.patient];
  return classification.kind === 'conflict' ? classification.candidates.map(({ patient }) => patient) : [];
};

export const evidenceOfPerson = (person: DoctenaPerson): MatchEvidence => ({
  names: [tokensOf(person), ...person.nameVariants.map((variant) => personNameTokens(variant))],
  birthDates: [...person.birthDates, ...person.bookedBirthDates],
});

const join = (...all: readonly MatchEvidence[]): MatchEvidence => ({
  names: all.flatMap(({ names }) => names),
  birthDates: all.flatMap(({ birthDates }) => birthDates),
});

/** Whoever shares the person's telephone, and the families of his cards: a mother's address is good for her child. */
function wideEvidence(
  person: DoctenaPerson,
  cards: readonly PatientIdentity[],
  persons: PersonIndex,
  index: PatientMatchIndex,
): MatchEvidence {
  const keys = person.phones.map(phoneKey).filter(Boolean);
  // A group above the limit is dropped whole, not cut: eight people count as a family, nine give
  // no evidence at all.
  const ofFamily = <Item>(group: readonly Item[]) => (group.length <= PHONE_GROUP_MAX ? group : []);
  return join(
    ...keys.flatMap((key) => ofFamily(persons.withPhone(key)).map(evidenceOfPerson)),
    evidenceOf(keys.flatMap((key) => ofFamily(index.withPhone(key)))),
    evidenceOf(cards.flatMap((card) => index.relativesOf(card))),
  );
}

/**
 * Surnames stand apart because a tie needs at least one of them. The names hold the surnames too,
 * along with the first names.
 */
interface Ties {
  phones: Set<string>;
  surnames: string[];
  names: string[];
}

/** The groups of persons who have a telephone or a name in common. */
function countFamilies(
  users: readonly DoctenaPerson[],
  cards: ReadonlyMap<DoctenaPerson, readonly PatientIdentity[]>,
): number {
  const families: Ties[][] = [];
  for (const user of users) {
    const ties = tiesOf(user, cards.get(user)!);
    // A user may tie several families together, and they then become one. With A on one telephone,
    // B on another and C on both, A and B start as two families, and C leaves a single one.
    const own = families.filter((family) => family.some((other) => areTied(ties, other)));
    for (const family of own) families.splice(families.indexOf(family), 1);
    families.push([ties, ...own.flat()]);
  }
  return families.length;
}

function tiesOf(person: DoctenaPerson, cards: readonly PatientIdentity[]): Ties {
  // Words under four letters are left out, so a person with a short surname may be tied by
  // telephone alone. Of each name variant the first word is taken as the surname.
  const surnames = longNameTokens(
    person.surname,
    ...person.nameVariants.map((variant) => variant.split(' ', 1)[0]),
    ...cards.flatMap(({ surname, maiden_name }) => [surname, maiden_name]),
  );
  return {
    phones: new Set([...person.phones.map(phoneKey), ...cards.flatMap(phoneKeysOfCard)].filter(Boolean)),
    surnames,
    names: [...surnames, ...longNameTokens(person.name, ...cards.map(({ name }) => name))],
  };
}

/**
 * Compared in both directions, since one person's surname may stand among the other's first names.
 * A first name in common is no tie: two unrelated Annas remain two families.
 */
const areTied = (one: Ties, other: Ties): boolean =>
  [...one.phones].some((phone) => other.phones.has(phone)) ||
  one.surnames.some((name) => other.names.some((each) => tokensNear(name, each))) ||
  other.surnames.some((name) => one.names.some((each) => tokensNear(name, each)));
