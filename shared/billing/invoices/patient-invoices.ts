import type { Cents } from '../../money.ts';
import { cents } from '../../money.ts';
import { quantityOf } from '../act-line.ts';
import { readInvoiceData } from './invoice-data.ts';
import type { InvoiceHistoryRow } from './invoice-history.ts';

/** A row of "get-invoices-by-patient"; one of a colleague says whose it is. */
type Row = InvoiceHistoryRow & { doctorCode?: string; doctorDisplayName?: string };

/** An invoice or an estimate as the patient's record lists it. */
export interface PatientInvoice {
  id: number;
  /** Unique across all doctors. */
  key: string;
  kind: 'invoice' | 'devis';
  type: string;
  createdAt: string;
  /** The colleague who owns it; undefined for the doctor's own. */
  doctorName?: string;
  totalCents: Cents;
  lines: PatientInvoiceLine[];
}

export interface PatientInvoiceLine {
  code: string;
  count: number;
  tooth: string;
  face: string;
  amount: Cents;
  description: string;
  date: string;
}

/**
 * A patient's invoices and estimates of all doctors, the newest first. Previews, failed payments and what was deleted
 * aren't among them.
 */
export function normalizePatientInvoiceOverview(rows: readonly Row[]): PatientInvoice[] {
  return rows
    .flatMap((row) => {
      const isEstimate = row.estimation_id !== null;
      const id = row.estimation_id ?? row.invoice_id;
      if (!id || row.pid_history_id || row.invoice_status === 'deleted') return [];
      const kind: PatientInvoice['kind'] = isEstimate ? 'devis' : 'invoice';
      return {
        id,
        key: `${row.doctorCode ?? 'own'}:${kind}:${id}`,
        kind,
        type: row.invoice_type ?? '',
        createdAt: row.invoice_created_at,
        doctorName: row.doctorDisplayName,
        totalCents: row.invoice_total_amount,
        lines: linesOf(row),
      };
    })
    .sort((one, other) =>
      one.createdAt === other.createdAt ? other.id - one.id : one.createdAt < other.createdAt ? 1 : -1,
    );
}

function linesOf({ invoice_data }: Row): PatientInvoiceLine[] {
  return (readInvoiceData(invoice_data)?.lines ?? []).map((line) => ({
    code: line.code,
    count: quantityOf(line),
    tooth: line.dent,
    face: line.face,
    amount: cents(line.tarif),
    description: line.desc,
    date: line.dateOfService,
  }));
}
