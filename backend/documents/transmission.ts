/*
 * Gives the queries on a certificate's transmission for one kind of document, whose table is
 * looked up in recordKinds. Reading goes straight to that table, while writing goes through the
 * patient store's update, which needs the doctor's data and not just the database.
 */
import type { DocumentKind } from '#shared/documents/kinds/kinds.ts';
import type { Transmission } from '#shared/documents/pages/row-of.ts';
import { recordKinds } from '#shared/records/kinds.ts';
import { type Database, type DoctorData, sql } from '../core/database.ts';
import { patientStore } from '../record/record.ts';

type TransmissionColumns = { cns_send_state: Transmission['cns_send_status'] } & Record<
  | 'identifiant_externe_document'
  | 'sent_at'
  | 'cns_response'
  | `cns_send_${'request_id' | 'document_id' | 'payload' | 'response' | 'sent_at'}`,
  string | null
>;

/** The columns in which a certificate's transmission to the CNS is recorded. */
export function transmissionStore(kind: DocumentKind) {
  const { table } = recordKinds[kind];
  const rows = patientStore(table);
  // A deleted certificate is still returned by read, but is left out by idOfRequest and sending.
  // Changes are partial: write passes on just the columns it is given.
  return {
    read: (db: Database, id: number) =>
      db.get<
        TransmissionColumns & { patient_id: number }
      >`SELECT * FROM ${sql.named(table)} WHERE id = ${id}`,
    idOfRequest: (db: Database, requestId: string) =>
      db.value<number>`
        SELECT id FROM ${sql.named(table)} WHERE cns_send_request_id = ${requestId} AND deleted_at IS NULL`,
    /** The certificates whose send has no outcome yet. */
    sending: (db: Database) =>
      db.all<{ id: number }>`
        SELECT id FROM ${sql.named(table)} WHERE cns_send_state = 'sending' AND deleted_at IS NULL`,
    write: (here: DoctorData, id: number, columns: Partial<TransmissionColumns>): void =>
      void rows.update(here, id, columns),
  };
}
