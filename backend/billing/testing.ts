import type { z } from 'zod';
import type { CnsCodeLine } from '#shared/billing/act-line.ts';
import { blankCodeLine, totalOf } from '#shared/billing/act-line.ts';
import { type InvoiceAccident, writeClassicData } from '#shared/billing/invoice-data.ts';
import { DoctorCode } from '../core/doctor-code.ts';
import type { Call } from '../core/operation.ts';
import type { Database } from '../db/database.ts';
import { testDatabase } from '../db/testing.ts';
import { billingOperations } from './operations.ts';

type All = typeof billingOperations;

/** For tests: a practice with a doctor and two patients, asked by the operations' names. */
export function billingPractice(db: Database = testDatabase()) {
  db.script(`
    INSERT INTO doctors (title, name, surname, health_id, code_prestataire, bank_accounts)
      VALUES ('Dr', 'Anna', 'Weber', 'H1', '12345678', '[{"id":1},{"id":2,"is_cns":1},{"id":101,"short":"BIL"}]');
    INSERT INTO patients (id, title, name, surname, matricule, address, insurance) VALUES
      (1, 'Mme', 'Élise', 'Muller', 1985031512345, '1, rue Haute', 'CNS'),
      (2, 'M.', 'Jos', 'Thill', 1962110754321, '2, rue Basse', 'CNS');
  `);
  const call = { db, doctor: DoctorCode.from('12345678'), user: null } as unknown as Call;
  const ask = <Name extends keyof All>(name: Name, input: z.input<All[Name]['input']>) =>
    run(name, input, call) as Awaited<ReturnType<All[Name]['run']>>;
  return { db, call, ask };
}

function run(name: keyof All, input: unknown, call: Call): unknown {
  const { input: schema, run } = billingOperations[name];
  return (run as (input: unknown, call: Call) => unknown)(schema.parse(input), call);
}

/** What the screens send for an invoice with these prices. */
export function invoiceOf(tarifs: string[], accident?: InvoiceAccident) {
  const lines = tarifs.map(
    (tarif): CnsCodeLine => ({ ...blankCodeLine('1'), code: 'C1', desc: 'Acte', tarif }),
  );
  return { patient_id: 1, data: writeClassicData(lines, accident), totalAmount: totalOf(lines) };
}
