import { isOneHolder, personOfReport } from '#shared/labs/person.ts';
import { foldName } from '#shared/patients/names.ts';
import { personOf } from '#shared/patients/same-person.ts';
import type { DoctorData } from '../../core/database.ts';
import type { resolveStoredFile } from '../../files/files.ts';
import { cardOfMatricule, findPatientIdsByFullName } from '../../patients/patients.ts';
import { storedLabReport } from '../reports.ts';
import type { Metadata } from './delivery.ts';

type FiledXml = Parameters<typeof resolveStoredFile>[1] & {
  patientId: number | null;
  isPatientChosen: number | null;
};

/**
 * A laboratory may spell a first name in another way than the card that has the number. Returns that card if somebody has
 * filed a result of this number and first name there, and all later ones are there too. Earlier versions went by the number
 * alone, so a newborn's results may be with his mother without anybody's choice. Not if another card bears the name, which
 * may be the newborn's.
 */
export async function cardOfLastResult(
  { db, doctor }: DoctorData,
  { matricule, patient }: Metadata,
): Promise<number | null> {
  const card = matricule && patient?.name ? cardOfMatricule(db, matricule) : undefined;
  if (!card || isOneHolder(personOf(card), patient!)) return null;
  const name = patient!.name!;
  const surnames = [patient!.surname, card.surname, card.maiden_name].filter(Boolean);
  const namesakes = surnames.flatMap((surname) => findPatientIdsByFullName(db, `${surname} ${name}`));
  if (namesakes.some((id) => id !== card.id)) return null;
  const stored = db.all<FiledXml>`
    SELECT id, uuid, type, patient_id AS patientId, (SELECT regibox_patient_chosen FROM files AS root
        WHERE root.id = coalesce(files.parent_id, files.id)) AS isPatientChosen
    FROM files WHERE source = 'regibox' AND type = 'xml'
      AND (regibox_person = ${matricule} OR regibox_person LIKE ${`${matricule} %`})
    ORDER BY id DESC`;
  for (const row of stored) {
    const report = await storedLabReport(doctor, row);
    const named = report && personOfReport(report)?.name;
    if (!named || foldName(named) !== foldName(name)) continue;
    if (row.patientId !== card.id) return null;
    if (row.isPatientChosen) return card.id;
  }
  return null;
}
