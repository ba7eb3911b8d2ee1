import { foldName } from '../patients/names.ts';
import { compareCards, type Person } from '../patients/same-person.ts';
import type { LabReport } from './report.ts';

/** Whom a report names. Null if its records don't all name one person: such a report belongs in no record. */
export function personOfReport(report: LabReport): Person | null {
  const [person, ...others] = (report.records ?? [report]).map(personOfRecord);
  if (report.matricules.length > 1 || !others.every((other) => isOnePerson(person!, other))) return null;
  return { ...person, matricule: report.matricules[0] };
}

const personOfRecord = ({ matricules, patient }: LabReport): Person => ({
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
