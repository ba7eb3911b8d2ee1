import type { Invoice } from '#shared/billing/invoices/invoice.ts';
import { readInvoiceData } from '#shared/billing/invoices/invoice-data.ts';
import { type PaidInvoice, paymentsOf } from '#shared/billing/payments.ts';
import { parseJson } from '#shared/json.ts';
import { type Columns, type Database, type DoctorData, insert, sql, update } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { lastNumber, NUMBERS_ELSEWHERE, raiseLastNumber } from '../../db/numbers.ts';
import { cnsBankAccountIdOf, currentDoctorId } from '../payers/bank-accounts.ts';
import { billingSettings } from '../settings.ts';
import { withHistory } from './change-history.ts';
import { knownPatient } from './known-patient.ts';

const columns = {
  patientId: 'patient_id',
  createdAt: 'created_at',
  data: 'data',
  isPid: 'is_pid',
  patientAmount: 'patient_amount',
  cnsAmount: 'cns_amount',
  totalAmount: 'total_amount',
  paidByPatientAt: 'paid_by_patient_at',
  paymentMethod: 'payment_method',
  bankAccountId: 'bank_account_id',
  patientAmount2: 'patient_amount_2',
  paidByPatientAt2: 'paid_by_patient_at_2',
  paymentMethod2: 'payment_method_2',
  bankAccountId2: 'bank_account_id_2',
  paidByCnsAt: 'paid_by_cns_at',
  cnsBankAccountId: 'cns_bank_account_id',
  otherPayerId: 'other_payer_id',
  mailAt: 'mail_at',
  rappel1At: 'rappel1_at',
  rappel2At: 'rappel2_at',
  tribunalAt: 'tribunal_at',
  econnectorResponse: 'econnector_response',
  v2: 'v2',
  details: 'details',
  customInvoiceNumber: 'custom_invoice_number',
  deletedAt: 'deleted_at',
} as const satisfies Record<string, keyof Invoice>;

type Fields = { [Key in keyof typeof columns]: Invoice[(typeof columns)[Key]] };
type Needed = 'patientId' | 'createdAt' | 'data' | 'isPid' | 'patientAmount' | 'cnsAmount' | 'totalAmount';

/** An invoice with the number that it was printed under, and all that has happened to it since. */
export type ImportedInvoice = Pick<Fields, Needed> & Partial<Fields>;

/** What the invoices take from the doctor who receives them. It is read once for an import. */
export const importContext = (db: Database) => ({
  doctorId: currentDoctorId(db),
  invoiceNumberFormat: billingSettings(db).invoiceNumberFormat,
  cnsBankAccountId: cnsBankAccountIdOf(db),
});

/** Writes an invoice from earlier as it is, without a new number. Returns its id: the given one, or the next. */
export function insertImportedInvoice(
  { db, doctor }: DoctorData,
  invoice: ImportedInvoice,
  context: ReturnType<typeof importContext>,
  id?: number,
): number {
  knownPatient(db, invoice.patientId);
  announce('invoices', doctor);
  return insert(db, 'invoices', { ...rowOf(invoice, context), id });
}

/**
 * Writes what has changed in the other program. The invoice keeps its id, which may be its number, and teeth that this
 * import doesn't bring. Returns false if nothing has changed.
 */
export function replaceImportedInvoice(
  { db, doctor }: DoctorData,
  id: number,
  invoice: ImportedInvoice,
  context: ReturnType<typeof importContext>,
): boolean {
  const stored = db.get<Columns>`SELECT * FROM invoices WHERE id = ${id}`!;
  const data = addTeeth(invoice.data, stored.data as string)?.data ?? invoice.data;
  const row = rowOf({ ...invoice, data }, context);
  if (Object.entries(row).every(([column, value]) => (value ?? null) === stored[column])) return false;
  update(db, 'invoices', id, row);
  announce('invoices', doctor);
  return true;
}

