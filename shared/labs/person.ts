import { groupsOf } from '../group-by.ts';
import { foldName } from '../patients/names.ts';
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
  if (one.matricule && other.matricule) return compareCards(one, other) !== 'different';
  const [names, otherNames] = [one, other].map(({ name, surname }) =>
    foldName(`${surname ?? ''} ${name ?? ''}`),
  );
  return names === otherNames && (names !== '' || one.matricule === other.matricule);
}
