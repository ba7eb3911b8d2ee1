/*
 * Tells in words how an invoice was corrected. The stored JSON is parsed into changes, each is
 * turned into a sentence by its field, and those without a sentence are dropped. If nothing
 * remains, the whole section is left out, title included.
 */
import { Text, Title } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { type CnsCodeLine, totalOf } from '#shared/billing/act-line.ts';
import { printedDay } from '#shared/dates.ts';
import { asObject } from '#shared/json.ts';
import { shownAmount } from './amounts.ts';
import { usePayerWords } from './payer-words.ts';

/** One entry of an invoice's own record of changes. */
interface Change {
  field: string;
  changed_at: string;
  /**
   * The shape depends on `field`: a payer's name, a date, a list of acts or an object with an
   * amount. Hence `unknown`, and the checks before use.
   */
  old_value: unknown;
  new_value: unknown;
}

/** The corrections made since the invoice was written. Most invoices have none. */
export function InvoiceChanges({ changes }: { changes: string | null }) {
  const { t } = useTranslation();
  const wordOf = useChangeWords();
  // `flatMap` drops a change by returning an empty list, so an unknown field doesn't leave an
  // empty bullet.
  const told = readChanges(changes).flatMap((change) => {
    const words = wordOf(change);
    return words ? [{ words, at: change.changed_at }] : [];
  });
  if (!told.length) return null;
  return (
    <section>
      <Title order={3} mb="xs">
        {t('invoiceHistory.changes', 'Corrections')}
      </Title>
      <ul>
        {told.map(({ words, at }, index) => (
          <li key={`${at} ${index}`}>
            <Text span c="dimmed">
              {printedDay(at)}
            </Text>{' '}
            {words}
          </li>
        ))}
      </ul>
    </section>
  );
}

function useChangeWords() {
  const { t } = useTranslation();
  const { payerName } = usePayerWords();
  // A value that isn't text, such as null, means that no other payer was set, and is named like
  // the standard one.
  const payer = (name: unknown) => (typeof name === 'string' ? name : payerName('Classique'));
  // Acts are summed up as their total, since the full lists would be too long for one sentence.
  const total = (lines: unknown) =>
    Array.isArray(lines) ? `${shownAmount(totalOf(lines as CnsCodeLine[]))} €` : '';
  return ({ field, old_value: before, new_value: after }: Change): string | undefined => {
    if (field === 'payer') {
      return t('invoiceHistory.payerChange', 'Payeur : {{before}} → {{after}}', {
        before: payer(before),
        after: payer(after),
      });
    }
    if (field === 'created_at') {
      return t('invoiceHistory.dateChange', 'Date : {{before}} → {{after}}', {
        before: printedDay(String(before)),
        after: printedDay(String(after)),
      });
    }
    if (field === 'codes') {
      return t('invoiceHistory.actsChange', 'Actes : {{before}} → {{after}}', {
        before: total(before),
        after: total(after),
      });
    }
    // Only removed payments are left to handle here. Their amount is in the old value, and is
    // added only if it is a number.
    const { amount } = asObject(before);
    const sum = typeof amount === 'number' ? ` : ${shownAmount(amount)} €` : '';
    if (field === 'paid_by_cns')
      return t('invoiceHistory.cnsPaymentChange', 'Paiement de la CNS retiré') + sum;
    if (field === 'paid_by_patient')
      return t('invoiceHistory.paymentChange', 'Paiement du patient retiré') + sum;
  };
}

/** An unreadable history shows as empty, and doesn't break the panel. */
function readChanges(text: string | null): Change[] {
  try {
    const changes = JSON.parse(text ?? '[]');
    // Entries without a field, null among them, are dropped. Reversing puts the last recorded
    // change first; it works on the filtered copy.
    return Array.isArray(changes) ? changes.filter((change) => change?.field).reverse() : [];
  } catch {
    return [];
  }
}
