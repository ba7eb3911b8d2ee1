/*
 * Measures how long the invoice history takes on a large database, each time beside plain SQL that
 * does comparable work. `bench` fills a database in a temporary folder, and `figure` runs both
 * sides in turns and reports their medians and ratio. The ratio tells more than the milliseconds,
 * which depend on the machine.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Sql, sql } from '../../core/database.ts';
import { closeAllDatabases, ensureDoctorDatabase } from '../../db/doctor-databases.ts';
import { testMigrationContext } from '../../db/testing.ts';
import { findInvoices, getInvoiceRows, newestInvoices } from '../history/find-invoices.ts';
import type { HistoryQuery } from '../history/history-filter.ts';
import { fillHistory } from '../history/testing-history.ts';

const filter = (id: string, value: unknown): HistoryQuery => ({ filters: [{ id, value }] });

/** What people ask of the history, and the plainest condition that finds the same rows. */
const searches: [name: string, query: HistoryQuery, bare: Sql][] = [
  ['opened', {}, sql`1`],
  ['unsent', filter('invoice_status', ['invoice_not_sent']), sql`mail_at IS NULL`],
  ['paid', filter('invoice_status', ['paid']), sql`coalesce(paid_by_patient_at, paid_by_cns_at) IS NOT NULL`],
  ['of-a-payer', filter('invoice_type', ['Social']), sql`+other_payer_id = 1`],
  [
    'by-name',
    filter('text', 'muller123'),
    sql`+patient_id IN (SELECT id FROM patients WHERE remove_diacritics(surname || ' ' || name) LIKE '%muller123%')`,
  ],
];

/**
 * The first page out of 200,000 invoices, against the bare SQL of such a page; then the whole list with its sums, which
 * follows it, against reading the same keys and one sum.
 */
export async function bench() {
  const folder = mkdtempSync(join(tmpdir(), 'invoices-bench-'));
  try {
    const db = ensureDoctorDatabase('10000001', folder, testMigrationContext);
    fillHistory(db, 200_000);
    // In the bare SQL, a unary `+` before a column keeps SQLite from using an index on it, and
    // CROSS JOIN makes it walk the invoices first.
    const pages = searches.map(([name, query, bare]) =>
      figure(
        `history-${name}`,
        () => getInvoiceRows(db, newestInvoices(db, query)),
        () => db.all`
          SELECT * FROM invoices CROSS JOIN patients ON patients.id = patient_id
          WHERE ${bare} ORDER BY invoices.created_at DESC, invoices.id DESC LIMIT 100`,
      ),
    );
    const whole = figure(
      'history-whole',
      () => findInvoices(db, { order: 'date', descending: true }),
      () => db.get`
        SELECT json_group_array(id), sum(total_amount)
        FROM (SELECT id, total_amount FROM invoices ORDER BY created_at DESC, id DESC)`,
    );
    return [...pages, whole];
  } finally {
    // The databases are closed before their folder goes, as some systems refuse to delete open
    // files.
    closeAllDatabases();
    rmSync(folder, { recursive: true });
  }
}

function figure(name: string, work: () => unknown, bare: () => unknown) {
  // Both sides run in every round, so a slow spell of the machine weighs on both.
  const rounds = Array.from({ length: 25 }, () => ({ work: timed(work), bare: timed(bare) }));
  const value = median(rounds.map(({ work }) => work));
  const against = median(rounds.map(({ bare }) => bare));
  // A ratio of 2 means that the work took twice as long as the bare SQL.
  return { name, value, unit: 'ms', against, ratio: value / against };
}

/**
 * Fits synchronous work only: of a promise it would time no more than the start.
 */
function timed(work: () => unknown): number {
  const start = performance.now();
  work();
  return performance.now() - start;
}

/**
 * Sorts the given array in place. For 25 times the index is floor(12.5) = 12, the 13th value; an
 * empty array would give undefined.
 */
const median = (times: number[]): number => times.sort((a, b) => a - b)[Math.floor(times.length / 2)]!;
