import { isOneHolder, personOfReport } from '#shared/labs/person.ts';
import { foldName } from '#shared/patients/names.ts';
import type { DoctorData } from '../../core/database.ts';
import type { resolveStoredFile } from '../../files/files.ts';
import { storedLabReport } from '../reports.ts';
import type { Metadata } from './delivery.ts';

type StoredXml = Parameters<typeof resolveStoredFile>[1] & { person: string };

/**
 * Whom a delivery names, as its rows keep it. A newborn's result often bears his mother's number, and so does his twin's,
 * also within one request: whoever comes second gets his name beside the number, so that none replaces another's.
 */
export async function personInRequest(
  { db, doctor }: DoctorData,
  { matricule, reference, patient, person }: Metadata,
): Promise<string> {
  if (!matricule || !reference || !patient?.name) return person;
  const stored = db.all<StoredXml>`SELECT id, uuid, type, regibox_person AS person FROM files
    WHERE source = 'regibox' AND type = 'xml' AND regibox_reference = ${reference}
      AND (regibox_person = ${matricule} OR regibox_person LIKE ${`${matricule} %`}) ORDER BY id`;
  let own = person;
  for (const row of stored) {
    const report = await storedLabReport(doctor, row);
    const holder = report && personOfReport(report);
    if (holder && isOneHolder(holder, patient)) return row.person;
    if (holder && row.person === matricule) own = `${matricule} ${foldName(patient.name)}`;
  }
  return own;
}
