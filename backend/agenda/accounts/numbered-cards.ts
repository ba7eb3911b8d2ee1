import type { DoctorData } from '../../core/database.ts';
import { readCard } from '../../patients/patients.ts';
import { readCandidate } from '../online/patients.ts';
import { askOnlineAgenda, hasStatus } from '../online/request.ts';
import { areStrangers, freshFamilies } from './strangers.ts';

const AT_ONCE = 10;
/** A list waits for this. What is left is read the next time. */
const LONGEST_MS = 10_000;

/**
 * Reads accounts of the patient app to tell whether the cards that the service has for them are strangers' here. Null for
 * an account that the service doesn't show any more. Says nothing of one that can't be read now.
 */
export async function findStrangers(
  here: DoctorData,
  cards: readonly { account: number; cardId: number }[],
): Promise<Map<number, boolean | null>> {
  const found = new Map<number, boolean | null>();
  const until = Date.now() + LONGEST_MS;
  for (let start = 0; start < cards.length && Date.now() < until; start += AT_ONCE) {
    const reads = cards.slice(start, start + AT_ONCE).map(async ({ account, cardId }) => {
      const answer = await askOnlineAgenda(here, `GET patients/${account}`, { timeoutMs: 5_000 }).catch(
        (error) => {
          if (hasStatus(error, 403, 404, 410)) found.set(account, null);
          return null;
        },
      );
      const [holder, card] = [readCandidate(answer), readCard(here.db, cardId)];
      return holder && card ? { account, holder, card } : [];
    });
    const numbered = (await Promise.all(reads)).flat();
    for (const [index, isStranger] of (await areStrangers(here, numbered, freshFamilies)).entries())
      if (isStranger !== null) found.set(numbered[index]!.account, isStranger);
  }
  return found;
}
