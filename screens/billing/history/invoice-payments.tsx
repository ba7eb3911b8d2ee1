/*
 * Lists what was paid on an invoice and records what is still due. InvoicePayments splits the due
 * amount between patient and CNS and draws a form for each part above zero. PaymentLine opens a
 * correction or removes a payment, and NewPayment records one. When the invoice's own payment has
 * gone through, NewPayment looks for a linked invoice still owed and asks whether to collect it
 * too. The operation called depends on the payment's place: first, second or cns.
 */
import { ActionIcon, Button, Group, Stack, Text, Title, UnstyledButton } from '@mantine/core';
import { IconX } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';
import { type PaymentChoice, paymentChoices } from '#shared/billing/payments.ts';
import { printedDay, utcMoment } from '#shared/dates.ts';
import type { Cents } from '#shared/money.ts';
import { notifyError } from '../../data/notifications.ts';
import { useAction, useAnswer, useRequest } from '../../data/operations.ts';
import { DateField } from '../../ui/forms/date-field.tsx';
import { moveFocus } from '../../ui/lists/arrow-keys.ts';
import { confirm } from '../../ui/pages/confirm.tsx';
import { useFirstPress } from '../../ui/pages/first-press.ts';
import { useToday } from '../../ui/today.ts';
import { usePaymentName } from '../payment-names.ts';
import { shownAmount } from './amounts.ts';
import classes from './history.module.css';
import { openLinkedInvoices } from './linked-invoices.ts';
import { PaymentCorrection } from './payment-correction.tsx';
import { paymentsOf, type RecordedPayment, useOutcome } from './recorded-payments.ts';

/** The payments of an invoice, and the form for a new one. */
export function InvoicePayments({ row }: { row: InvoiceHistoryRow }) {
  const { t } = useTranslation();
  const payments = paymentsOf(row);
  const isDeleted = row.invoice_status === 'deleted';
  // Until the CNS has a payment date, its whole share counts as due from it, and the patient owes
  // the rest. With 10000 due and a CNS share of 8000, the forms ask for 8000 and 2000 cents. Once
  // the date is set, this is 0 and all that remains due falls to the patient.
  const dueByCns = row.invoice_paid_by_cns_at ? 0 : row.invoice_cns_amount;
  const dueByPatient = row.invoice_due_amount - dueByCns;
  // A deleted invoice that had payments still lists them, but without forms, corrections or
  // removals, since each of those tests isDeleted.
  if (isDeleted && !payments.length) return null;
  return (
    <Stack gap="sm">
      <Title order={3}>{t('invoiceHistory.payments', 'Paiements')}</Title>
      {payments.map((payment) => (
        <PaymentLine
          key={payment.place}
          row={row}
          payment={payment}
          // The second payment depends on the first, so only the last can be removed.
          canChange={!isDeleted && payment.amount > 0}
          canGo={!isDeleted && (row.invoice_is_pid ? payment.amount > 0 : payment === payments.at(-1))}
        />
      ))}
      {dueByPatient > 0 && !isDeleted && <NewPayment row={row} due={dueByPatient} />}
      {dueByCns > 0 && !isDeleted && <NewPayment row={row} due={dueByCns} isOwedByCns />}
    </Stack>
  );
}

/**
 * Keyed by the place of a payment, so a new place needs an entry here. The const assertion keeps
 * the exact operation names in the type.
 */
const removals = {
  first: 'reset-invoice-paid-by-patient-at',
  second: 'reset-invoice-paid-by-patient-at-2',
  cns: 'reset-invoice-paid-by-cns-at',
} as const;

function PaymentLine(props: {
  row: InvoiceHistoryRow;
  payment: RecordedPayment;
  /**
   * On a direct payment, every line above zero can be removed. On other invoices it is just the
   * last line of the list.
   */
  canGo: boolean;
  /**
   * False for an amount of zero and on a deleted invoice. The line is still shown, as a disabled
   * button.
   */
  canChange: boolean;
}) {
  const { row, payment, canGo, canChange } = props;
  const [isCorrected, setCorrected] = useState(false);
  const { t } = useTranslation();
  const nameOf = usePaymentName();
  const accounts = useAnswer('get-doctor-bank-accounts', {}).data;
  // The patient's payment on a direct-payment invoice has an operation of its own. Its other
  // places use the same ones as a classic invoice.
  const remove = useAction(
    row.invoice_is_pid && payment.place === 'first'
      ? 'reset-pid-invoice-paid-by-patient-at'
      : removals[payment.place],
    useOutcome(t('invoiceHistory.paymentRemoved', 'Paiement retiré.')),
  );
  // Undefined while the accounts load or when the payment names no known account. The line then
  // shows the name of the payment method.
  const account = accounts?.find(({ id }) => id === payment.bankAccountId)?.short;
  const amount = `${shownAmount(payment.amount)} €`;
  const removeIt = async () => {
    const question = {
      title: t('invoiceHistory.removePaymentTitle', 'Retirer ce paiement de {{amount}} ?', { amount }),
      yes: t('invoiceHistory.removePayment', 'Retirer'),
    };
    // The id is present because InvoiceDetails, which leads here, is mounted only for rows that
    // have one.
    if (await confirm(question)) remove.mutate({ id: row.invoice_id! });
  };
  return (
    <div className={classes.payments}>
      <UnstyledButton
        className={classes.payment}
        disabled={!canChange}
        title={canChange ? t('invoiceHistory.correct', 'Corriger') : undefined}
        onClick={() => setCorrected(true)}
      >
        <span>{printedDay(payment.at)}</span>
        <span>{account || (payment.method && nameOf(payment.method))}</span>
        <span>{amount}</span>
      </UnstyledButton>
      {canGo && (
        <ActionIcon size="sm" aria-label={t('invoiceHistory.removePayment', 'Retirer')} onClick={removeIt}>
          <IconX size={14} />
        </ActionIcon>
      )}
      {isCorrected && <PaymentCorrection {...{ row, payment }} onClose={() => setCorrected(false)} />}
    </div>
  );
}

