import type { Hooks } from '../../core/data/hooks.ts';
import { type Database, type DoctorData, sql } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { refuse } from '../../core/refusal.ts';
import { isSendRunning, type Send, type SendStore } from './send-once.ts';

/**
 * A payment is named by its request key, a memoire by its invoice's id, and a validation without an invoice by its
 * simulation's id. Certificates have columns of their own. A withdrawal is named by the document that it withdraws.
 */
export type SendKind = 'payment' | 'memoire' | 'validation' | 'withdrawal';

/** The store of one send in the table `cns_sends`. */
export function storedSend<Payload, Answer>(
  { doctor, db }: DoctorData,
  kind: SendKind,
  subject: string,
  patientId: number,
): SendStore<Payload, Answer> {
  return {
    key: `${kind} ${subject}`,
    read() {
      const row = db.get<Row>`SELECT * FROM cns_sends WHERE kind = ${kind} AND subject = ${subject}`;
      return row ? sendOf(row) : null;
    },
    write(send) {
      if (send) {
        db.run`
          INSERT INTO cns_sends (kind, subject, patient_id, state, request_id, document_id, payload, answer, sent_at)
          VALUES (${kind}, ${subject}, ${patientId}, ${send.state}, ${send.requestId}, ${send.documentId},
            ${JSON.stringify(send.payload)}, ${JSON.stringify(send.answer)}, ${send.sentAt})
          ON CONFLICT DO UPDATE SET state = excluded.state, answer = excluded.answer, sent_at = excluded.sent_at`;
      } else db.run`DELETE FROM cns_sends WHERE kind = ${kind} AND subject = ${subject}`;
      announce('cns-sends', doctor);
    },
  };
}

/** The sends that wait for the user or for their completion, oldest first. Running ones are left out. */
export function listOpenSends<Payload, Answer>(owner: DoctorData, kind: SendKind) {
  return owner.db
    .all<Row>`SELECT * FROM cns_sends WHERE kind = ${kind} AND state <> 'complete' ORDER BY sent_at`
    .filter(({ subject }) => !isSendRunning(owner, `${kind} ${subject}`))
    .map((row) => ({ ...sendOf<Payload, Answer>(row), subject: row.subject, patientId: row.patient_id }));
}

/** Vetoes a change to invoices whose memoire may have reached the CNS. */
export function refuseOpenDeposits(db: Database, { invoiceIds, by }: Hooks['invoices-changing']): void {
  if (by === 'payment') return;
  const invoiceId = db.value<number>`
    SELECT CAST(subject AS INTEGER) AS id FROM cns_sends
    WHERE kind = 'memoire' AND state <> 'complete' AND id IN ${sql.list(invoiceIds)}`;
  if (invoiceId) refuse('cns_deposit_open', { invoiceId });
}

interface Row {
  subject: string;
  patient_id: number;
  state: Send<unknown, unknown>['state'];
  request_id: string;
  document_id: string;
  payload: string;
  answer: string;
  sent_at: string;
}

const sendOf = <Payload, Answer>(row: Row): Send<Payload, Answer> => ({
  state: row.state,
  requestId: row.request_id,
  documentId: row.document_id,
  payload: JSON.parse(row.payload),
  answer: JSON.parse(row.answer),
  sentAt: row.sent_at,
});
