import { topFastTexts } from '#shared/billing/fast-text.ts';
import type { Database } from '../../core/database.ts';
import { billingSettings } from '../settings.ts';

/** How many recent invoices are sampled. */
const LATEST = 200;

export const getLatestInvoices = (db: Database) =>
  db.all<{ id: number; data: string }>`
    SELECT id, data FROM invoices WHERE deleted_at IS NULL AND fully_deleted_at IS NULL
    ORDER BY id DESC LIMIT ${LATEST}`;

/** The acts of the invoices that he makes most often, as fast texts: "C1*E+C43". */
export function topCodes(db: Database): string[] {
  return topFastTexts(getLatestInvoices(db), billingSettings(db).topCodesLimit);
}
