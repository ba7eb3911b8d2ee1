/*
 * Decides which patient's card an imported person belongs to. Candidates are collected from the
 * index by telephone, e-mail, number, name and birth date, and then pass through a series of tests
 * in which the first that fits gives the answer. The order of these tests therefore matters. The
 * confirmation at the end is a separate entry for cards that the caller has already chosen, and
 * gives null where it finds no proof.
 */
import { birthDatesLikelySame } from './dates.ts';
import { emailMatchesPerson, emailMentionsName } from './emails.ts';
import { type NameTokens, namesOverlap, namesSimilar, personNameTokens } from './names.ts';
import {
  evidenceOf,
  type PatientIdentity,
  type PatientMatchIndex,
  patientBirthDate,
  phoneKey,
  phoneKeysOfCard,
  variantsOf,
} from './patients.ts';
import type { PersonIndex } from './person-index.ts';
import type { DoctenaPerson } from './persons.ts';

/**
 * What ties one card to the person. Names and birth date are compared once, when the card is first
 * found; the other two flags are set by the searches that find it.
 */
export interface DoctenaCandidate {
  patient: PatientIdentity;
  matricule: boolean;
  /** Shares a telephone or an address with the person. */
  contact: boolean;
  /**
   * A variant of the card's name has the same words in the same order.
   */
  nameExact: boolean;
  nameSimilar: boolean;
  birthDate: 'same' | 'near' | 'contradiction' | 'unknown';
}

export type MatchKind =
  | 'matricule'
  | 'contactAndName'
  | 'nameAndBirthDate'
  | 'name'
  | 'contact'
  | 'nameOtherBirthDate'
  | 'birthDate';

export interface DoctenaMatch {
  patient: PatientIdentity;
  matchedBy: MatchKind;
}
export type DoctenaSuggestion = 'skip' | 'all' | `patient:${number}`;
export type DoctenaClassification =
  | { kind: 'match'; match: DoctenaMatch }
  | { kind: 'conflict'; candidates: readonly DoctenaMatch[]; suggested: DoctenaSuggestion }
  | { kind: 'unmatched' };

export const tokensOf = ({ surname, name }: DoctenaPerson): string[] => personNameTokens(surname, name);

/** Finds the patients who have anything in common with a person, in the order in which they are found. */
function collectDoctenaCandidates(
  person: DoctenaPerson,
  index: PatientMatchIndex,
  withBookedDates: boolean,
): DoctenaCandidate[] {
  const tokens = tokensOf(person);
  // The single date counts only when the list is empty.
  const own = person.birthDates.length ? person.birthDates : person.birthDate ? [person.birthDate] : [];
  const dates = [...own, ...(withBookedDates ? person.bookedBirthDates : [])];
  const candidates = new Map<PatientIdentity, DoctenaCandidate>();
  const add = (cards: readonly PatientIdentity[], found: Partial<DoctenaCandidate> = {}) => {
    for (const patient of cards) {
      // A card found by several searches stays one candidate and gathers their flags. The key is
      // the card object, so the index must give the same object each time.
      const candidate = candidates.get(patient) ?? {
        patient,
        matricule: false,
        contact: false,
        nameExact: variantsOf(patient).some((variant) => variant.join(' ') === tokens.join(' ')),
        nameSimilar: variantsOf(patient).some((variant) => namesSimilar(variant, tokens)),
        birthDate: compareBirthDate(patientBirthDate(patient), dates),
      };
      candidates.set(patient, Object.assign(candidate, found));
    }
  };
  for (const phone of person.phones) add(index.withPhone(phone), { contact: true });
  for (const email of person.emails) add(index.withEmail(email), { contact: true });
  if (person.matricule) add(index.withMatricule(person.matricule), { matricule: true });
  add(index.named(tokens.join(' ')));
  for (const date of dates) {
    const born = index.bornOn(date);
    add(born.filter((card) => variantsOf(card).some((variant) => namesSimilar(variant, tokens))));
    // With the same birth date, one shared word of three letters or more is enough. Such a card
    // may have no similar name, and is then of the kind `birthDate` if nothing else ties it.
    const long = tokens.filter((token) => token.length >= 3);
    add(
      born.filter((card) =>
        variantsOf(card).some((variant) => long.some((token) => variant.includes(token))),
      ),
    );
  }
  return [...candidates.values()];
}

/**
 * A contradiction needs dates on both sides. 1985-03-07 on the card and 1985-07-03 for the person
 * are `near`, as day and month are exchanged.
 */
