import { isOneHolder, personOfReport } from '#shared/labs/person.ts';
import type { PatientCard } from '../patients/patients.ts';

/**
 * Whose a laboratory's report is that only its number gives to somebody. A newborn's often bears his mother's, and so may
 * his card, with the birth date that follows from it: then the names tell. Null if it may be none of these people's.
 */
export async function ownerOfReport(
  xml: string | Uint8Array | null | undefined,
  people: readonly { reference: string; card: PatientCard }[],
): Promise<string | null> {
  const { readLabReport } = await import('#shared/labs/report.ts');
  const report = xml ? readLabReport(xml) : null;
  const person = report && personOfReport(report);
  // It names several.
  if (report && !person) return null;
  const named = people.filter(({ card: { name, surname, maidenName } }) =>
    person?.name && name
      ? isOneHolder({ name: person.name, surname: person.surname }, { name, surname, maidenName })
      : people.length === 1,
  );
  return named.length === 1 ? named[0]!.reference : null;
}
