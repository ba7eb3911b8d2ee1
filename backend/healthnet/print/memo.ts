/*
 * Prints a memo in one of two ways. The memo itself gets a sheet of its own, built from its lines,
 * the patient, the receiver and the practice. Reminders and the court paper come from the billing
 * module, which works on invoices, so asInvoice first gives the memo the shape of an invoice row.
 * The sheet uses that same shape to find whom to address.
 */
import { blankCodeLine } from '#shared/billing/act-line.ts';
import { writeClassicData } from '#shared/billing/invoices/invoice-data.ts';
import { printedDay } from '#shared/dates.ts';
import { buildMemoireSheet } from '#shared/documents/healthnet/memoire-sheet.ts';
import { patientAccount } from '#shared/documents/healthnet/patient-account.ts';
import { addressLines } from '#shared/documents/people.ts';
import { printable } from '#shared/documents/print.ts';
import { invoiceAddressee, personOf } from '#shared/documents/printed-invoice.ts';
import { patientDue } from '#shared/healthnet/memo-state.ts';
import type { HealthNetMemo } from '#shared/healthnet/records.ts';
import { euros } from '#shared/money.ts';
import { addressInvoice, printedReminder } from '../../billing/billing.ts';
import { type Database, sql } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import { getDoctorRow } from '../../doctors/doctors.ts';
import { invoiceSignature } from '../../printing/printing.ts';
import { healthNetConfig } from '../config.ts';
import { billerCodeOf } from '../exchange/connection.ts';
import { refuseHealthNet } from '../healthnet-operation.ts';
import { queryCnsMemos } from '../records/memos.ts';

export type MemoPaper = 'memo' | 'rappel1' | 'rappel2' | 'tribunal';

/** The memo itself, or one of the practice's own letters about it. A deleted one is marked as such. */
export async function printedMemo(db: Database, id: number, paper: MemoPaper) {
  // Deleted memos are asked for explicitly, so only an id that matches no memo at all is refused.
  const [memo = refuseHealthNet('notFound')] = queryCnsMemos(db, sql`memo.id = ${id}`, { withDeleted: true });
  // The letters leave here, before the practice's details are loaded, as the billing module builds
  // them from the invoice shape alone.
  if (paper !== 'memo') return printedReminder(db, asInvoice(memo), paper);
  // The row supplies both the patient and the addressee. If it names no separate addressee, the
  // patient is the receiver.
  const row = addressInvoice(db, asInvoice(memo)) ?? refuse('patient_not_found');
  const patient = personOf(row, 'patient');
  const doctor = getDoctorRow(db) ?? refuse('no_doctor');
  const sheet = buildMemoireSheet({
    memo,
    patient,
    receiver: addressLines(invoiceAddressee(row) ?? patient),
    doctor,
    billerCode: billerCodeOf(db),
    bankDetails: patientAccount(doctor, { matricule: patient.matricule, date: printedDay(memo.date) }),
    signature: invoiceSignature(db),
    labels: healthNetConfig().labels,
  });
  return { html: printable(sheet), fileName: `Mémoire d'honoraires ${memo.number}` };
}

/** What the letters read of an invoice: the patient's part, as one line. */
function asInvoice(memo: HealthNetMemo) {
  // Every amount below derives from this one figure, so the line, the total and the patient's part
  // can't differ.
  const due = patientDue(memo);
  // One line stands for the whole memo, however many sessions it has. It borrows the code of the
  // first line, or an empty one if there are no lines.
  const line = {
    ...blankCodeLine('1'),
    code: memo.lines[0]?.code ?? '',
    desc: 'Séances de traitement',
    dateOfService: memo.date,
    tarif: euros(due),
  };
  // The id is negated, so memo 42 becomes -42 and can't be taken for invoice 42. The total equals
  // the patient's part and the CNS's part is 0, so a memo with 20 due is claimed as 20 of 20,
  // whatever the sessions cost in full. The days of payment and of the reminders are carried over
  // from the memo.
  return {
    id: -memo.id,
    patient_id: memo.patientId,
    custom_invoice_number: String(memo.number),
    created_at: memo.date,
    deleted_at: memo.deletedAt,
    data: writeClassicData([line]),
    total_amount: due,
    patient_amount: due,
    cns_amount: 0,
    is_pid: 0,
    v2: 1,
    paid_by_patient_at: memo.paidAt,
    payment_method: memo.paymentMethod,
    rappel1_at: memo.rappel1At,
    rappel2_at: memo.rappel2At,
  };
}