function compareBirthDate(born: string | null, dates: readonly string[]): DoctenaCandidate['birthDate'] {
  if (!born || !dates.length) return 'unknown';
  if (dates.includes(born)) return 'same';
  return dates.some((date) => birthDatesLikelySame(date, born)) ? 'near' : 'contradiction';
}

const hasName = ({ nameExact, nameSimilar }: DoctenaCandidate): boolean => nameExact || nameSimilar;
const isContactOnly = (one: DoctenaCandidate): boolean => one.contact && !one.matricule && !hasName(one);

/** A telephone alone says nothing: a family shares it. */
function isPlausibleCandidate(one: DoctenaCandidate): boolean {
  // The number outweighs even a contradicting birth date.
  if (one.matricule) return true;
  if (one.birthDate === 'contradiction') return false;
  return hasName(one) || (one.contact && one.birthDate !== 'unknown');
}

/**
 * The strongest tie gives the kind. A similar name with a near birth date is `nameAndBirthDate`,
 * but `contactAndName` if a telephone is shared too.
 */
function candidateMatchKind(one: DoctenaCandidate): MatchKind {
  if (one.matricule) return 'matricule';
  if (hasName(one)) {
    if (one.birthDate === 'contradiction') return 'nameOtherBirthDate';
    if (one.contact) return 'contactAndName';
    return one.birthDate === 'unknown' ? 'name' : 'nameAndBirthDate';
  }
  return one.contact ? 'contact' : 'birthDate';
}

const matchOf = (candidate: DoctenaCandidate): DoctenaMatch => ({
  patient: candidate.patient,
  matchedBy: candidateMatchKind(candidate),
});
const match = (candidate: DoctenaCandidate): DoctenaClassification => ({
  kind: 'match',
  match: matchOf(candidate),
});
const conflict = (
  candidates: readonly DoctenaCandidate[],
  suggested: DoctenaSuggestion,
): DoctenaClassification => ({ kind: 'conflict', candidates: candidates.map(matchOf), suggested });

/** Says whose card a person has, or among whom somebody must choose. */
export function classifyDoctenaPerson(
  person: DoctenaPerson,
  index: PatientMatchIndex,
): DoctenaClassification {
  let all = collectDoctenaCandidates(person, index, false);
  // Booked dates may belong to other people, so they join in only when no candidate has the same
  // birth date without them.
  if (person.bookedBirthDates.length && !all.some(({ birthDate }) => birthDate === 'same'))
    all = collectDoctenaCandidates(person, index, true);
  if (!all.length) return { kind: 'unmatched' };
  const plausible = all.filter(isPlausibleCandidate);
  // Taken from all candidates, not just the plausible. If only contacts are plausible, the card
  // with this name must be one whose birth date contradicts.
  const exact = all.filter(({ nameExact, contact }) => nameExact && contact);
  if (exact.length === 1 && plausible.length && plausible.every(isContactOnly))
    return classifyFamily(person, exact[0]!, plausible);

  const [first] = plausible;
  if (first && plausible.length === 1) {
    const variants = variantsOf(first.patient);
    // A contact with a fitting birth date may still be somebody else in the household. It is
    // doubted if neither the name nor an address points to the card.
    const isStranger =
      isContactOnly(first) &&
      !variants.some((variant) => namesOverlap(variant, tokensOf(person))) &&
      !emailMentionsName(person.emails, variants);
    return isStranger ? conflict([first], 'skip') : match(first);
  }
  const certain = plausible.filter((one) => one.matricule || (one.birthDate === 'same' && hasName(one)));
  if (certain.length === 1) return match(certain[0]!);
  // A number also makes a card certain, so this decides only between several certain ones: the
  // card with the number beats one with the same name and birth date.
  const numbered = all.filter(({ matricule }) => matricule);
  if (numbered.length === 1) return match(numbered[0]!);
  // The implausible come last, but are still offered for the choice.
  const ordered = [...plausible, ...all.filter((one) => !plausible.includes(one))];
  // A card with the name but another birth date is never suggested alone. Of the rest, one card is
  // suggested itself and several as `all`, but a single one without the name makes it `skip`.
  const possible = ordered.filter((one) => candidateMatchKind(one) !== 'nameOtherBirthDate');
  const isSuggestable = possible.length > 0 && possible.every(hasName);
  if (!isSuggestable) return conflict(ordered, 'skip');
  return conflict(ordered, possible.length === 1 ? `patient:${possible[0]!.patient.id}` : 'all');
}

