/*
 * Shows how a simulated total is shared out and turns a click on a payment method into onPay with
 * that choice. The methods and the doctor's bank accounts come from two requests and are combined
 * into one list of choices, with a button for each. The confirmations are local state: they lock
 * or unlock the buttons and aren't passed on with the choice.
 */
import { Button, Checkbox, Stack, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PidTotalResult } from '#shared/billing/direct-payment.ts';
import { directPaymentShares, type PaymentChoice, paymentChoices } from '#shared/billing/payments.ts';
import payment from '../../billing/entry/payment/payment-step.module.css';
import { moveBetweenButtons } from '../../billing/entry/payment/payment-step.tsx';
import { shownAmount } from '../../billing/history/amounts.ts';
import { usePaymentName } from '../../billing/payment-names.ts';
import { useAnswer } from '../../data/operations.ts';
import { isTypingInDialog } from '../../ui/pages/awaited-page.ts';
import { Answered, Empty } from '../../ui/pages/states.tsx';
import classes from './direct-payment.module.css';

/** The totals, the three confirmations that the CNS asks for, and the ways to pay. Choosing one validates. */
export function PatientPart({ total, onPay }: { total: PidTotalResult; onPay(choice: PaymentChoice): void }) {
  const { t } = useTranslation();
  const nameOf = usePaymentName();
  const methods = useAnswer('get-payment-methods-interface-settings', {});
  const accounts = useAnswer('get-doctor-bank-accounts', {});
  // The simulation step uses the same function on the same total when it builds the invoice, so
  // the amounts shown here are those that are sent.
  const { patientAmount, cnsAmount, totalAmount } = directPaymentShares(total);
  // The keys are the checkbox values, and their count is what the fieldset compares with. A
  // further entry here therefore gets its checkbox and becomes required without any other change.
  const confirmations = {
    doctor: t('checkboxGroup.validationMedecin', 'Le médecin valide ce mémoire'),
    patient: t('checkboxGroup.validationPersonneProtegee', 'Le patient accepte le paiement direct'),
    paid: t('checkboxGroup.acquittementParticipationPersonnelle', 'Le patient règle sa part'),
  };
  // Everything starts out ticked, so the payment buttons can be used at once. Unticking one leaves
  // 2 of 3, and as 2 < 3 the whole fieldset is disabled.
  const [confirmed, setConfirmed] = useState(Object.keys(confirmations));
  // Worked out again on each render, with an empty list standing in for an answer that hasn't
  // come, so the choices follow when the methods or the accounts arrive.
  const choices = paymentChoices(methods.data ?? [], accounts.data ?? [], 'new_pid');
  // The first choice takes the focus so that the keyboard alone can pay, except while the user is
  // typing in a dialog, where taking it would send the next keys to a payment button. The fieldset
  // carries the disabled state, which the browser applies to all the buttons in it.
  return (
    <Stack align="center" gap="lg" className={classes.side}>
      <div data-demo="simulation-total">
        <Text c="dimmed">{t('totalResultsCard.personalTotal', 'À payer par le patient')}</Text>
        <output className={payment.total}>{shownAmount(patientAmount)} €</output>
        <Text>
          {t('totalResultsCard.statTotal', 'La CNS paie {{cns}} € sur {{total}} €.', {
            cns: shownAmount(cnsAmount),
            total: shownAmount(totalAmount),
          })}
        </Text>
      </div>
      <Checkbox.Group value={confirmed} onChange={setConfirmed}>
        <Stack gap="xs" ta="start">
          {Object.entries(confirmations).map(([value, label]) => (
            <Checkbox key={value} value={value} label={label} />
          ))}
        </Stack>
      </Checkbox.Group>
      <Answered by={methods}>
        {() => (
          <fieldset
            className={payment.choices}
            data-demo="payment-choices"
            aria-label={t('invoiceClassicStep2.how', 'Moyen de paiement')}
            disabled={confirmed.length < Object.keys(confirmations).length}
            onKeyDown={moveBetweenButtons}
          >
            {choices.map((choice, index) => (
              <Button
                key={`${choice.method} ${choice.bankAccountId}`}
                data-demo={`pay ${choice.method}`}
                variant="default"
                size="lg"
                autoFocus={index === 0 && !isTypingInDialog()}
                onClick={() => onPay(choice)}
              >
                {nameOf(choice.method, choice.label)}
              </Button>
            ))}
            {!choices.length && (
              <Empty>
                {t(
                  'invoicePIDStep2.noMethod',
                  'Aucun moyen de paiement n’est proposé pour le paiement direct. Choisissez-en un dans les réglages.',
                )}
              </Empty>
            )}
          </fieldset>
        )}
      </Answered>
    </Stack>
  );
}
