import type { BankPayment } from './statement.ts';

const payerLabel =
  /\b(?:donneur d.ordre|ordering party|auftraggeber|(?:virement|transfer) (?:de|from))\b\s*:?/i;
const remittanceLabel = /\b(?:communication|remittance info(?:rmation)?|mitteilung|motif)\s*:/i;

/** Finds the payer and the communication in a bank's transaction text by their labels. */
export function divided(message: string): Pick<BankPayment, 'message' | 'payerName' | 'remittanceInfo'> {
  const after = (label: RegExp, next: RegExp) =>
    message
      .split(label)[1]
      ?.split(next)[0]
      ?.replace(/^[\s,/-]+|[\s,/-]+$/g, '');
  return {
    message,
    payerName: after(payerLabel, remittanceLabel) ?? '',
    remittanceInfo: after(remittanceLabel, payerLabel) ?? message,
  };
}