/** Whether the other program has received more for this invoice, or has cancelled it, and nobody has noted that here. */
export function isSettledElsewhere(
  db: Database,
  id: number,
  invoice: Omit<ImportedInvoice, 'patientId'>,
): boolean {
  const stored = db.get<Invoice>`SELECT * FROM invoices WHERE id = ${id}`!;
  if (stored.deleted_at) return false;
  const there = {
    patient_amount: invoice.patientAmount,
    paid_by_patient_at: invoice.paidByPatientAt ?? null,
    patient_amount_2: invoice.patientAmount2 ?? null,
    paid_by_patient_at_2: invoice.paidByPatientAt2 ?? null,
    cns_amount: invoice.cnsAmount,
    paid_by_cns_at: invoice.paidByCnsAt ?? null,
  };
  const received = (one: PaidInvoice) => paymentsOf(one).reduce((sum, { amount }) => sum + amount, 0);
  return !!invoice.deletedAt || received(there) > received(stored);
}

const rowOf = (invoice: ImportedInvoice, context: ReturnType<typeof importContext>): Columns => ({
  ...Object.fromEntries(
    Object.entries(columns).map(([key, column]) => [column, invoice[key as keyof Fields]]),
  ),
  doctor_id: context.doctorId,
  invoice_number_format: context.invoiceNumberFormat,
  cns_bank_account_id: invoice.isPid ? (invoice.cnsBankAccountId ?? context.cnsBankAccountId) : null,
  v2: invoice.v2 ?? 0,
});

/** So many ids stay free beside a block of imported invoices. */
const SPARE_IDS = 1000;

/**
 * Finds unused ids for that many imported invoices, so that the practice's own numbers go on where they are. Only a gap
 * between two invoices counts, above `NUMBERS_ELSEWHERE`: others may have been printed on invoices that are gone.
 */
export function findFreeInvoiceIdRange(db: Database, count: number): number | null {
  if (count <= 0) return null;
  const first = db.value<number>`
    SELECT id + 1 FROM (SELECT id, lead(id) OVER (ORDER BY id) AS next FROM invoices)
    WHERE next - id - 1 >= ${count + SPARE_IDS} AND id >= ${lastNumber(db, NUMBERS_ELSEWHERE)}
    ORDER BY next - id DESC, id DESC LIMIT 1`;
  return first ?? null;
}

/** Sets the number of the next new invoice. Returns false where a later one exists, or was given before. */
export function setNextInvoiceId(db: Database, next: number): boolean {
  if (!Number.isFinite(next) || next <= 1 || lastNumber(db, 'invoices') >= Math.floor(next)) return false;
  raiseLastNumber(db, 'invoices', Math.floor(next) - 1);
  return true;
}

/**
 * Fills the teeth that an earlier import left out into the lines of the same acts. An invoice whose acts were edited since
 * stays. Returns the number of lines filled.
 */
export function fillImportedInvoiceTeeth({ db, doctor }: DoctorData, id: number, incoming: string): number {
  const filled = addTeeth(db.value<string>`SELECT data FROM invoices WHERE id = ${id}`, incoming);
  if (!filled) return 0;
  const { data, before, after } = filled;
  db.run`UPDATE invoices SET data = ${data}, updated_at = datetime('now'),
      ${withHistory('dent', sql`${before}`, sql`${after}`)}
    WHERE id = ${id}`;
  announce('invoices', doctor);
  return filled.lines;
}

/** Fills the teeth that an invoice's acts lack from another state of the same acts. Null where there is nothing to fill. */
function addTeeth(stored: string | null | undefined, other: string) {
  const known = readInvoiceData(stored)?.lines ?? [];
  const lines = readInvoiceData(other)?.lines ?? [];
  if (known.length !== lines.length || known.some(({ code }, index) => code !== lines[index]!.code))
    return null;
  const filled = known.flatMap(({ dent }, index) => (!dent && lines[index]!.dent ? [index] : []));
  if (!filled.length) return null;
  const data = parseJson(stored) as Line[] | { codesCNS: Line[] };
  const target = Array.isArray(data) ? data : data.codesCNS;
  const teethOf = () => target.map(({ dent }) => dent ?? '').join(', ');
  const before = teethOf();
  for (const index of filled) if (target[index]) target[index].dent = lines[index]!.dent;
  return { data: JSON.stringify(data), before, after: teethOf(), lines: filled.length };
}

interface Line {
  dent?: string | null;
}
