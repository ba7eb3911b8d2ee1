/*
 * A dialog that changes the day of a recorded payment and, unless the CNS paid, its method and
 * account. The form starts from the payment's own values, and saving stays off until something
 * differs from them. On save, the payment's place and the kind of invoice pick one of four
 * operations, which gets the new values together with the old ones.
 */
import { Select } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';
import { paymentChoices } from '#shared/billing/payments.ts';
import { dayOfMoment } from '#shared/dates.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { DateField } from '../../ui/forms/date-field.tsx';
import { Form } from '../../ui/forms/form.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { usePaymentName } from '../payment-names.ts';
import { shownAmount } from './amounts.ts';
import { type RecordedPayment, useOutcome } from './recorded-payments.ts';

interface Props {
  row: InvoiceHistoryRow;
  payment: RecordedPayment;
  onClose(): void;
}

/** Corrects the day of a payment, and how it was made. The amount stays. */
export function PaymentCorrection({ row, payment, onClose }: Props) {
  const { t } = useTranslation();
  const nameOf = usePaymentName();
  const methods = useAnswer('get-payment-methods-interface-settings', {}).data ?? [];
  const accounts = useAnswer('get-doctor-bank-accounts', {}).data ?? [];
  const { place, at, method, bankAccountId } = payment;
  // The payment holds a moment but the field edits a day, so changes are judged against this day.
  const received = dayOfMoment(at);
  const [day, setDay] = useState<string | null>(received);
  const [chosen, setChosen] = useState(keyOf({ method, bankAccountId }));
  const tell = useOutcome(t('invoiceHistory.paymentCorrected', 'Paiement corrigé.'));
  const first = useAction('change-invoice-paid-by-patient-at', tell);
  const ofDirectPayment = useAction('change-pid-invoice-paid-by-patient-at', tell);
  const second = useAction('change-invoice-paid-by-patient-at-2', tell);
  const byPayer = useAction('change-invoice-paid-by-cns-at', tell);

  // Direct-payment and classic invoices have their own settings for which methods are offered.
  const offered = paymentChoices(methods, accounts, row.invoice_is_pid ? 'history_pid' : 'history_classic');
  // A method that is no longer offered stays the payment's own.
  const present = {
    method: method ?? '',
    bankAccountId,
    label: accounts.find(({ id }) => id === bankAccountId)?.short ?? undefined,
  };
  // Compared by key, since the objects are built separately. Adding the present choice in front
  // also gives the select its current value while the settings are still loading.
  const choices = offered.some((choice) => keyOf(choice) === keyOf(present))
    ? offered
    : [present, ...offered];
  const save = async () => {
    // A match is certain: `chosen` starts as the key of the present choice, which is among the
    // choices, and later comes from the select's own options.
    const choice = choices.find((each) => keyOf(each) === chosen)!;
    const id = row.invoice_id!;
    // The hour of a payment whose day is right stays too.
    const time = day === received ? at : day!;
    const shown = { time: at, paymentMethod: method, bankAccountId };
    // For the CNS the select is hidden, and just the day is sent as new.
    if (place === 'cns') await byPayer.mutateAsync({ id, time, shown });
    else {
      // The second place is tested first, so the special operation for direct payments applies to
      // the patient's first payment alone.
      const change = place === 'second' ? second : row.invoice_is_pid ? ofDirectPayment : first;
      // These names hide the outer ones: here they are the new choice, while `shown` was built
      // above from the old values.
      const { method: paymentMethod, bankAccountId } = choice;
      await change.mutateAsync({ id, time, paymentMethod, bankAccountId, shown });
    }
    // Reached only after the operation succeeded. If it fails, the await throws and the dialog
    // stays open with what was entered.
    onClose();
  };
  return (
    <Dialog
      onClose={onClose}
      title={t('invoiceHistory.correctPayment', 'Corriger le paiement de {{amount}} €', {
        amount: shownAmount(payment.amount),
      })}
    >
      <Form
        submit={t('ui.save', 'Enregistrer')}
        onSubmit={save}
        onCancel={onClose}
        isChanged={day !== received || chosen !== keyOf(present)}
        isComplete={day !== null && (place === 'cns' || !chosen.startsWith(' '))}
      >
        <DateField
          required
          data-autofocus
          means="last"
          label={t('invoiceHistory.paymentDay', 'Date du paiement')}
          value={day}
          onChange={setDay}
          onUnread={() => setDay(null)}
        />
        {place !== 'cns' && (
          <Select
            allowDeselect={false}
            label={t('invoiceHistory.column.paymentMethod', 'Moyen de paiement')}
            data={choices.map((choice) => ({
              value: keyOf(choice),
              label: nameOf(choice.method, choice.label),
            }))}
            value={chosen}
            onChange={(key) => setChosen(key!)}
          />
        )}
      </Form>
    </Dialog>
  );
}

/**
 * Makes a choice into a string, as the select needs: method "bank" with account 3 gives "bank 3".
 * Null and an empty text give the same key, so a payment without a method matches its present
 * choice. Such a key starts with a space, which the form takes as incomplete until a method is
 * chosen.
 */
const keyOf = ({ method, bankAccountId }: { method: string | null; bankAccountId: number | null }) =>
  `${method ?? ''} ${bankAccountId ?? ''}`;
