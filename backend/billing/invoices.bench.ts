import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Database, sql } from '../db/database.ts';
import { closeAllDatabases, ensureDoctorDatabase } from '../db/doctor-databases.ts';
import { testSurroundings } from '../db/testing.ts';
import { type HistoryQuery, listBillingHistory } from './history.ts';
import { fillHistory } from './testing-history.ts';

/** One page out of 200,000 invoices, as the history opens and with the unpaid ones chosen, against its bare rows. */
export async function bench() {
  const folder = mkdtempSync(join(tmpdir(), 'invoices-bench-'));
  try {
    const db = ensureDoctorDatabase('10000001', folder, testSurroundings);
    fillHistory(db, 200_000);
    return [
      figure(db, 'history-opened', {}),
      figure(db, 'history-filtered', { filters: [{ id: 'invoice_status', value: ['invoice_not_sent'] }] }),
    ];
  } finally {
    closeAllDatabases();
    rmSync(folder, { recursive: true });
  }
}

function figure(db: Database, name: string, query: HistoryQuery) {
  const ids = listBillingHistory(db, query).rows.map((row) => row.invoice_id!);
  const page: number[] = [];
  const bare: number[] = [];
  for (let round = 0; round < 200; round++) {
    page.push(timed(() => listBillingHistory(db, query)));
    bare.push(
      timed(
        () => db.all`SELECT * FROM invoices JOIN patients ON patients.id = patient_id
          WHERE invoices.id IN ${sql.list(ids)} ORDER BY invoices.id DESC`,
      ),
    );
  }
  const [value, against] = [median(page), median(bare)];
  return { name, value, unit: 'ms', against, ratio: value / against };
}

function timed(work: () => unknown): number {
  const start = performance.now();
  work();
  return performance.now() - start;
}

const median = (times: number[]): number => times.sort((a, b) => a - b)[Math.floor(times.length / 2)]!;
