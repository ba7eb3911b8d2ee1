/*
 * Turns the given sessions into lines of an ordinary invoice and hands them to the payment modal.
 * The caller decides which sessions come in, as none is filtered out here. Each line keeps the
 * session's id as its source, which ties the invoice back to it. The button stays disabled until
 * the prices have loaded, because the lines can't be priced without them.
 */
import { Button } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { blankCodeLine, type CnsCodeLine } from '#shared/billing/act-line.ts';
import { fullName } from '#shared/documents/people.ts';
import { type ActPrices, actAmountAtDate } from '#shared/healthnet/amounts.ts';
import type { HealthNetConfig } from '#shared/healthnet/config.ts';
import type { HealthNetPatient, HealthNetSession } from '#shared/healthnet/records.ts';
import { cents, euros } from '#shared/money.ts';
import { useInvoicePaymentModal } from '../../billing/entry/invoice-window.tsx';
import { useActPrices } from '../act-prices.ts';

interface Props {
  patient: HealthNetPatient;
  sessions: readonly HealthNetSession[];
  config: HealthNetConfig;
}

/** Bills the sessions that the CNS doesn't cover on an ordinary invoice, whose write also settles them. */
export function BillRefusedSessions({ patient, sessions, config }: Props) {
  const { t } = useTranslation();
  const prices = useActPrices();
  const { openPaymentModal, paymentModal } = useInvoicePaymentModal();
  const bill = () =>
    prices &&
    openPaymentModal({
      flow: 'classic',
      state: {
        patientId: patient.id,
        selectedPatient: fullName(patient),
        codesCNS: sessions.map((session) => lineOf(session, config, prices)),
      },
    });
  return (
    <>
      {/* They are billed before the invoice is printed, which needs the dialog still. */}
      {sessions.length > 0 && (
        <Button variant="default" disabled={!prices} onClick={bill}>
          {t('healthNet.sessions.privateInvoice', 'Facturer au patient')}
        </Button>
      )}
      {paymentModal}
    </>
  );
}

function lineOf(session: HealthNetSession, { labels }: HealthNetConfig, prices: ActPrices): CnsCodeLine {
  const { id, acte, date, isIndemnity, amount } = session;
  // An indemnity carries its own amount, while an act is priced by its code at the date of the
  // session, not at today's. An act with no price at that date gets 0. Both branches must yield
  // the same unit, which euros converts for the line.
  const price = isIndemnity ? cents(amount) : (actAmountAtDate(acte, date, prices) ?? 0);
  return {
    ...blankCodeLine('1'),
    code: acte,
    desc: labels[isIndemnity ? 'indemnities' : 'acts'][acte] ?? acte,
    tarif: euros(price),
    dateOfService: date,
    sources: [{ kind: 'healthnetSession', id, created_at: null }],
  };
}
