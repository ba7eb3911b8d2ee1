import { shownIdentity } from '#shared/patients/card.ts';
import { type Database, sql } from '../db/database.ts';
import { cardColumns, cardOf, type PatientRow } from './card.ts';
import { searchRow } from './search.ts';

interface CountedCard extends PatientRow {
  prescriptionsCount: number;
  consultationsCount: number;
  payerOrganizations: string | null;
}

/** Every live card, the newest first, with what the record holds of it. */
export function listPatientsWithCounts(db: Database) {
  return db.all<CountedCard>`
    SELECT patients.*, coalesce(prescriptions.count, 0) AS prescriptionsCount,
      coalesce(consultations.count, 0) AS consultationsCount, payers.names AS payerOrganizations
    FROM patients
    LEFT JOIN (SELECT patient_id, count(*) AS count FROM texts GROUP BY patient_id) AS prescriptions
      ON prescriptions.patient_id = patients.id
    LEFT JOIN (SELECT patient_id, count(*) AS count FROM consultation_data
      WHERE deleted_at IS NULL GROUP BY patient_id) AS consultations ON consultations.patient_id = patients.id
    LEFT JOIN (SELECT patient_id, group_concat(name, ', ' ORDER BY position, link.id) AS names
      FROM patient_payer_organizations AS link JOIN payer_organizations ON payer_organizations.id = organization_id
      GROUP BY patient_id) AS payers ON payers.patient_id = patients.id
    WHERE patients.deleted_at IS NULL ORDER BY patients.id DESC`.map((card) => {
    const { updatedAt: updated_at, ...row } = searchRow(card);
    const { prescriptionsCount, consultationsCount, payerOrganizations } = card;
    return { ...row, updated_at, prescriptionsCount, consultationsCount, payerOrganizations };
  });
}

interface UnpaidInvoice {
  id: number;
  createdAt: string;
  patientAmount: number;
  totalAmount: number;
  data: string;
}

/** These cards, each with the classic invoices that the patient still owes, the newest first. */
export function getPatientsWithUnpaidInvoices(db: Database, ids: readonly number[]) {
  const unpaid = db.all<UnpaidInvoice & { patientId: number }>`
    SELECT patient_id AS patientId, id, created_at AS createdAt, patient_amount AS patientAmount,
      total_amount AS totalAmount, data
    FROM invoices
    WHERE patient_id IN ${sql.list(ids)} AND is_pid = 0 AND deleted_at IS NULL AND fully_deleted_at IS NULL
      AND NOT (paid_by_patient_at IS NOT NULL AND total_amount = patient_amount)
      AND NOT (paid_by_patient_at_2 IS NOT NULL AND total_amount = patient_amount + coalesce(patient_amount_2, 0))
    ORDER BY created_at DESC`;
  return db.all<PatientRow>`SELECT ${cardColumns} FROM patients WHERE id IN ${sql.list(ids)}`.map((card) => {
    const unpaidInvoices = unpaid.flatMap(({ patientId, ...invoice }) =>
      patientId === card.id ? invoice : [],
    );
    return {
      id: card.id,
      matricule: String(card.matricule),
      ...cardOf(card),
      backendPatientId: card.backend_patient_id,
      ...(unpaidInvoices.length ? { unpaidInvoices } : {}),
    };
  });
}

/** Names and birth dates of these cards, removed ones included, for lists that only know the ids. */
export function getPatientsByIds(db: Database, ids: readonly number[]) {
  return db.all<PatientRow>`SELECT ${cardColumns} FROM patients WHERE id IN ${sql.list(ids)}`.map((card) => ({
    id: card.id,
    name: card.name,
    maiden_name: card.maiden_name,
    surname: card.surname,
    matricule: card.matricule,
    backend_patient_id: card.backend_patient_id,
    birth_date: shownIdentity(card).birth_date,
  }));
}
