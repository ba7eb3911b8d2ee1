/*
 * Turns one staged invoice row and its acts into an invoice for import, or into a left-out record
 * if it has no readable day. Acts become code lines, whose sum stands in when the row has no
 * total. The total is then divided between patient and CNS, either as a direct payment or wholly
 * to one side, and that choice decides which data, payment dates and reminders the result has.
 */
import { blankCodeLine, type CnsCodeLine, totalOf } from '#shared/billing/act-line.ts';
import { writeClassicData } from '#shared/billing/invoices/invoice-data.ts';
import { classicShares } from '#shared/billing/payments.ts';
import { importedDirectPayment, shareActs } from '#shared/imports/direct-payment.ts';
import { teethIn } from '#shared/imports/teeth.ts';
import { importCents, importDay, isTrueCell, numberValue, valueText } from '#shared/imports/values.ts';
import { cents, euros } from '#shared/money.ts';
import type { Database } from '../../core/database.ts';
import type { ImportInvoice, LeftOut } from '../source.ts';
import type { StagedRow } from '../staged-rows.ts';
import { rowsOf } from './store.ts';

export function gecamedInvoice(
  db: Database,
  row: StagedRow,
  hasToothNumbers: boolean,
): ImportInvoice | LeftOut {
  const number = valueText(row.number) || valueText(row.id);
  const day = importDay(row.created);
  // The day is needed for the invoice's own time and as the fallback for undated acts, so nothing
  // can be built without it.
  if (!day) return { kind: 'left-out', because: 'undated', what: `Facture ${number}` };
  const lines = rowsOf(db, 'act', 'invoice_id', row.id ?? null).map((act): CnsCodeLine => {
    // The column is read as teeth only if the caller says that it holds them; otherwise the tooth
    // stays empty.
    const teeth = hasToothNumbers ? teethIn(act.additional_act_info) : null;
    return {
      ...blankCodeLine(String(numberValue(act.quantity) ?? 1)),
      uuid: `gecamed-${row.id}-${act.id}`,
      code: valueText(act.code).toUpperCase(),
      desc: valueText(act.label),
      tarif: euros(importCents(act.amount)),
      dateOfService: importDay(act.performed) ?? day,
      dent: teeth ?? '',
    };
  });
  // Gives midnight of the day, or passes on the missing value if the cell has no readable day.
  const stamp = (cell: string | null | undefined) => {
    const of = importDay(cell);
    return of && `${of} 00:00:00`;
  };
  const accidentNumber = valueText(row.accident_number);
  // An accident number wins over the third-party mark if a row has both.
  const payer = accidentNumber ? 'AAA' : isTrueCell(row.third_party) ? 'Social' : null;
  const accident = accidentNumber
    ? { incidentDate: importDay(row.accident_date) ?? '', incidentNumber: accidentNumber }
    : undefined;
  // After a reduction, less is due than the acts cost.
  const total = importCents(row.total) || totalOf(lines);
  // Capped at the total, so the patient's part can't fall below zero: with 88.00 from the CNS and
  // a total of 80.00, the CNS has 8,000 cents and the patient 0. With a payer the amount is
  // disregarded, which also rules out a direct payment.
  const cnsCents = payer ? 0 : Math.min(importCents(row.cns_amount), total);
  const patientCents = total - cnsCents;
  const acts = lines.map((line) => ({ ...line, cents: cents(line.tarif) }));
  const direct =
    cnsCents > 0
      ? importedDirectPayment(shareActs(acts, patientCents), { day, cnsCents, patientCents })
      : null;
  // Without a direct payment, one side owes everything: the patient if there is no payer,
  // otherwise the CNS side.
  const shares = direct?.shares ?? classicShares(total, payer && { is_cns: 1 });
  // The row has one payment date for both sides; below, a side that owes nothing gets null
  // instead.
  const paid = stamp(row.paid_on);
  return {
    kind: 'invoice',
    reference: `invoice:${row.id}`,
    at: `${day} 00:00:00`,
    number,
    payer,
    invoice: {
      createdAt: `${day} 00:00:00`,
      isPid: direct ? 1 : 0,
      data: direct?.data ?? writeClassicData(lines, accident),
      ...shares,
      paidByPatientAt: shares.patientAmount ? paid : null,
      paidByCnsAt: shares.cnsAmount ? paid : null,
      paymentMethod: (!payer && valueText(row.payment_method)) || null,
      ...(!direct && {
        mailAt: stamp(row.printed),
        rappel1At: stamp(row.first_reminder),
        rappel2At: stamp(row.second_reminder),
      }),
      customInvoiceNumber: number,
      deletedAt: isTrueCell(row.deleted) ? `${day} 00:00:00` : null,
      details: JSON.stringify({ source: 'gecamed', gecamed_id: row.id }),
    },
  };
}
