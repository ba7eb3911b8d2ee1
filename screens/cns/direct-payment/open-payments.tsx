/*
 * Lists direct payments that may have been made but have no invoice, and lets the user settle each
 * one. The list comes from one query and can be narrowed by a filter, so it serves the alerts as
 * well as the payment steps. Each entry ends in the same action, whose `received` flag says
 * whether the CNS paid: true writes the invoice, false gives the acts free to be billed again.
 */
import { Alert, Button, Code, Group, Stack, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { printedMoment } from '#shared/dates.ts';
import { shownAmount } from '../../billing/history/amounts.ts';
import { notifySuccess } from '../../data/notifications.ts';
import { type AnswerOf, useAction, useAnswer } from '../../data/operations.ts';
import { confirm } from '../../ui/pages/confirm.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { Answered } from '../../ui/pages/states.tsx';

export type OpenPaymentRow = AnswerOf<'get-open-direct-payments'>[number];

/** Among the alerts: the payments that may have been made and have no invoice. */
export function OpenPaymentsSection() {
  const { t } = useTranslation();
  return (
    <Section title={t('openPayment.section', 'Paiements directs à vérifier')}>
      <OpenPayments />
    </Section>
  );
}

/**
 * Without `only`, all payments are listed. The finalize step narrows them to its own request key,
 * the check for earlier payments to the patient. If none match, nothing is shown. A `staleTime` of
 * 0 has the list fetched again on mount, as another workstation may have settled a payment
 * meanwhile.
 */
export function OpenPayments({ only = () => true }: { only?(payment: OpenPaymentRow): boolean }) {
  return (
    <Answered by={useAnswer('get-open-direct-payments', {}, { staleTime: 0 })}>
      {(payments) =>
        payments.filter(only).map((payment) => <OpenPayment key={payment.requestKey} {...payment} />)
      }
    </Answered>
  );
}

/**
 * `isAccepted` means that the CNS has paid and only the invoice is missing. Such a payment can't
 * be released here: the second button and the reference to check with the CNS appear only while
 * the outcome is unknown.
 */
function OpenPayment({ requestKey, isAccepted, patient, sentAt, cnsAmount, simulationId }: OpenPaymentRow) {
  const { t } = useTranslation();
  const settle = useAction('settle-direct-payment', {
    // The message follows from the `received` value that was sent, not from the answer.
    onSuccess: (_, { received }) =>
      notifySuccess(
        received
          ? t('openPayment.written', 'La facture est enregistrée.')
          : t('openPayment.released', 'Les actes peuvent être facturés à nouveau.'),
      ),
  });
  // Only this way asks first, since a wrong release can lead to a second payment. Declining sends
  // nothing and leaves the payment open. Both buttons are disabled while a settlement is pending,
  // so one can't be sent on top of another.
  const release = async () => {
    const question = {
      title: t('openPayment.releaseTitle', 'La CNS n’a pas payé ?'),
      message: t(
        'openPayment.releaseMessage',
        'Si elle a payé malgré tout, refaire ce paiement le ferait payer deux fois.',
      ),
      yes: t('openPayment.release', 'Abandonner ce paiement'),
    };
    if (await confirm(question)) settle.mutate({ requestKey, received: false });
  };
  return (
    <Alert
      color="yellow"
      role="alert"
      title={
        isAccepted
          ? t(
              'invoicePaymentModal.invoiceWriteFailed',
              'La CNS a payé, mais la facture n’a pas pu être enregistrée',
            )
          : t('openPayment.unknown', 'La CNS a peut-être payé')
      }
    >
      <Stack gap="sm">
        <Text>
          {patient}, {printedMoment(sentAt)}, {shownAmount(cnsAmount)} €
        </Text>
        {!isAccepted && (
          <Text>
            {t(
              'openPayment.unknownNext',
              'Sa réponse n’est pas arrivée. Ne refaites pas ce paiement : vérifiez-le d’abord auprès de la CNS, sous cette référence :',
            )}{' '}
            <Code>{simulationId}</Code>
          </Text>
        )}
        <Group gap="sm">
          <Button
            variant="default"
            disabled={settle.isPending}
            onClick={() => settle.mutate({ requestKey, received: true })}
          >
            {isAccepted
              ? t('openPayment.write', 'Enregistrer la facture')
              : t('openPayment.paid', 'La CNS a payé : enregistrer la facture')}
          </Button>
          {!isAccepted && (
            <Button variant="default" disabled={settle.isPending} onClick={release}>
              {t('openPayment.notPaid', 'La CNS n’a pas payé')}
            </Button>
          )}
        </Group>
      </Stack>
    </Alert>
  );
}
