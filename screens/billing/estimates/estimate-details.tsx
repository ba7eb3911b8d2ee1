/*
 * Shows one estimate with its acts, a link to its page and a button to bill it. The link carries
 * the id in the router state, which is where the estimate page reads it. Billing goes through
 * billEstimate with the `openInvoice` of this component.
 */
import { Button, Group } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { useAnswer } from '../../data/operations.ts';
import { Answered } from '../../ui/pages/states.tsx';
import { useInvoiceFlow } from '../entry/invoice-window.tsx';
import { ActList } from '../history/invoice-acts.tsx';
import { billEstimate } from './bill-estimate.ts';
import { ESTIMATE_PAGE } from './estimate-invoice.ts';

/** An estimate in the history's side panel. */
export function EstimateDetails({ id }: { id: number }) {
  const { t } = useTranslation();
  const found = useAnswer('get-estimation', { id });
  // billEstimate calls `openInvoice` at once if some acts are unbilled, otherwise only after the
  // user's yes.
  const { openInvoice, paymentModal } = useInvoiceFlow();
  // A deleted estimate keeps its link and acts but loses the billing button.
  return (
    <Answered by={found}>
      {(estimate) => (
        <>
          <Group gap="xs">
            <Button variant="default" component={Link} to={ESTIMATE_PAGE} state={{ estimationId: id }}>
              {t('invoiceDevisPage.open', 'Imprimer ou modifier')}
            </Button>
            {!estimate.invoice_deleted_at && (
              <Button variant="default" onClick={() => billEstimate(estimate, openInvoice)}>
                {t('invoiceHistory.bill', 'Facturer')}
              </Button>
            )}
          </Group>
          <ActList data={estimate.invoice_data} />
          {paymentModal}
        </>
      )}
    </Answered>
  );
}
