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

/** What takes away the notice of an invoice, by its id. */
const notices = new Map<number, () => void>();

/**
 * Names an invoice that was written only after the user had gone on, and leads to its paper: his patient may have no tab.
 * The notice stays until the paper is open.
 */
export function useUnprintedNotice(): (written: InvoiceStepState & { invoiceId: number }) => void {
  const navigate = useNavigate();
  const { doctor, user } = useInstallation();
  return (written) => {
    // Somebody else may be signed in by now.
    const now = knownAnswer('get-installation', {});
    if (now?.doctor !== doctor || now?.user?.userId !== user?.userId) return;
    const open = () => navigate(invoicePages.print, { state: written });
    const notice = <Unprinted patientId={written.patientId!} doctor={doctor!} open={open} />;
    notices.set(written.invoiceId, notifyWarning(notice));
  };
}

/** Takes the notice away once the invoice's paper is on screen. */
export function useIsPaperOpen(invoiceId: number | undefined): void {
  useEffect(() => {
    if (!invoiceId) return;
    notices.get(invoiceId)?.();
    notices.delete(invoiceId);
  }, [invoiceId]);
}

/** The notices are drawn outside the account, so they are told whose it is. */
function Unprinted({ patientId, doctor, open }: { patientId: number; doctor: string; open(): unknown }) {
  const { t } = useTranslation();
  const card = usePatient(patientId, doctor).data;
  return (
    <Group gap="md" wrap="nowrap">
      {t('invoiceClassicStep3.unprinted', 'Facture écrite, mais pas imprimée : {{name}}', {
        name: card ? fullName(card) : '',
      })}
      <Button size="compact-sm" variant="light" onClick={open}>
        {t('commonButtons.print', 'Imprimer')}
      </Button>
    </Group>
  );
}
