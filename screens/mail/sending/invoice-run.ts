/*
 * Runs a series of invoice mails and puts each result into words. The caller hands in the sending,
 * the stop signal and the receiver of outcomes, so the loop itself knows no screen. An answer of
 * the server goes through `outcomeOf`; a call that fails is worded in the loop and ends the
 * sending.
 */
import i18next from 'i18next';
import type { InvoiceEmailResult } from '#shared/mail/invoice-emails.ts';
import { errorText, refusalText } from '../../data/refusals.ts';
import { isUnconfirmed } from '../failure.tsx';
import { skipReasonText, unconfirmedText } from './words.ts';

export interface InvoiceEmailOutcome {
  type: InvoiceEmailResult['outcome'] | 'notAttempted';
  text: string;
  detail?: string;
}

interface Run<Item> {
  send(item: Item): Promise<Pick<InvoiceEmailResult, 'outcome' | 'reason'>>;
  isStopped(): boolean;
  onOutcome(item: Item, outcome: InvoiceEmailOutcome): void;
}

/**
 * Sends one mail after the other and gives each item one outcome. A refused mail doesn't stop the run; a failed call
 * does, and is returned.
 */
export async function sendInTurn<Item>(items: readonly Item[], run: Run<Item>): Promise<unknown> {
  let interruption: unknown;
  for (const item of items) {
    // The loop goes on after a stop, because the items left still need an outcome. If the second
    // of five calls fails, items 3 to 5 are reported as 'notAttempted'. The stop signal is read
    // between mails, so a mail under way is still awaited.
    if (interruption || run.isStopped()) {
      const text = i18next.t('invoiceEmails.result.notAttempted', 'Pas envoyé : l’envoi a été arrêté avant.');
      run.onOutcome(item, { type: 'notAttempted', text });
      continue;
    }
    // The second handler catches a rejected `send` only. An error thrown by `outcomeOf` or
    // `onOutcome` rejects the whole run.
    const outcome = await run.send(item).then(outcomeOf, (error): InvoiceEmailOutcome => {
      interruption = error;
      return isUnconfirmed(error)
        ? { type: 'unconfirmed', text: unconfirmedText() }
        : { type: 'failed', text: errorText(error) };
    });
    run.onOutcome(item, outcome);
  }
  // Stays undefined when all calls were answered, and also when `isStopped` ended the run.
  return interruption;
}

export function outcomeOf({
  outcome: type,
  reason,
}: Pick<InvoiceEmailResult, 'outcome' | 'reason'>): InvoiceEmailOutcome {
  if (type === 'sent') return { type, text: i18next.t('invoiceEmails.result.sent', 'Envoyé') };
  if (type === 'rejected') return { type, text: skipReasonText(reason) };
  if (type === 'unconfirmed') return { type, text: unconfirmedText(), detail: reason };
  // A reason with a text of its own replaces the general sentence. Any other reason is kept in
  // `detail`, next to that sentence.
  const known = refusalText(reason ?? '');
  if (known) return { type, text: known };
  return {
    type,
    text: i18next.t('invoiceEmails.result.failed', 'Le serveur a refusé l’e-mail.'),
    detail: reason,
  };
}