/** The name is one card's, the birth date that of others with the same telephone: a parent booked for a child. */
function classifyFamily(
  person: DoctenaPerson,
  exact: DoctenaCandidate,
  plausible: readonly DoctenaCandidate[],
): DoctenaClassification {
  const cards = [exact, ...plausible].map(({ patient }) => variantsOf(patient));
  // Words that all the cards share can't tell them apart. Between Anna Weber and Paul Weber, an
  // address has to mention Anna or Paul.
  const shared = cards[0]!
    .flat()
    .filter((token) => cards.every((variants) => variants.flat().includes(token)));
  const isMentioned = ({ patient }: DoctenaCandidate) =>
    emailMentionsName(
      person.emails,
      variantsOf(patient).map((variant): NameTokens => variant.filter((token) => !shared.includes(token))),
    );
  const mentioned = plausible.find(isMentioned);
  if (!mentioned) return match(exact);
  // The addresses speak for both, so somebody must choose.
  if (isMentioned(exact)) return conflict([exact, ...plausible], `patient:${exact.patient.id}`);
  return match(mentioned);
}

/** A second look at persons whom only their name and birth date tie to a card, before an address is added there. */
export function confirmByNameAndBirthDate(
  person: DoctenaPerson,
  cards: readonly PatientIdentity[],
  index: PatientMatchIndex,
  persons: PersonIndex,
): DoctenaClassification | null {
  const key = tokensOf(person).join(' ');
  const named = cards.filter((card) => variantsOf(card).some((variant) => variant.join(' ') === key));
  // Another card of exactly this name, outside those given, makes the name ambiguous.
  if (!named.length || index.named(key).some((card) => !named.includes(card))) return null;
  // Cards without a birth date are passed over, but two different dates end the confirmation.
  const dates = [...new Set(named.flatMap((card) => patientBirthDate(card) ?? []))];
  const [born] = dates;
  if (!born || dates.length > 1) return null;
  if (!isConfirmed(person, named, born, index, persons)) return null;
  const candidates = named.map((patient): DoctenaMatch => ({ patient, matchedBy: 'nameAndBirthDate' }));
  return named.length === 1
    ? { kind: 'match', match: candidates[0]! }
    : { kind: 'conflict', candidates, suggested: 'all' };
}

/**
 * Any single proof is enough. For a person without a birth date, only a related person of the same
 * name or a telephone can give it.
 */
function isConfirmed(
  person: DoctenaPerson,
  named: readonly PatientIdentity[],
  born: string,
  index: PatientMatchIndex,
  persons: PersonIndex,
): boolean {
  const [year, month, day] = born.split('-');
  const own = [...person.birthDates, ...person.bookedBirthDates];
  const yearOf = (date: string) => Number(date.slice(0, 4));
  // Month and day don't matter if the years are at most one apart: 1985-03-07 and 1986-11-30 pass.
  if (own.some((date) => Math.abs(yearOf(date) - Number(year)) <= 1 || date === `${year}-${day}-${month}`))
    return true;
  const related = persons.relatedTo(person);
  const relatives = named.flatMap((card) => index.relativesOf(card)).filter((card) => !named.includes(card));
  const relatedDates = [
    ...related.flatMap(({ birthDates }) => birthDates),
    ...relatives.flatMap((card) => patientBirthDate(card) ?? []),
  ];
  // The date given may be that of a relative, which explains why it differs from the card's.
  if (own.some((date) => relatedDates.some((other) => birthDatesLikelySame(date, other)))) return true;
  if (related.some((other) => tokensOf(other).join(' ') === tokensOf(person).join(' '))) return true;
  const evidence = evidenceOf(named);
  const long = {
    ...evidence,
    names: evidence.names.map((tokens) => tokens.filter((token) => token.length >= 5)),
  };
  // A fitting address counts only together with a birth date in the card's birth year or later.
  if (
    person.emails.some((email) => emailMatchesPerson(email, long)) &&
    own.some((date) => yearOf(date) >= Number(year))
  )
    return true;
  const phones = named.flatMap(phoneKeysOfCard);
  return person.phones.some((phone) => phones.some((other) => isOneDigitOff(phoneKey(phone), other)));
}

/**
 * Compares place by place. Two exchanged digits are two differences and fail, and so does a
 * missing digit, by the length.
 */
const isOneDigitOff = (one: string, other: string): boolean =>
  one.length === other.length && [...one].filter((digit, at) => digit !== other[at]).length <= 1;
