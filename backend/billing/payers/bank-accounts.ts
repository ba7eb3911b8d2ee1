import type { Database, DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { refuse } from '../../core/refusal.ts';
import { newBankAccounts } from '../../doctors/doctors.ts';

/**
 * A bank account as the doctor's row stores it: 1 to 3 receive the CNS's payments, 101 to 105 those of classic
 * invoices.
 */
export interface BankAccount {
  id: number;
  /** 1: the account that the CNS pays to; only one is. */
  is_cns: 0 | 1;
  /** Bank, IBAN and the like. */
  details?: string | null;
  /** The name that the payment buttons show. */
  short?: string | null;
}

/** The latest row is the current one; earlier rows show how old invoices were signed. */
export function currentDoctorId(db: Database): number {
  return (
    db.value<number>`SELECT id FROM doctors WHERE deleted_at IS NULL ORDER BY id DESC LIMIT 1` ??
    refuse('no_doctor')
  );
}

export function bankAccountsOf(db: Database): BankAccount[] {
  const stored = db.value<string | null>`SELECT bank_accounts FROM doctors WHERE id = ${currentDoctorId(db)}`;
  const accounts: Partial<BankAccount>[] = JSON.parse(stored || newBankAccounts);
  // Other accounts than the CNS's often lack the `is_cns` field.
  return accounts.map((account) => ({ ...account, id: account.id!, is_cns: account.is_cns === 1 ? 1 : 0 }));
}

export const cnsBankAccountIdOf = (db: Database): number | null =>
  bankAccountsOf(db).find(({ is_cns }) => is_cns)?.id ?? null;

export function saveBankAccounts({ db, doctor }: DoctorData, accounts: BankAccount[]): void {
  db.run`UPDATE doctors SET bank_accounts = ${JSON.stringify(accounts)} WHERE id = ${currentDoctorId(db)}`;
  announce('doctors', doctor);
}

/** Saves the bank details that a memoire prints under its request to pay. */
export function saveBankDetails({ db, doctor }: DoctorData, details: string): void {
  db.run`UPDATE doctors SET bank_details = ${details} WHERE id = ${currentDoctorId(db)}`;
  announce('doctors', doctor);
}
