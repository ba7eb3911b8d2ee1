/*
 * Times a page of 100 history rows against a plain join that reads the same invoices, so that the
 * ratio says more than milliseconds of one machine. The database is filled once in a temporary
 * folder; then both reads run 200 times and their medians are compared.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { HistoryKey } from '#shared/billing/invoice-history.ts';
import { type Database, sql } from '../db/database.ts';
import { closeAllDatabases, ensureDoctorDatabase } from '../db/doctor-databases.ts';
import { testSurroundings } from '../db/testing.ts';
import { findInvoices, getInvoiceRows, newestInvoices } from './find-invoices.ts';
import { fillHistory } from './testing-history.ts';

/** One page out of 200,000 invoices, as the history opens and with the unpaid ones chosen, against its bare rows. */
export async function bench() {
  const folder = mkdtempSync(join(tmpdir(), 'invoices-bench-'));
  try {
    const db = ensureDoctorDatabase('10000001', folder, testSurroundings);
    fillHistory(db, 200_000);
    const unpaid = { filters: [{ id: 'invoice_status', value: ['invoice_not_sent'] }] };
    return [
      figure(db, 'history-opened', () => newestInvoices(db)),
      figure(
        db,
        'history-filtered',
        () => findInvoices(db, { ...unpaid, order: 'date', descending: true }).keys,
      ),
    ];
  } finally {
    // The files must be closed before their folder is removed. Both happen even if a measurement
    // throws.
    closeAllDatabases();
    rmSync(folder, { recursive: true });
  }
}

function figure(db: Database, name: string, find: () => HistoryKey[]) {
  const page = () => getInvoiceRows(db, find().slice(0, 100));
  // Taken once before the timing, so the yardstick doesn't include the search for the ids.
  const ids = page().map((row) => row.invoice_id!);
  const bareRows = () =>
    db.all`SELECT * FROM invoices JOIN patients ON patients.id = patient_id
      WHERE invoices.id IN ${sql.list(ids)} ORDER BY created_at DESC`;
  const times: { page: number[]; bare: number[] } = { page: [], bare: [] };
  // The two reads alternate, so a slow spell of the machine affects both.
  for (let round = 0; round < 200; round++) {
    times.page.push(timed(page));
    times.bare.push(timed(bareRows));
  }
  const [value, against] = [median(times.page), median(times.bare)];
  return { name, value, unit: 'ms', against, ratio: value / against };
}

function timed(work: () => unknown): number {
  const start = performance.now();
  work();
  return performance.now() - start;
}

/**
 * Sorts the given array in place. Of 200 times it takes the upper of the two middle ones.
 */
const median = (times: number[]): number => times.sort((a, b) => a - b)[Math.floor(times.length / 2)]!;
