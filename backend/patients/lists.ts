import { type Database, type Sql, sql } from '../db/database.ts';
import { cardAsJson, cardColumns, cardOf, type PatientRow } from './card.ts';
import { searchRow } from './search.ts';

/** Every live card, the newest first, with what the record holds of it. */
export function listPatientsWithCounts(db: Database) {
  const cards = db.value<string>`SELECT json_group_array(${cardAsJson}) FROM patients
    WHERE deleted_at IS NULL`!;
  const prescriptions = perPatient<number>(
    db,
    sql`SELECT patient_id, count(*) AS value FROM texts GROUP BY patient_id`,
  );
  const consultations = perPatient<number>(
    db,
    sql`SELECT patient_id, count(*) AS value FROM consultation_data WHERE deleted_at IS NULL GROUP BY patient_id`,
  );
  const payers = perPatient<string>(
    db,
    sql`SELECT patient_id, group_concat(name, ', ' ORDER BY position, link.id) AS value
      FROM patient_payer_organizations AS link JOIN payer_organizations ON payer_organizations.id = organization_id
      GROUP BY patient_id`,
  );
  const newestFirst = (JSON.parse(cards) as PatientRow[]).reverse();
  return newestFirst.map((card) =>
    Object.assign(searchRow(card), {
      updated_at: card.updated_at,
      prescriptionsCount: prescriptions.get(card.id) ?? 0,
      consultationsCount: consultations.get(card.id) ?? 0,
      payerOrganizations: payers.get(card.id) ?? null,
    }),
  );
}

function perPatient<Value>(db: Database, query: Sql): Map<number, Value> {
  const rows = db.all<{ patient_id: number; value: Value }>`${query}`;
  return new Map(rows.map(({ patient_id, value }) => [patient_id, value]));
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

/** These cards, removed ones included, for lists that only know the ids. */
export function getPatientsByIds(db: Database, ids: readonly number[]) {
  return db.all<PatientRow>`SELECT ${cardColumns} FROM patients WHERE id IN ${sql.list(ids)}`.map((card) => ({
    ...searchRow(card),
    backend_patient_id: card.backend_patient_id,
  }));
}

/** Where patients live in Luxembourg, which spares typing the next one's address. */
export function listKnownAddresses(db: Database): string[] {
  return db.all<{ known: string }>`
    SELECT concat_ws(', ', trim(city), trim(postal_code), trim(address)) AS known, count(*) AS patients
    FROM patients
    WHERE country LIKE 'lux%' AND city <> '' AND postal_code <> '' AND address <> ''
      AND instr(city || postal_code || address, ',') = 0
    GROUP BY known ORDER BY patients DESC`.map(({ known }) => known);
}