/** One click on a payment method records the whole amount due, today or on the chosen day. */
function NewPayment({
  row,
  due,
  isOwedByCns,
}: {
  row: InvoiceHistoryRow;
  /**
   * Used for the wording alone. None of the operations below is sent an amount.
   */
  due: Cents;
  /**
   * Swaps the row of payment methods for a single button that names the payer.
   */
  isOwedByCns?: boolean;
}) {
  const { t } = useTranslation();
  const request = useRequest();
  const nameOf = usePaymentName();
  const today = useToday();
  // Three states: undefined means the field is untouched, null that it is empty or unreadable, and
  // a string is the chosen day.
  const [chosen, setDay] = useState<string | null>();
  // An untouched field follows today. A test with ?? would turn null into today as well, and a
  // payment could be recorded on a day the user had just cleared. As null, it disables the
  // buttons.
  const day = chosen === undefined ? today : chosen;
  const methods = useAnswer('get-payment-methods-interface-settings', {}).data ?? [];
  const accounts = useAnswer('get-doctor-bank-accounts', {}).data ?? [];
  const done = t('invoiceHistory.paymentAdded', 'Paiement enregistré.');
  const tell = useOutcome(done);
  const first = useAction('change-invoice-paid-by-patient-at', tell);
  const second = useAction('change-invoice-paid-by-patient-at-2', tell);
  const byPayer = useAction('change-invoice-paid-by-cns-at', tell);
  // While one payment is being recorded, all buttons of this form are disabled, so a second click
  // can't start another.
  const isBusy = first.isPending || second.isPending || byPayer.isPending;
  const id = row.invoice_id!;
  /** A payment of today is recorded with its time. */
  const timeOf = (paidOn: string) => (paidOn === today ? utcMoment() : paidOn);

  // Serves both this row and the linked invoice, so everything about the invoice is read from
  // `paid`, not from `row`.
  const payInvoice = (
    paid: InvoiceHistoryRow,
    { method, bankAccountId }: PaymentChoice,
    then?: () => void,
  ) => {
    if (!day) return;
    // The place depends on the invoice being paid: if the patient has a first payment date, this
    // one becomes the second.
    const rest = paid.invoice_paid_by_patient_at ? second : first;
    const payment = { time: timeOf(day), paymentMethod: method, bankAccountId, unlessPaid: true };
    // The follow-up runs only if the answer reports a change. When nothing was recorded, the
    // linked invoice isn't offered.
    rest.mutate({ id: paid.invoice_id!, ...payment }, { onSuccess: ({ changes }) => changes && then?.() });
  };
  const payLinked = async (choice: PaymentChoice) => {
    // A row has at most one child id, so the first result is enough. Without a child, or with one
    // that is fully paid, no question is asked.
    const [linked] = await openLinkedInvoices(request, [row]);
    if (!linked) return;
    const question = {
      title: t('invoiceHistory.payLinked', 'Encaisser aussi la facture liée, {{amount}} € ?', {
        amount: shownAmount(linked.invoice_due_amount),
      }),
      yes: t('invoiceHistory.payLinkedToo', 'Encaisser'),
      no: t('invoiceHistory.leaveLinkedDue', 'Non, elle reste due'),
      isHarmless: true,
      comesByItself: true,
    };
    // No follow-up is passed here, so the chain ends with the linked invoice and doesn't go on to
    // that one's own child. The choice and the day are those of the first click.
    if (await confirm(question)) payInvoice(linked, choice);
  };
  // The linked invoice is looked up after the main payment succeeds, outside the mutation. A
  // failure there needs its own catch, or it would end as an unhandled rejection without a
  // message.
  const pay = (choice: PaymentChoice) =>
    payInvoice(row, choice, () => void payLinked(choice).catch(notifyError));
  // Undefined if no account is marked is_cns or the accounts haven't loaded. The payment is then
  // sent without an account.
  const cnsAccount = accounts.find(({ is_cns }) => is_cns)?.id;
  return (
    <Stack gap="sm">
      <Group gap="sm" wrap="nowrap">
        <Text flex={1}>
          {t('invoiceHistory.receive', 'Encaisser {{amount}} € le', {
            amount: shownAmount(due),
          })}
        </Text>
        <DateField
          means="last"
          w="8.5rem"
          aria-label={t('invoiceHistory.paymentDay', 'Date du paiement')}
          value={day}
          onChange={setDay}
          onUnread={() => setDay(null)}
        />
      </Group>
      <Group gap="xs" data-pays onKeyDown={moveFocus} onClickCapture={useFirstPress()}>
        {isOwedByCns ? (
          <Button
            variant="default"
            disabled={!day || isBusy}
            onClick={() =>
              day && byPayer.mutate({ id, time: timeOf(day), bankAccountId: cnsAccount, unlessPaid: true })
            }
          >
            {t('invoiceHistory.paidByPayer', 'Payé par {{payer}}', {
              payer: row.invoice_is_pid ? 'CNS' : row.invoice_other_payer,
            })}
          </Button>
        ) : (
          paymentChoices(methods, accounts, row.invoice_is_pid ? 'history_pid' : 'history_classic').map(
            (choice) => (
              <Button
                key={`${choice.method} ${choice.bankAccountId}`}
                variant="default"
                disabled={!day || isBusy}
                onClick={() => pay(choice)}
              >
                {nameOf(choice.method, choice.label)}
              </Button>
            ),
          )
        )}
      </Group>
    </Stack>
  );
}
