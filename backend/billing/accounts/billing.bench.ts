/*
 * Times the slow billing reads on a generated practice in a temporary folder. The dashboard and
 * the report are each set against plain SQL on the same rows, so their ratio shows what the code
 * adds to the query. They are measured before the newest invoices are made unpaid for the bank
 * statement, since that change would alter their figures.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { addDays, localDay } from '#shared/dates.ts';
import { closeAllDatabases, ensureDoctorDatabase } from '../../db/doctor-databases.ts';
import { testMigrationContext } from '../../db/testing.ts';
import { matchStatement } from '../bank/candidates.ts';
import { fillHistory } from '../history/testing-history.ts';
import { getDashboard } from './dashboard.ts';
import { reportTotals } from './report.ts';

/** Out of 200,000 invoices: the dashboard and a year's report against their bare SQL, and a long bank statement. */
export async function bench() {
  const folder = mkdtempSync(join(tmpdir(), 'billing-bench-'));
  try {
    const db = ensureDoctorDatabase('10000001', folder, testMigrationContext);
    fillHistory(db, 200_000);
    const to = localDay();
    const from = addDays(to, -365);
    const dashboard = compared(
      'dashboard',
      () => getDashboard(db, to),
      () => db.all`
        SELECT date(coalesce(paid_by_patient_at, paid_by_cns_at), 'localtime'), sum(patient_amount + cns_amount)
        FROM invoices WHERE paid_by_patient_at >= ${from} OR paid_by_cns_at >= ${from} GROUP BY 1`,
    );
    const report = compared(
      'report-of-a-year',
      () => reportTotals(db, { from, to, cut: 'week' }),
      () => db.all`
        SELECT invoices.id, invoices.created_at, mail_at, total_amount, patient_amount, cns_amount, paid_by_patient_at,
          paid_by_cns_at, payment_method, surname, name, matricule, insurance
        FROM invoices CROSS JOIN patients ON patients.id = patient_id
        WHERE paid_by_patient_at >= ${from} OR paid_by_cns_at >= ${from} OR mail_at >= ${from}`,
    );

    // Opens the last 20,000 invoices, so the transfers have something to match.
    db.run`UPDATE invoices SET paid_by_patient_at = NULL, paid_by_cns_at = NULL WHERE id > 180000`;
    // As at a paediatrician's: each patient's invoices go to somebody else, who pays them.
    db.run`
      INSERT INTO patient_relations (patient_id, related_patient_id, relation_type)
      SELECT id, id % 20000 + 1, 'guardian' FROM patients`;
    const payerOf = (invoice: number) => ((invoice * 7919) % 20_000) + 2;
    // The messages take turns: an invoice number, another long number and words that name no
    // invoice. The highest invoice named stays below 180001 + 1999 × 7 = 193994, which is among
    // the unpaid ones.
    const transfers = Array.from({ length: 2000 }, (_, n) => ({
      message: [`Facture ${180_001 + n * 7}`, `Consultation ${1900000000001 + n}`, 'Honoraires de mars'][
        n % 3
      ]!,
      payerName: `MULLER${payerOf(180_001 + n * 7) % 3571} ELISE${payerOf(180_001 + n * 7) % 97}`,
      amountCents: 5368,
    }));
    const matching = {
      name: 'bank-2000-transfers',
      value: timed(() => matchStatement(db, transfers)),
      unit: 'ms',
    };
    return [dashboard, report, matching];
  } finally {
    // The files must be closed before their folder is removed, and both happen even if a
    // measurement fails.
    closeAllDatabases();
    rmSync(folder, { recursive: true });
  }
}

function compared(name: string, work: () => unknown, bare: () => unknown) {
  const [value, against] = [timed(work), timed(bare)];
  // A ratio of 2 means that the work takes twice as long as its bare query.
  return { name, value, unit: 'ms', against, ratio: value / against };
}

/** The median of five runs. */
function timed(work: () => unknown): number {
  const times = Array.from({ length: 5 }, () => {
    const start = performance.now();
    work();
    return performance.now() - start;
  });
  // Sorted as numbers, since the default order compares text and puts 10 before 9. Index 2 is the
  // middle of five, so one slow first run doesn't count.
  return times.sort((a, b) => a - b)[2]!;
}
