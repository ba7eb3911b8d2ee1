import { heldDoctors } from '../../core/data/installation.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import type { StagedExport } from '../staging/staging.ts';
import type { ImportRequest } from './request.ts';

/** Counts the surveyed records that an earlier import has brought: the run passes them over. */
export function* countKnown(
  { db: staged, source }: StagedExport,
  { doctors, mode }: ImportRequest,
): Generator<undefined, number> {
  let known = 0;
  for (const [index, { doctor }] of doctors.entries()) {
    if (mode === 'replace' || !heldDoctors().includes(doctor)) continue;
    const people = databaseOf(doctor).all<{ reference: string; identities: string }>`
      SELECT person AS reference, json_group_array(id) AS identities FROM import_identities
      WHERE source = ${source.key} AND patient_id IN (SELECT id FROM patients) GROUP BY person`;
    for (const { reference, identities } of people) {
      yield;
      const references = databaseOf(doctor).value<string>`SELECT json_group_array(DISTINCT reference)
        FROM import_references WHERE identity_id IN (SELECT value FROM json_each(${identities}))`;
      known += staged.value<number>`SELECT count(*) FROM own_references
        WHERE person = (SELECT id FROM own_people WHERE doctor = ${index} AND person ->> 'reference' = ${reference})
          AND reference IN (SELECT value FROM json_each(${references}))`!;
    }
  }
  return known;
}
