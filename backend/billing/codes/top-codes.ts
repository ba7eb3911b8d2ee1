import { topFastTexts } from '#shared/billing/fast-text.ts';
import { localDay, startOfDay } from '#shared/dates.ts';
import type { Database } from '../../core/database.ts';
import { billingSettings } from '../settings.ts';

/** How many recent invoices are sampled. */
const LATEST = 200;

export const getLatestInvoices = (db: Database) =>
  db.all<{ id: number; data: string }>`
    SELECT id, data FROM invoices WHERE deleted_at IS NULL AND fully_deleted_at IS NULL
    ORDER BY id DESC LIMIT ${LATEST}`;

/**
 * The acts of the invoices that he makes most often, as fast texts: "C1*E+C43". Today's only count while there are no
 * others, so that no button changes its place during the day.
 */
export function topCodes(db: Database): string[] {
  const earlier = db.all<{ data: string }>`
    SELECT data FROM invoices
    WHERE deleted_at IS NULL AND fully_deleted_at IS NULL AND created_at < ${startOfDay(localDay())}
    ORDER BY id DESC LIMIT ${LATEST}`;
  return topFastTexts(earlier.length ? earlier : getLatestInvoices(db), billingSettings(db).topCodesLimit);
}
