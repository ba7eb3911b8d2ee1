/*
 * Brings a deleted card back, and its app account with it if that is wanted. An offline agenda
 * needs only the local restore. An online one works inside the account turn, where an account that
 * another card holds changes hands only if the caller has named that holder. After a success the
 * card's account is read again, and if there is one, the link is announced and the family
 * relations follow.
 */
import type { DoctorData } from '../../core/database.ts';
import {
  getPatientBackendPatientId,
  type RestoreAnswer,
  restorePatientFromDeleted,
} from '../../patients/patients.ts';
import { isDoctorOnline } from '../mode.ts';
import { syncFamilyRelationsForLinkedPatient } from './families.ts';
import { announceLink, changeHolder, inAppAccountTurn } from './link.ts';

/** Restores a deleted card. If it takes its app account back, the account follows at the service first. */
export async function restorePatientWithAppAccountChoice(
  here: DoctorData,
  id: number,
  appAccount?: 'withAccount' | 'withoutAccount',
  holderPatientId?: number,
): Promise<RestoreAnswer> {
  const restore = () => restorePatientFromDeleted(here, id, appAccount, holderPatientId);
  if (!isDoctorOnline(here)) return restore();
  const answer = await inAppAccountTurn(here, async () => {
    if (appAccount !== 'withAccount') return restore();
    // This first try passes no choice, so it shows whether another card holds the account. Any
    // other answer, success included, is final.
    const held = restorePatientFromDeleted(here, id);
    if (!('error' in held) || held.error !== 'appAccountHeld') return held;
    const { backendPatientId: account, holder } = held;
    // The caller agreed to take the account from one particular card. If another card holds it by
    // now, nothing moves and the answer names the present holder.
    if (holder.id !== holderPatientId) return { ...held, holderChanged: true };
    return changeHolder(here, account, id, restore);
  });
  const account = 'success' in answer && getPatientBackendPatientId(here.db, id);
  if (account) {
    announceLink(here);
    await syncFamilyRelationsForLinkedPatient(here, id, account);
  }
  return answer;
}
