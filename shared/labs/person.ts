import { addMonths, localDay } from '../dates.ts';
import { groupBy, groupsOf } from '../group-by.ts';
import {
  birthDateFromMatricule,
  isCheckedRealMatricule,
  isOnlyBirthDate,
  isPlaceholder,
} from '../patients/matricule.ts';
import { foldName, isSamePerson, type PersonName, spellingsOf } from '../patients/names.ts';
import { compareCards, type Person } from '../patients/same-person.ts';
import type { LabReport } from './report.ts';

/** Whom a report names. Null if its records don't all name one person: such a report belongs in no record. */
export function personOfReport(report: Pick<LabReport, 'matricules' | 'patient' | 'records'>): Person | null {
  const [first, ...others] = peopleOf(report.records ?? [report]);
  const { person } = first!;
  if (report.matricules.length > 1 || !others.every((other) => isOnePerson(person, other.person)))
    return null;
  return { ...person, matricule: report.matricules[0] };
}

/**
 * Sorts the records of several persons: the places of each one's. Null if that can't be told, because a record names
 * nobody, or may be either's.
 */
export function recordsByPerson({ records = [] }: Pick<LabReport, 'records'>): number[][] | null {
  const people = peopleOf(records);
  if (people.some(({ person: { matricule, name, surname } }) => !(matricule || name || surname))) return null;
  // Only those who share a number or their names can be one person. Zeros stand for everybody without a number.
  const numbered = people.filter(({ person }) => !isPlaceholder(person.matricule));
  const byNumber = groupBy(numbered, ({ person }) => person.matricule);
  const byNames = groupBy(people, ({ names }) => names);
  if ([...byNumber.values()].some((sharing) => sharing.length > MOST_NAMES)) return null;
  const alike = people.map(({ person, names }) => {
    const candidates = [...(byNumber.get(person.matricule) ?? []), ...byNames.get(names)!];
    const same = candidates.filter(({ person: other }) => {
      const hasOtherNumber = person.matricule && other.matricule && person.matricule !== other.matricule;
      return other === person || (!hasOtherNumber && isOnePerson(person, other));
    });
    return [...new Set(same)].flatMap(({ places }) => places).sort((a, b) => a - b);
  });
  const groups = groupsOf(alike, String).map(([places]) => places);
  return groups.flat().length === records.length ? groups : null;
}

/** Under one number. Each is compared with each, while everybody waits. */
const MOST_NAMES = 50;

/** The people whom records name, each with the places of his own: a history may hold thousands of one patient. */
const peopleOf = (records: readonly Pick<LabReport, 'matricules' | 'patient'>[]) =>
  groupsOf(
    records.map((record, place) => ({ person: personOfRecord(record), place })),
    ({ person }) => JSON.stringify([person.matricule, person.surname, person.name]),
  ).map((own) => ({
    person: own[0].person,
    names: namesOf(own[0].person),
    places: own.map(({ place }) => place),
  }));

const personOfRecord = ({ matricules, patient }: Pick<LabReport, 'matricules' | 'patient'>): Person => ({
  matricule: matricules[0],
  name: patient.firstName,
  surname: patient.lastName,
});

const namesOf = ({ name, surname }: Person): string => foldName(`${surname ?? ''} ${name ?? ''}`);

/** A newborn may stand under his mother's number. Without a number, the names must say it. */
function isOnePerson(one: Person, other: Person): boolean {
  if (one.matricule && other.matricule) return isOneHolder(one, other);
  const [names, otherNames] = [namesOf(one), namesOf(other)];
  return names === otherNames && (names !== '' || one.matricule === other.matricule);
}

/**
 * Whether two names under one number are one person's. It may be the mother's, her newborn's and his twin's, who often
 * share a first name, so each name of the shorter entry must stand in the longer one, at least abbreviated. "Bébé Anne"
 * isn't Anne. If the number is only a birth date, the family names must agree too.
 */
export function isOneHolder(one: Person, other: Person): boolean {
  if (compareCards(one, other) === 'different' || isNewborn(one, other) !== isNewborn(other, one))
    return false;
  // A card's number has lost the zeros that it began with.
  if ([one, other].some(({ matricule }) => isOnlyBirthDate(matricule))) return isSamePerson(one, other);
  const [names, otherNames] = [spellingsOf(one.name), spellingsOf(other.name)];
  return (
    !names.length || !otherNames.length || names.some((name) => otherNames.some((each) => holds(name, each)))
  );
}

/** Some laboratories put the word before the family name. "Sohn" may be one itself: then the other entry has it too. */
function isNewborn({ name, surname }: Person, other: Person): boolean {
  const families = foldName(`${other.surname ?? ''} ${other.maidenName ?? ''}`).split(' ');
  const own = foldName(surname).split(' ');
  const others = own.filter((word) => !families.includes(word)).join(' ');
  // "Prem Kumar" is no "Prém. Anne" if the other entry is called Prem too, and Prema is the mother of "Bébé Prema".
  const theirs = foldName(other.name).split(' ');
  const isFirstName = (word: string) => /^prema?$/.test(word) && theirs.includes(word);
  const given = foldName(name)
    .split(' ')
    .filter((word) => !isFirstName(word))
    .join(' ');
  // One by one: joined, "N'Diaye N'Deye" would read "n n".
  return [others, given].some((part) => NEWBORN.test(part));
}

/**
 * The number of "Bébé Anne" is usually his mother's. The last part of the surname is taken for the family name, also
 * "Sohn".
 */
export const isNamedAsNewborn = (person: PersonName): boolean =>
  isNewborn(person, { surname: foldName(person.surname).split(' ').at(-1) });

/**
 * The number with which a new card for a result's person begins. Empty unless it may be his own. A newborn's must have
 * the right check digits: one that was made up of his birth date may be that of all who were born on his day.
 */
export function numberForCard({ matricule, ...names }: PersonName & { matricule: string }): string {
  const isMadeUp = isPlaceholder(matricule) || isOnlyBirthDate(matricule);
  const isNewborns = isCheckedRealMatricule(matricule) && isInfant(birthDateFromMatricule(matricule));
  return isMadeUp || (isNamedAsNewborn(names) && !isNewborns) ? '' : matricule;
}

/** Born within the last twelve months: a newborn's own number says so, and his mother's doesn't. */
export const isInfant = (birthDate: string | null): boolean =>
  birthDate !== null && birthDate >= addMonths(localDay(), -12);

const NEWBORN =
  /\b(bebe|b ?b|baby|newborn|prema(turee?)?|prem(?= [a-z])|(nouveau|nv) nee?|nne?|n n|neugeb(orene[rs]?)?|saugling|enf(ant)?|kind|kand|fille|fils|garcon|tochter|sohn|mae?dchen|jumeau|jumelle|zwilling|j(?=\d))\d*\b/;

function holds(one: string, other: string): boolean {
  const [some, more] = [one.split(' '), other.split(' ')].sort((a, b) => a.length - b.length) as [
    string[],
    string[],
  ];
  return some.every((word) => more.some((each) => each.startsWith(word) || word.startsWith(each)));
}
