import { blankCodeLine, type CnsCodeLine, totalOf } from '#shared/billing/act-line.ts';
import { type InvoiceAccident, writeClassicData } from '#shared/billing/invoices/invoice-data.ts';
import { testPractice } from '../app/testing.ts';
import type { Database } from '../core/database.ts';

/** The test practice, with bank accounts and two patients. */
export function billingPractice() {
  const practice = testPractice();
  fillPractice(practice.db);
  return practice;
}

/** Gives a new database a doctor with bank accounts, and two patients. */
export function fillPractice(db: Database, code = '10000001'): Database {
  db.script(`
    INSERT OR REPLACE INTO doctors (id, title, name, surname, health_id, code_prestataire, bank_accounts)
      VALUES (1, 'Dr', 'Anna', 'Weber', 'H1', '${code}', '[{"id":1},{"id":2,"is_cns":1},{"id":101,"short":"BIL"}]');
    INSERT INTO patients (id, title, name, surname, matricule, address, insurance) VALUES
      (1, 'Mme', 'Élise', 'Muller', 1985031512345, 'rue Haute', 'CNS'),
      (2, 'M.', 'Jos', 'Thill', 1962110754321, 'rue Basse', 'CNS');
  `);
  return db;
}

/** What the screens send for an invoice of these prices. */
export function invoiceOf(tarifs: string[], accident?: InvoiceAccident) {
  const lines = tarifs.map(
    (tarif): CnsCodeLine => ({ ...blankCodeLine('1'), code: 'C1', desc: 'Acte', tarif }),
  );
  return { patient_id: 1, v2: true, data: writeClassicData(lines, accident), totalAmount: totalOf(lines) };
}
