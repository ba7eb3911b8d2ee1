/*
 * Takes a payment in one click: PayButtons supplies the method and this form adds the day. The day
 * starts as today, and the buttons stay disabled while it is missing or lies outside the range
 * from `payableFrom` to today.
 */
import { Group, Stack, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PaymentChoice } from '#shared/billing/payments.ts';
import { printedDay } from '#shared/dates.ts';
import type { Cents } from '#shared/money.ts';
import { shownAmount } from '../../billing/history/amounts.ts';
import { DateField } from '../../ui/forms/date-field.tsx';
import { useToday } from '../../ui/today.ts';
import { PayButtons } from './pay-buttons.tsx';

interface Props {
  due: Cents;
  /** What is paid, where it is more than one document. */
  about?: string;
  /** The first day that the payment may carry. */
  payableFrom: string;
  /**
   * Set by the caller while a payment is being recorded. It disables the buttons, so a second
   * click can't pay twice.
   */
  isBusy: boolean;
  onPay(payment: { label: string; choice: PaymentChoice; paidAt: string }): void;
}

/** What a patient owes, the day on which he pays it, and how. */
export function PaymentForm({ due, about, payableFrom, isBusy, onPay }: Props) {
  const { t } = useTranslation();
  const today = useToday();
  // Null once the field holds something that can't be read as a day, so an earlier valid day isn't
  // used by mistake.
  const [paidAt, setPaidAt] = useState<string | null>(today);
  // Compares the days as strings, which is right only for the form year-month-day with leading
  // zeros. Both ends count: from "2025-03-10" to a today of "2025-03-14", the 10th and the 14th
  // pass and the 15th fails.
  const isPossible = !!paidAt && paidAt >= payableFrom && paidAt <= today;
  // `paidAt!` holds because the buttons are disabled without a day. The range error needs a day to
  // judge, so an empty field shows none.
  return (
    <Stack gap="lg" align="center">
      <Text fz="2.5rem" fw={600}>
        {shownAmount(due)} €
      </Text>
      {about && <Text c="dimmed">{about}</Text>}
      <PayButtons
        isBusy={isBusy || !isPossible}
        onPay={(payment) => payment && onPay({ ...payment, paidAt: paidAt! })}
      />
      <Group gap="sm" align="start">
        <DateField
          label={t('healthNet.memo.paidOn', 'Payé le')}
          means="last"
          value={paidAt}
          onChange={setPaidAt}
          onUnread={() => setPaidAt(null)}
          error={
            paidAt &&
            !isPossible &&
            t('healthNet.memo.paidRange', 'Entre le {{from}} et le {{to}}', {
              from: printedDay(payableFrom),
              to: printedDay(today),
            })
          }
        />
      </Group>
    </Stack>
  );
}
