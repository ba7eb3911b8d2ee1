/*
 * Runs banks without an IBAN through one doctor's list in sequence, so each lookup sees what the
 * earlier ones saved.
 */
import { expect, test } from 'vitest';
import { billingPractice } from '../testing.ts';
import { type BankAccount, saveBankAccounts } from './bank-accounts.ts';
import { slotOfImportedAccount } from './imported-accounts.ts';

test('a bank without an IBAN takes one account, which isn’t the one that the CNS pays to', () => {
  const { db, doctor } = billingPractice();
  const ofCns: BankAccount = { id: 1, is_cns: 1, details: 'BCEELULL' };
  const others = [101, 102, 103].map((id): BankAccount => ({ id, is_cns: 0 }));
  saveBankAccounts({ db, doctor }, [ofCns, ...others]);
  const slotOf = (account: object) =>
    slotOfImportedAccount({ db, doctor }, { name: '', iban: '', bic: '', ...account });
  const bceel = { name: 'BCEELULL' };
  const banks = [bceel, bceel, { name: 'BCEELUXX' }, { bic: 'CELLLULL' }, bceel, { bic: 'CELLLULL' }];
  // The first BCEELULL fills the empty 101 and its repeats find it there; account 1 has the same
  // details but an id below 101.
  expect(banks.map(slotOf)).toEqual([101, 101, 102, 103, 101, 103]);
  expect(slotOf({ name: 'BILL' })).toBeNull();
});
