import { Button, Group } from '@mantine/core';
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import type { InvoiceStepState } from '#shared/billing/invoices/invoice-steps.ts';
import { fullName } from '#shared/documents/people.ts';
import { notifyWarning } from '../../../data/notifications.ts';
import { knownAnswer } from '../../../data/operations.ts';
import { usePatient } from '../../../patients/current-patient.ts';
import { useInstallation } from '../../../shell/context.ts';
import { invoicePages } from './classic-invoice.ts';

/** A patient's invoice. Without an id, it isn't sure that it was written. */
type Late = InvoiceStepState & { invoiceId?: number };

/** What takes away the notice of an invoice. */
const notices = new Map<string, () => void>();
const keyOf = ({ patientId, invoiceId }: Late) =>
  invoiceId ? `invoice ${invoiceId}` : `patient ${patientId}`;

function closeNotice(key: string): void {
  notices.get(key)?.();
  notices.delete(key);
}

/**
 * Names an invoice that was written, or failed, only after the user had gone on, and leads to its page: his patient may have
 * no tab. The notice stays until that page is open.
 */
export function useLateInvoiceNotice(patientId: number | undefined): (late: Late) => void {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const { doctor, user } = useInstallation();
  // Read while the page is open: the card may be merged into another one before its invoice is written.
  const card = usePatient(patientId ?? null).data;
  return (late) => {
    // Somebody else may be signed in by now.
    const now = knownAnswer('get-installation', {});
    if (now?.doctor !== doctor || now?.user?.userId !== user?.userId) return;
    const name = card ? fullName(card) : '';
    const [path, message, button] = late.invoiceId
      ? [
          invoicePages.print,
          t('invoiceClassicStep3.unprinted', 'Facture écrite, mais pas imprimée : {{name}}', { name }),
          t('commonButtons.print', 'Imprimer'),
        ]
      : [
          invoicePages.payment,
          t('invoiceClassicStep2.toCheck', 'Facture à vérifier : {{name}}', { name }),
          t('invoiceClassicStep2.openToCheck', 'Ouvrir'),
        ];
    closeNotice(keyOf(late));
    const notice = (
      <Group gap="md" wrap="nowrap">
        {message}
        <Button size="compact-sm" variant="light" onClick={() => navigate(path, { state: late })}>
          {button}
        </Button>
      </Group>
    );
    notices.set(keyOf(late), notifyWarning(notice));
  };
}

/** Takes the notice away once the invoice's page is on screen. */
export function useEndLateNotice(shown: Late | null): void {
  const key = shown && keyOf(shown);
  useEffect(() => {
    if (key) closeNotice(key);
  }, [key]);
}
