import Papa from 'papaparse';
import { addDays, localMoment, parseMoment, startOfDay } from '../../dates.ts';
import { joined } from '../../documents/people.ts';
import { euros } from '../../money.ts';
import { invoiceBalance, type Payment, paymentsOf } from '../payments.ts';
import { type MethodName, type ReportInvoice, type ReportPeriod, reportNumber } from './report.ts';

interface Line {
  invoice: ReportInvoice;
  first?: Payment;
  second?: Payment;
  /** Also set where the patient had nothing to pay. */
  paidAt: string | null;
  nameOf: MethodName;
}

const columns: Record<string, (line: Line) => string | number | null | undefined> = {
  'Facture n°': ({ invoice }) => reportNumber(invoice),
  'Patient n°': ({ invoice }) => invoice.patient_id,
  'Nom du patient': ({ invoice }) => joined(' ', invoice.surname, invoice.maiden_name),
  'Prénom du patient': ({ invoice }) => invoice.name,
  'Date de création': ({ invoice }) => inLocalTime(invoice.created_at),
  'Date d’impression': ({ invoice, first }) =>
    inLocalTime(
      invoice.is_pid || first?.amount === invoice.total_amount ? invoice.created_at : invoice.mail_at,
    ),
  'Date de paiement': ({ paidAt }) => inLocalTime(paidAt),
  Montant: ({ invoice }) => euros(invoice.total_amount),
  'Montant payé': ({ first }) => euros(first?.amount ?? 0),
  'Montant dû': ({ invoice }) => {
    const { dueByPatient, dueByCns } = invoiceBalance(invoice);
    return euros(dueByPatient + dueByCns);
  },
  'Moyen de paiement': ({ first, nameOf }) => first && nameOf(first),
  'Montant payé 2': ({ second }) => second && euros(second.amount),
  'Moyen de paiement 2': ({ second, nameOf }) => second && nameOf(second),
  'Date de paiement 2': ({ second }) => inLocalTime(second?.paidAt),
};

/** What is paid after midnight belongs to the new day, and on New Year's night to the new year. */
function inLocalTime(moment: string | null | undefined) {
  const date = moment?.includes(':') ? parseMoment(moment) : null;
  return date ? localMoment(date) : moment;
}

/** The accountant's table: the invoices paid in the period, and the unpaid ones written in it. Null if there are none. */
export function reportCsv(
  invoices: readonly ReportInvoice[],
  { from, to }: Pick<ReportPeriod, 'from' | 'to'>,
  nameOf: MethodName,
): string | null {
  const [start, end] = [startOfDay(from), startOfDay(addDays(to, 1))];
  const isWithin = (moment: string | undefined) => !!moment && moment >= start && moment < end;
  const rows = invoices.flatMap((invoice) => {
    // Each payment stands in one column only, so that the two columns can be added up.
    const isSecond = ({ part }: Payment) => part === (invoice.is_pid ? 'cns' : 'second');
    const payments = paymentsOf(invoice);
    const first = payments.find((payment) => !isSecond(payment));
    const second = payments.find(isSecond);
    const paidAt = first?.paidAt ?? (invoice.patient_amount ? null : invoice.paid_by_cns_at);
    if (!isWithin(paidAt ?? invoice.created_at) && !isWithin(second?.paidAt)) return [];
    const line = { invoice, first, second, paidAt, nameOf };
    return [Object.values(columns).map((value) => String(value(line) ?? ''))];
  });
  if (!rows.length) return null;
  const format = { delimiter: ';', newline: '\n', quotes: true, escapeFormulae: /^[=+@\t\r]|^-(?![\d,]+$)/ };
  return `\uFEFF${Papa.unparse([Object.keys(columns), ...rows], format)}\n`;
}
