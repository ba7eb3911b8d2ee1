import type { Database } from '../../core/database.ts';

/** The patient's invoice that carries one of these identifiers of a CNS answer or fee note. */
export const findInvoiceByCnsId = (
  db: Database,
  patientId: number,
  identifiers: readonly string[],
): number | undefined =>
  db.value<number>`SELECT invoices.id FROM invoices, json_each(${JSON.stringify(identifiers)}) AS identifier
    WHERE patient_id = ${patientId} AND instr(lower(concat(data, econnector_response)), lower(identifier.value)) LIMIT 1`;
