/*
 * Offers a patient's estimates as buttons, each of which hands the parent the start of an invoice.
 * That start is built while rendering, not on the click, because the label is summarized from the
 * same codes that `onChoose` receives.
 */
import { Button } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { summarizeToothCodes } from '#shared/billing/codes/tooth-codes.ts';
import { printedDay } from '#shared/dates.ts';
import { useAnswer } from '../../data/operations.ts';
import { shownAmount } from '../history/amounts.ts';
import { invoiceFromEstimate } from './estimate-invoice.ts';

interface Props {
  patientId: number;
  /** On which the acts were done, today by default. */
  day?: string;
  onChoose(invoice: ReturnType<typeof invoiceFromEstimate>): void;
}

/** One button for each of the patient's estimates that hasn't become an invoice yet. */
export function EstimateButtons({ patientId, day: doneOn, onChoose }: Props) {
  const { t } = useTranslation();
  // Undefined until there is an answer, and then nothing is rendered.
  const estimates = useAnswer('get-not-converted-estimations', { patientId }).data;
  return estimates?.map((estimate) => {
    const invoice = invoiceFromEstimate(patientId, estimate, doneOn);
    // The day the estimate was made, not `doneOn`. It stands in for the label if the codes give an
    // empty summary.
    const day = printedDay(estimate.invoice_created_at);
    return (
      <Button
        key={estimate.estimation_id}
        variant="outline"
        size="compact-sm"
        maw="16rem"
        title={`${day} · ${shownAmount(estimate.invoice_total_amount)} €`}
        onClick={() => onChoose(invoice)}
      >
        {t('invoiceStatus.estimation', 'Devis')} {summarizeToothCodes(invoice.codesCNS) || day}
      </Button>
    );
  });
}
