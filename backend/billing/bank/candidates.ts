import {
  matchBankPayments,
  type PayerNames,
  type ReconciliationCandidate,
} from '#shared/billing/bank/matching.ts';
import type { Invoice } from '#shared/billing/invoices/invoice.ts';
import type { NumberedInvoice } from '#shared/billing/invoices/invoice-number.ts';
import { invoiceBalance, type PaidInvoice, type PaymentPart, paymentsOf } from '#shared/billing/payments.ts';
import { addDays, localDay } from '#shared/dates.ts';
import { groupBy } from '#shared/group-by.ts';
import { fold, searchWords } from '#shared/text.ts';
import { type Database, type Sql, sql } from '../../core/database.ts';
import { noteDebts } from '../accounts/fee-notes.ts';
import { invoicesWithin, isCounted, ofPatient } from '../accounts/period.ts';
import { historyFilter } from '../history/history-filter.ts';
import { historyKinds } from '../history/history-kinds.ts';
import { invoiceNumbers } from '../invoices/invoice-number.ts';
import { getInvoiceAddressees } from '../print/invoice-document.ts';

const { invoice: invoices } = historyKinds;

/** How far back a transfer is recognised as being for an invoice that is paid. */
const PAID_DAYS = 366;

export function matchStatement(
  db: Database,
  transfers: Parameters<typeof matchBankPayments>[0],
  notes: readonly ReconciliationCandidate[] = [],
) {
  const ids = sql`(SELECT id FROM invoices AS item WHERE ${invoices.isOpen!} AND ${isCounted}
    UNION ALL SELECT id FROM ${invoicesWithin(paidSince())})`;
  return matchBankPayments(transfers, addressed(db, [...candidatesAmong(db, ids), ...notes]));
}

/** Adds who gets their paper in the patients' place, and so pays. */
function addressed(db: Database, candidates: ReconciliationCandidate[]): ReconciliationCandidate[] {
  const addressees = getInvoiceAddressees(db, [...new Set(candidates.map(({ patientId }) => patientId))]);
  const guardians = new Map(
    db.all<PayerNames & { id: number }>`
      SELECT id, coalesce(surname, '') AS surname, coalesce(maiden_name, '') AS maidenName,
        coalesce(name, '') AS firstName
      FROM patients WHERE id IN ${sql.list(addressees.flatMap(({ guardianId }) => guardianId ?? []))}`.map(
      (guardian) => [guardian.id, guardian],
    ),
  );
  const organizations = new Map(
    db.all<{ id: number; name: string }>`SELECT id, name FROM payer_organizations`.map(({ id, name }) => [
      id,
      name,
    ]),
  );
  const ofPatients = new Map(
    addressees.map(({ patientId, guardianId, payerOrganizationId }) => [
      patientId,
      organizations.get(payerOrganizationId ?? 0) ?? guardians.get(guardianId ?? 0),
    ]),
  );
  return candidates.map((candidate) => ({ ...candidate, addressee: ofPatients.get(candidate.patientId) }));
}

export const paidSince = (): string => addDays(localDay(), -PAID_DAYS);

/** The open classic invoices for a name or a number, to match a transfer by hand. */
export function searchCandidates(db: Database, typed: string): ReconciliationCandidate[] {
  const ids = sql`(SELECT item.id FROM ${invoices.searched}
    WHERE ${invoices.isOpen!} AND item.is_pid = 0 AND ${invoices.columns.invoice_due_amount} > 0
      AND ${historyFilter(invoices, { filters: [{ id: 'text', value: typed }] })}
    ORDER BY item.created_at DESC LIMIT 50)`;
  const words = searchWords(typed);
  const isMeant = ({ number, surname, maidenName, firstName }: ReconciliationCandidate) => {
    const text = fold([number, surname, maidenName, firstName].join(' '));
    return words.every((word) => text.includes(word));
  };
  return [...noteDebts(db, localDay()).filter(isMeant), ...candidatesAmong(db, ids)]
    .filter(({ paidAt }) => !paidAt)
    .reverse();
}

type Row = PaidInvoice &
  Pick<Invoice, 'id' | 'patient_id' | 'parent_id' | 'is_pid' | 'total_amount' | 'created_at'> &
  Pick<NumberedInvoice, 'invoice_custom_number' | 'invoice_number_format'> & {
    invoice_v2: number | null;
  } & Pick<ReconciliationCandidate, 'memoireId' | 'surname' | 'maidenName' | 'firstName' | 'matricule'>;

/** The open and the paid parts of these invoices, the oldest first. */
export function candidatesAmong(db: Database, ids: Sql): ReconciliationCandidate[] {
  const linked = groupBy(
    partsWhere(db, sql`item.parent_id IN ${ids}`).filter(({ paidAt }) => !paidAt),
    ({ parentId }) => parentId,
  );
  return partsWhere(db, sql`item.id IN ${ids}`).map(({ parentId, ...part }) => {
    const isOwedByPatient = !part.paidAt && part.part !== 'cns';
    return { ...part, linked: (isOwedByPatient && linked.get(part.invoiceId)) || [] };
  });
}

function partsWhere(db: Database, condition: Sql) {
  const rows = db.all<Row>`
    SELECT item.id, item.patient_id, parent_id, is_pid, item.created_at, custom_invoice_number AS invoice_custom_number,
      invoice_number_format, v2 AS invoice_v2, total_amount, patient_amount, patient_amount_2,
      cns_amount, paid_by_patient_at, paid_by_patient_at_2, paid_by_cns_at, payment_method, payment_method_2,
      bank_account_id, bank_account_id_2,
      CAST(${invoices.columns.invoice_memoire_id} AS TEXT) AS memoireId,
      coalesce(${ofPatient('surname')}, '') AS surname, coalesce(${ofPatient('maiden_name')}, '') AS maidenName,
      coalesce(${ofPatient('name')}, '') AS firstName,
      coalesce(CAST(${ofPatient('matricule')} AS TEXT), '') AS matricule
    FROM invoices AS item LEFT JOIN patients ON patients.id = item.patient_id
    WHERE ${condition} AND ${isCounted} ORDER BY item.id`;
  const numberOf = invoiceNumbers(db);
  return rows.flatMap((row) => {
    const numbered = {
      ...row,
      invoice_id: row.id,
      invoice_created_at: row.created_at,
      patient_matricule: row.matricule,
    };
    const number = numberOf(numbered);
    const candidate = (
      part: PaymentPart,
      amountCents: number,
      paidAt: string | null,
      isPaidByBank = false,
    ) => ({
      invoiceId: row.id,
      parentId: row.parent_id,
      part,
      isPid: row.is_pid === 1,
      amountCents,
      paidAt,
      isPaidByBank,
      createdAt: row.created_at,
      number,
      memoireId: part === 'cns' ? row.memoireId : null,
      patientId: row.patient_id,
      surname: row.surname,
      maidenName: row.maidenName,
      firstName: row.firstName,
      matricule: row.matricule,
    });
    const { dueByPatient, dueByCns } = invoiceBalance(row);
    const parts = paymentsOf(row).map(({ part, amount, paidAt, method, bankAccountId }) =>
      candidate(part, amount, paidAt, part !== 'cns' && (method === 'bank' || bankAccountId !== null)),
    );
    if (dueByPatient > 0)
      parts.push(candidate(row.paid_by_patient_at ? 'second' : 'patient', dueByPatient, null));
    if (dueByCns > 0) parts.push(candidate('cns', dueByCns, null));
    return parts;
  });
}
