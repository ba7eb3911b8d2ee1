import { type CertificateKind, certificateKinds } from '#shared/cns/certificates.ts';
import { recordKinds } from '#shared/records/kinds.ts';
import { type Database, type DoctorData, sql } from '../../core/database.ts';
import { work } from '../../core/processes/work.ts';
import { Refusal } from '../../core/refusal.ts';
import { transmissionStore } from '../../documents/documents.ts';
import { certificateArchive, keepOriginals, withoutOriginals } from './originals.ts';

const kinds = Object.keys(certificateKinds) as CertificateKind[];

const periods = {
  certTravail: sql`start_date_of_work_incapacity AS start_date, end_date_of_work_incapacity AS end_date`,
  certFamiliales: sql`start_date_of_incapacity AS start_date, end_date_of_incapacity AS end_date`,
  certMaternite: sql`estimated_due_date AS start_date, NULL AS end_date`,
};

export type SentCertificate = {
  id: number;
  type: (typeof certificateKinds)[CertificateKind]['type'];
  patient_id: number;
  patient_matricule: number | null;
  identifiant_externe_document: string;
  replaced_by_id: number | null;
} & Record<
  | 'patient_name'
  | 'patient_surname'
  | 'patient_maiden_name'
  | 'created_at'
  | 'sent_at'
  | 'cns_response'
  | 'revoked_at'
  | 'start_date'
  | 'end_date',
  string | null
>;

/** The certificates deposited at the CNS, by the day on which they were written, newest first. */
export function listSentCertificates(
  db: Database,
  from?: string | null,
  until?: string | null,
): SentCertificate[] {
  const selects = kinds.map(
    (kind) => sql`
      SELECT item.id, ${certificateKinds[kind].type} AS type, patient_id, patients.name AS patient_name,
        patients.surname AS patient_surname, patients.maiden_name AS patient_maiden_name,
        patients.matricule AS patient_matricule, item.created_at AS created_at,
        identifiant_externe_document, sent_at, cns_response, revoked_at, replaced_by_id, ${periods[kind]}
      FROM ${sql.named(recordKinds[kind].table)} AS item LEFT JOIN patients ON patients.id = patient_id
      WHERE item.deleted_at IS NULL AND identifiant_externe_document IS NOT NULL
        ${from ? sql`AND item.created_at >= ${from}` : sql.none}
        ${until ? sql`AND item.created_at <= ${`${until} 23:59:59`}` : sql.none}`,
  );
  return db.all<SentCertificate>`${sql.join(selects, ' UNION ALL ')} ORDER BY created_at DESC`;
}

/** Under which the CNS holds the certificates of a patient that it has cancelled. */
export const revokedDocumentIds = (db: Database, patientId: number): Set<string> =>
  new Set(
    kinds.flatMap((kind) =>
      db.all<{
        id: string;
      }>`SELECT identifiant_externe_document AS id FROM ${sql.named(recordKinds[kind].table)}
        WHERE patient_id = ${patientId} AND revoked_at IS NOT NULL`.map(({ id }) => id),
    ),
  );

/** Older versions kept the CNS's PDFs inside the stored answers. Lists those, without reading them. */
function legacyAnswers(db: Database) {
  return kinds.flatMap((kind) =>
    (['cns_response', 'cns_send_response'] as const).flatMap((column) => {
      const answer = sql.named(column);
      // An open send still needs its answer.
      return db.all<{ id: number; documentId: string | null; patientId: number | null }>`
        SELECT id, identifiant_externe_document AS documentId, patient_id AS patientId
        FROM ${sql.named(recordKinds[kind].table)}
        WHERE (sent_at IS NOT NULL OR cns_send_state IS NULL) AND CASE WHEN json_valid(${answer})
          THEN coalesce(json_type(${answer}, '$.pdfBase64'), json_type(${answer}, '$.signedXml')) IS NOT NULL END
      `.map((row) => ({ ...row, kind, column }));
    }),
  );
}

export const countLegacyCnsPdfs = (db: Database): number =>
  legacyAnswers(db).filter(({ documentId, patientId }) => documentId && patientId).length;

/** Moves those PDFs into the patients' files. */
export const moveLegacyCnsPdfs = (here: DoctorData) =>
  work('legacy-cns-pdfs', here.doctor, async function* () {
    const counts = { stored: 0, present: 0, none: 0 };
    const answers = legacyAnswers(here.db);
    for (const [index, { kind, column, id, documentId, patientId }] of answers.entries()) {
      yield index / answers.length;
      const store = transmissionStore(kind);
      const row = store.read(here.db, id);
      const answer = JSON.parse(row?.[column] ?? 'null');
      const archive = documentId &&
        patientId && { ...certificateArchive(kind, patientId, documentId), sentAt: row?.sent_at };
      const outcome = archive
        ? await keepOriginals(here, answer, archive).catch(unlessPatientIsGone)
        : 'none';
      if (outcome !== 'none') store.write(here, id, { [column]: JSON.stringify(withoutOriginals(answer)) });
      counts[outcome]++;
    }
    return { moved: counts.stored, alreadyInDossier: counts.present, leftInTable: counts.none };
  });

function unlessPatientIsGone(error: unknown): 'none' {
  if (error instanceof Refusal && error.code === 'patient_missing') return 'none';
  throw error;
}
