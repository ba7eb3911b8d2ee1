/*
 * Fills the demo practice with six closed months: for each one a statement and an invoice for two
 * duties, all to the same recipient. The month ends are worked out backwards from today, and
 * `claimByPeriod` runs last, once the six statements are stored.
 */
import { statementPayerKinds } from '#shared/billing/cns-statements.ts';
import { customInvoiceDefaults } from '#shared/billing/invoices/custom-invoices.ts';
import { addDays, localDay } from '#shared/dates.ts';
import { type DoctorData, insert } from '../../core/database.ts';
import { claimByPeriod } from '../../db/steps/claims-by-period.ts';

/** The statements and the on-call invoices of the last six months. This month's statement is still to be made. */
export function seedMonthEnds({ db }: DoctorData): void {
  const recipient_id = db.run`
    INSERT INTO custom_invoice_recipients (name, address)
    VALUES ('Résidence Les Tilleuls', ${'14, rue des Tilleuls\nL-8832 Rombach'})`.id;
  const ends = [addDays(`${localDay().slice(0, 8)}01`, -1)];
  // Seven ends make six periods, as the oldest one just opens the first. In mid-June they run from
  // 30 November to 31 May.
  while (ends.length < 7) ends.unshift(addDays(`${ends[0]!.slice(0, 8)}01`, -1));
  // After `slice(1)`, `ends[index]` is the end before `end`, so each period starts where the one
  // before it stopped.
  for (const [index, end] of ends.slice(1).entries()) {
    const closedAt = `${end} 19:00:00`;
    insert(db, 'cns_releves', {
      type: 'tp',
      other_payer_ids: JSON.stringify(statementPayerKinds.tp.payerIds),
      created_at: closedAt,
      from_at: `${ends[index]} 19:00:00`,
      to_at: closedAt,
    });
    const duties = [20, 6].map((ago) => ({
      date: addDays(end, -ago),
      quantity: 12,
      unitPrice: 15,
      amount: 180,
    }));
    // The index runs from 0 to 5, so the newest invoice stays unpaid. The two duties of 12 × 15 =
    // 180 make the total of 360.
    insert(db, 'custom_invoices', {
      ...customInvoiceDefaults,
      recipient_id,
      bank_account_id: 101,
      invoice_number: index + 1,
      issue_date: end,
      items: JSON.stringify(duties),
      total_amount: 360,
      paid_at: index < 5 ? addDays(end, 15) : undefined,
    });
  }
  claimByPeriod(db);
}
