import { Button } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { type InvoiceStepState, visitOf } from '#shared/billing/invoices/invoice-steps.ts';
import { invoicePages } from './payment/classic-invoice.ts';

/** Leads from a payment back to its acts, which must still be in the patient's draft. */
export function ChangeActsButton({ state }: { state: InvoiceStepState }) {
  const { t } = useTranslation();
  const { patientId, latestInvoiceId } = state;
  return (
    <Button
      variant="subtle"
      component={Link}
      to={invoicePages.entry}
      state={{ patientId, latestInvoiceId, ...visitOf(state) }}
    >
      {t('invoiceClassicStep2.changeActs', 'Modifier les actes')}
    </Button>
  );
}
