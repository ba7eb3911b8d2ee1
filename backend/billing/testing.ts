import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { z } from 'zod';
import { blankCodeLine, type CnsCodeLine, totalOf } from '#shared/billing/act-line.ts';
import { type InvoiceAccident, writeClassicData } from '#shared/billing/invoice-data.ts';
import type { Database } from '../core/database.ts';
import { DoctorCode } from '../core/doctor-code.ts';
import { getDbPath, setIsMulti, setUserDataFolder } from '../core/installation.ts';
import type { Call, Operation } from '../core/operation.ts';
import { ensureDoctorDatabase } from '../db/doctor-databases.ts';
import { migrationContextOf } from '../db/migration-context.ts';
import { removeDataFolder } from '../db/testing.ts';
import { billingOperations } from './operations.ts';

type All = typeof billingOperations;

/** For a test: a doctor with two patients, whose operations are asked by name; gone when the test is over. */
export function billingPractice(code = '10000001') {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-billing-'));
  setUserDataFolder(folder);
  setIsMulti(true);
  onTestFinished(() => removeDataFolder(folder));
  return { folder, ...openPractice(code) };
}

/** Gives a new database its doctor and two patients. */
export function fillPractice(db: Database, code = '10000001'): Database {
  db.script(`
    INSERT INTO doctors (title, name, surname, health_id, code_prestataire, bank_accounts)
      VALUES ('Dr', 'Anna', 'Weber', 'H1', '${code}', '[{"id":1},{"id":2,"is_cns":1},{"id":101,"short":"BIL"}]');
    INSERT INTO patients (id, title, name, surname, matricule, address, insurance) VALUES
      (1, 'Mme', 'Élise', 'Muller', 1985031512345, 'rue Haute', 'CNS'),
      (2, 'M.', 'Jos', 'Thill', 1962110754321, 'rue Basse', 'CNS');
  `);
  return db;
}

/** One more doctor of the same installation. */
export function openPractice(code: string) {
  const doctor = DoctorCode.from(code);
  const db = ensureDoctorDatabase(doctor, getDbPath(doctor), migrationContextOf(doctor));
  fillPractice(db, code);
  const call = { db, doctor, user: null } as unknown as Call;
  async function ask<Name extends keyof All>(
    name: Name,
    input: z.input<All[Name]['input']>,
  ): Promise<Awaited<ReturnType<All[Name]['run']>>> {
    const operation: Operation = billingOperations[name];
    return operation.run(operation.input.parse(input), call) as never;
  }
  return { db, call, ask };
}

/** What the screens send for an invoice of these prices. */
export function invoiceOf(tarifs: string[], accident?: InvoiceAccident) {
  const lines = tarifs.map(
    (tarif): CnsCodeLine => ({ ...blankCodeLine('1'), code: 'C1', desc: 'Acte', tarif }),
  );
  return { patient_id: 1, v2: true, data: writeClassicData(lines, accident), totalAmount: totalOf(lines) };
}
