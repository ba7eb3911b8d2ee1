import { groupsOf } from '../group-by.ts';
import { foldName, spellingsOf } from '../patients/names.ts';
import { compareCards, type Person } from '../patients/same-person.ts';
import type { LabReport } from './report.ts';

/** Whom a report names. Null if its records don't all name one person: such a report belongs in no record. */
export function personOfReport(report: Pick<LabReport, 'matricules' | 'patient' | 'records'>): Person | null {
  const [person, ...others] = (report.records ?? [report]).map(personOfRecord);
  if (report.matricules.length > 1 || !others.every((other) => isOnePerson(person!, other))) return null;
  return { ...person, matricule: report.matricules[0] };
}

/**
 * Sorts the records of several persons: the places of each one's. Null if that can't be told, because a record names
 * nobody, or may be either's.
 */
export function recordsByPerson({ records = [] }: Pick<LabReport, 'records'>): number[][] | null {
  const people = records.map(personOfRecord);
  if (people.some(({ matricule, name, surname }) => !(matricule || name || surname))) return null;
  const alike = people.map((one) =>
    people.flatMap((other, place) => {
      const hasOtherNumber = one.matricule && other.matricule && one.matricule !== other.matricule;
      return !hasOtherNumber && isOnePerson(one, other) ? place : [];
    }),
  );
  const groups = groupsOf(alike, String).map(([places]) => places);
  return groups.flat().length === people.length ? groups : null;
}

const personOfRecord = ({ matricules, patient }: Pick<LabReport, 'matricules' | 'patient'>): Person => ({
  matricule: matricules[0],
  name: patient.firstName,
  surname: patient.lastName,
});

/** A newborn may stand under his mother's number. Without a number, the names must say it. */
function isOnePerson(one: Person, other: Person): boolean {
  if (one.matricule && other.matricule) return isOneHolder(one, other);
  const [names, otherNames] = [one, other].map(({ name, surname }) =>
    foldName(`${surname ?? ''} ${name ?? ''}`),
  );
  return names === otherNames && (names !== '' || one.matricule === other.matricule);
}

/**
 * Whether two names under one number are one person's. It may be the mother's, her newborn's and his twin's, who often
 * share a first name, so each name of the shorter entry must stand in the longer one, at least abbreviated.
 */
export function isOneHolder(one: Person, other: Person): boolean {
  if (compareCards(one, other) === 'different') return false;
  const [names, otherNames] = [spellingsOf(one.name), spellingsOf(other.name)];
  return (
    !names.length || !otherNames.length || names.some((name) => otherNames.some((each) => holds(name, each)))
  );
}

function holds(one: string, other: string): boolean {
  const [some, more] = [one.split(' '), other.split(' ')].sort((a, b) => a.length - b.length) as [
    string[],
    string[],
  ];
  return some.every((word) => more.some((each) => each.startsWith(word) || word.startsWith(each)));
}
