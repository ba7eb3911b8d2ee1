import { billingSettings } from '../billing/billing.ts';
import type { Database } from '../core/database.ts';
import { getDoctorRow } from '../doctors/doctors.ts';
import type { ExchangeManifest } from './manifest.ts';

/** What patients and the CNS hold papers of. Memos have numbers of their own in each database. */
export const isOnPapers = (series: string): boolean =>
  /^(invoices( of \d{4})?|dent_estimations|custom invoices|cns statements)$/.test(series);

export function readNumbering(db: Database): NonNullable<ExchangeManifest['numbering']> {
  const last = db.all<{ name: string; seq: number }>`SELECT name, seq FROM sqlite_sequence WHERE seq > 0`;
  return {
    format: billingSettings(db).invoiceNumberFormat,
    healthId: getDoctorRow(db)?.letters_key ?? null,
    last: Object.fromEntries(last.flatMap(({ name, seq }) => (isOnPapers(name) ? [[name, seq]] : []))),
  };
}
