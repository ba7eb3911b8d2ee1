/*
 * Builds the question that comes before payments whose amount differs from that of the invoice.
 * Each transfer gets a line with the received and the due amount, and a red one if too much came
 * in. The caller waits for the promise and records nothing on a refusal. It uses i18next directly
 * because this is a plain function, where hooks cannot be called.
 */
import { Stack, Text } from '@mantine/core';
import i18next from 'i18next';
import { fullName, joined } from '#shared/documents/people.ts';
import { confirm } from '../../ui/pages/confirm.tsx';
import { shownAmount } from '../history/amounts.ts';
import type { ReconciliationRow } from './rows.ts';

/** Asks before transfers of other amounts settle their invoices, which have no room for part payments. */
export function confirmPaidInFull(rows: readonly ReconciliationRow[]): Promise<boolean> {
  // The rows must have an invoice, which the assertions below take for granted.
  const received = rows.map(({ invoice, payment }) => {
    // In cents: 12000 received for 10000 due leaves 2000, which gets the red line. For 8000
    // received the rest is -2000, and the line with both amounts has to suffice.
    const rest = payment.amountCents - invoice!.amountCents;
    return (
      <div key={payment.rowIndex}>
        <Text>
          {i18next.t('bankReconciliation.receivedOf', '{{invoice}} : {{received}} € reçus, {{due}} € dus', {
            invoice: joined(' · ', invoice!.number, fullName({ ...invoice!, name: invoice!.firstName })),
            received: shownAmount(payment.amountCents),
            due: shownAmount(invoice!.amountCents),
          })}
        </Text>
        {/* This one is paid in full, but the transfer may be meant for a brother's as well. */}
        {rest > 0 && (
          <Text c="red">
            {i18next.t(
              'bankReconciliation.receivedTooMuch',
              'Les {{amount}} € de trop ne seront notés pour aucune autre facture.',
              { amount: shownAmount(rest) },
            )}
          </Text>
        )}
      </div>
    );
  });
  // The number of rows picks the singular or the plural of the title.
  return confirm({
    title: i18next.t('bankReconciliation.paidInFull', {
      defaultValue_one: 'Cette facture est-elle payée en entier ?',
      defaultValue_other: 'Ces factures sont-elles payées en entier ?',
      count: rows.length,
    }),
    message: <Stack gap="xs">{received}</Stack>,
    yes: i18next.t('bankReconciliation.notePaidInFull', 'Noter comme payé'),
  });
}
