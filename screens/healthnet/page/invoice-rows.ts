import type { InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';
import { dayOfMoment } from '#shared/dates.ts';
import { fullName, patientNameOf } from '#shared/documents/people.ts';
import { dueReminder, memoState, sumOf } from '#shared/healthnet/memo-state.ts';
import type { HealthNetFile, HealthNetMemo, HealthNetPatient } from '#shared/healthnet/records.ts';
import type { Cents } from '#shared/money.ts';
import { dueLevels, type ReminderLevel } from '../reminder-levels.ts';

/** A fee note or a classic invoice, with what the patient owes on it. */
export interface DueRow {
  /** The kind with the id, since the two kinds number their rows apart. */
  key: string;
  kind: 'memo' | 'invoice';
  id: number;
  /** Its number as printed. */
  name: string;
  total: Cents;
  /** Nothing once it is paid or deleted. */
  due: Cents;
  /** The day of the payment, and how it was made. */
  paid: { on: string; by: string } | null;
  isDeleted: boolean;
  /** The first day that its payment may carry. */
  payableFrom: string;
  date: string;
  patientId: number;
  surname: string;
  firstName: string;
  patient: string;
  /** The reminder that is due today; 3 is the request to the court. */
  level: ReminderLevel | null;
  /** The last step that was taken, with its day. */
  reminded: [ReminderLevel, day: string] | null;
  /** An invoice that hasn't been handed to the patient yet. */
  isUnsent: boolean;
  hasAddress: boolean;
}

function lastReminder(...days: (string | null)[]): DueRow['reminded'] {
  const at = days.findLastIndex((day) => day);
  return at < 0 ? null : [(at + 1) as ReminderLevel, dayOfMoment(days[at]!)];
}

export function rowOfMemo(
  memo: HealthNetMemo,
  file: HealthNetFile | undefined,
  patient: HealthNetPatient | undefined,
  today: string,
): DueRow {
  const { due, isCollectable, payableFrom } = memoState(memo, file);
  return {
    key: `m-${memo.id}`,
    kind: 'memo',
    id: memo.id,
    name: String(memo.number),
    total: sumOf(memo.lines, 'brut'),
    due: isCollectable ? due : 0,
    paid: memo.paidAt ? { on: memo.paidAt, by: memo.paymentMethod ?? '' } : null,
    isDeleted: !!memo.deletedAt,
    payableFrom,
    date: memo.date,
    patientId: memo.patientId,
    surname: patient?.surname ?? '',
    firstName: patient?.name ?? '',
    patient: patient ? fullName(patient) : '',
    level: dueReminder(memo, file, today),
    reminded: lastReminder(memo.rappel1At, memo.rappel2At, memo.tribunalAt),
    isUnsent: false,
    hasAddress: !!(patient?.address && patient.houseNumber && patient.postalCode),
  };
}

export function rowOfInvoice(row: InvoiceHistoryRow, name: string, paidBy: string): DueRow {
  const date = dayOfMoment(row.invoice_created_at);
  const isDeleted = row.invoice_status === 'deleted';
  const paidAt = row.invoice_paid_by_patient_at_2 ?? row.invoice_paid_by_patient_at;
  return {
    key: `f-${row.invoice_id}`,
    kind: 'invoice',
    id: row.invoice_id!,
    name,
    total: row.invoice_total_amount,
    due: isDeleted ? 0 : row.invoice_due_amount,
    // After a first part payment the rest is still owed.
    paid: paidAt && !row.invoice_due_amount ? { on: dayOfMoment(paidAt), by: paidBy } : null,
    isDeleted,
    payableFrom: date,
    date,
    patientId: row.patient_id,
    surname: row.patient_surname ?? '',
    firstName: row.patient_name ?? '',
    patient: patientNameOf(row),
    level: dueLevels[row.invoice_status] ?? null,
    reminded: lastReminder(row.invoice_rappel1_at, row.invoice_rappel2_at, row.invoice_tribunal_at),
    isUnsent: !row.invoice_mail_at,
    hasAddress: !!(row.patient_address && row.patient_house_number && row.patient_postal_code),
  };
}
