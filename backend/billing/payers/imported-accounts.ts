import { fold } from '#shared/text.ts';
import type { DoctorData } from '../../core/database.ts';
import { bankAccountsOf, saveBankAccounts } from './bank-accounts.ts';

/** The accounts of classic invoices. Those for direct payments are the doctor's own choice. */
const FIRST_SLOT = 101;
const SHORT_LENGTH = 5;

export interface OtherProgramsAccount {
  name: string;
  iban: string;
  bic: string;
}

/**
 * Finds the doctor's account to which an imported invoice was paid, or writes it into a free place of his list. Returns null
 * if there is none: what the doctor has entered stays.
 */
export function slotOfImportedAccount(here: DoctorData, account: OtherProgramsAccount): number | null {
  const accounts = bankAccountsOf(here.db);
  const iban = compact(account.iban);
  const isNamed = (text: string | null | undefined) => fold(text?.trim() ?? '') === fold(labelOf(account));
  const known = accounts.find(({ id, details, short }) =>
    iban
      ? compact(details).includes(iban)
      : // The account that the CNS pays to often has the same bank.
        isNamed(short) || (id >= FIRST_SLOT && isNamed(details?.split('\n')[0])),
  );
  if (known) return known.id;
  const free = accounts.find(
    ({ id, details, short }) => id >= FIRST_SLOT && !details?.trim() && !short?.trim(),
  );
  if (!free) return null;
  const taken = accounts.map(({ short }) => short);
  const details = [account.name, account.iban, account.bic].filter((each) => each.trim()).join('\n');
  saveBankAccounts(
    here,
    accounts.map((each) => (each === free ? { ...each, short: shortOf(account, taken), details } : each)),
  );
  return free.id;
}

/** Names the account that the CNS pays to, unless the doctor has done so. */
export function nameCnsAccount(here: DoctorData, name: string): void {
  const accounts = bankAccountsOf(here.db);
  const ofCns = accounts.filter(({ id }) => id < FIRST_SLOT);
  const place = ofCns.find(({ is_cns }) => is_cns) ?? ofCns[0];
  if (!place || accounts.some(({ is_cns, details }) => is_cns && details?.trim())) return;
  saveBankAccounts(
    here,
    accounts.map((each) => (each === place ? { ...each, is_cns: 1, details: name } : each)),
  );
}

const compact = (text: string | null | undefined): string => (text ?? '').replace(/\W/g, '').toUpperCase();

/** The bank, or its code in the BIC. */
const labelOf = ({ name, bic }: OtherProgramsAccount): string => name.trim() || bic.trim() || 'CPTE';

/** The name on the payment buttons: the first letters of the account's, with a digit if need be. */
function shortOf(account: OtherProgramsAccount, taken: readonly (string | null | undefined)[]): string {
  const wanted = (compact(labelOf(account)) || 'CPTE').slice(0, SHORT_LENGTH);
  for (let number = 1; ; number++) {
    const short = number === 1 ? wanted : wanted.slice(0, SHORT_LENGTH - 1) + number;
    if (!taken.includes(short)) return short;
  }
}
