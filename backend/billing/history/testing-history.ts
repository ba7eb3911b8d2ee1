/*
 * Fills a database for timing runs in SQL alone, with recursive queries that count up patients and
 * invoices. The doctor is inserted without an id while the invoices name doctor 1, so the database
 * must have no doctor yet.
 */
import { blankCodeLine } from '#shared/billing/act-line.ts';
import type { Database } from '../../core/database.ts';

/** For benches: 20,000 patients with this many invoices over ten years. The latest are open. */
export function fillHistory(db: Database, invoices: number): void {
  // The row number n decides each invoice's state, so runs are comparable. For example, 600 goes
  // to payer 1, is neither sent nor paid, and so is open; 300 isn't sent either, but is paid.
  db.script(`
    INSERT INTO doctors (title, name, surname, health_id, code_prestataire) VALUES ('Dr', 'Anna', 'Weber', 'H1', '10000001');
    WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < 20000)
      INSERT INTO patients (id, title, name, surname, matricule, address, insurance)
      SELECT n, 'Mme', 'Élise' || (n % 97), 'Muller' || (n % 3571), 1900000000000 + n, 'rue Haute', 'CNS' FROM numbers;
    WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ${invoices}),
      acts (n, act) AS (VALUES ${[0, 1, 2, 3, 4].map((n) => `(${n}, '${act}')`)}),
      days (n, day, is_cns) AS (
        SELECT n, datetime('now', ((n - ${invoices}) * 3650.0 / ${invoices}) || ' days'), n % 20 = 0 FROM numbers)
      INSERT INTO invoices (doctor_id, patient_id, created_at, is_pid, data, total_amount, patient_amount, cns_amount,
        mail_at, paid_by_patient_at, paid_by_cns_at, payment_method, other_payer_id, v2)
      SELECT 1, n * 7919 % 20000 + 1, day, 0, (SELECT json_group_array(json(act)) FROM acts WHERE acts.n <= days.n % 5),
        5368, iif(is_cns, 0, 5368), iif(is_cns, 5368, 0), iif(n % 300, day, NULL),
        iif(is_cns OR n % 100 = 0, NULL, day), iif(is_cns AND n % 200, day, NULL), 'cash', iif(is_cns, 1, NULL), 1
      FROM days;
  `);
}

/**
 * It is pasted between single quotes in the SQL, so none of its texts may contain an apostrophe.
 */
const act = JSON.stringify({
  ...blankCodeLine('1'),
  code: 'C1',
  desc: 'Consultation en cabinet',
  tarif: '53,68',
});
