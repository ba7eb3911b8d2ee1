import { Button, Group, Stack, Text, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';
import { anomalyText } from '#shared/cns/anomalies.ts';
import { joined } from '#shared/documents/people.ts';
import { useInvoiceNumber } from '../../billing/history/history-rows.ts';
import { notifySuccess } from '../../data/notifications.ts';
import { useRequest } from '../../data/operations.ts';
import { errorText, refusalText } from '../../data/refusals.ts';
import { Dialog } from '../../ui/dialog.tsx';
import { useSaasAuth } from '../econnector/use-saas-auth.tsx';
import { SendButton } from './send-button.tsx';

/** Cancels memoires at the CNS, one after the other. Those that fail stay in the dialog with the reason. */
export function CancelMemoiresModal({ rows, onClose }: { rows: InvoiceHistoryRow[]; onClose(): void }) {
  const { t } = useTranslation();
  const request = useRequest();
  const { numberOf } = useInvoiceNumber();
  const { executeSaasAuth, isPending, SaasAuthModals } = useSaasAuth();
  const [items, setItems] = useState(rows.map((row) => ({ row, motif: '', error: '' })));

  /** Returns why it failed, or nothing. */
  async function cancel({ row, motif }: (typeof items)[number], saas: boolean): Promise<string | undefined> {
    if (!motif.trim()) return t('cnsCancel.reasonRequired', 'La raison de suppression est obligatoire');
    const { statut, anomalies } = await request('cancel-cns-invoice', {
      identifiantExterneDocumentAnnule: row.invoice_econnector_document_id ?? '',
      invoiceId: row.invoice_id!,
      motif,
      saas,
    });
    if (!statut)
      return refusalText('cns_document_refused', { reasons: anomalies.map(anomalyText).join(' ') });
  }
  const start = (saas: boolean) =>
    executeSaasAuth(async () => {
      const failed = [];
      for (const item of items) {
        const error = await cancel(item, saas).catch(errorText);
        if (error) failed.push({ ...item, error });
      }
      if (failed.length) return setItems(failed);
      notifySuccess(t('cnsCancel.done', 'La CNS a confirmé l’annulation.'));
      onClose();
    }, saas);

  return (
    <Dialog
      size="form"
      title={t('cnsCancel.title', 'Annuler auprès de la CNS')}
      onClose={() => isPending || onClose()}
    >
      <Stack gap="lg">
        <Text>
          {t(
            'cnsCancel.intro',
            'Un mémoire déposé doit être annulé à la CNS. Dès qu’elle le confirme, sa facture est supprimée définitivement.',
          )}
        </Text>
        {items.map((item, index) => (
          <TextInput
            key={item.row.invoice_id}
            required
            data-autofocus={index === 0 || undefined}
            readOnly={isPending}
            label={t('cnsCancel.reason', 'Motif pour la facture {{number}}, {{patient}}', {
              number: numberOf(item.row),
              patient: joined(
                ' ',
                item.row.patient_surname,
                item.row.patient_maiden_name,
                item.row.patient_name,
              ),
            })}
            value={item.motif}
            error={item.error}
            onChange={(event) =>
              setItems(items.with(index, { ...item, motif: event.currentTarget.value, error: '' }))
            }
            onKeyDown={({ key }) => key === 'Enter' && start(true)}
          />
        ))}
        <Group justify="end" gap="sm">
          <Button variant="default" disabled={isPending} onClick={onClose}>
            {t('ui.close', 'Fermer')}
          </Button>
          <SendButton variant="filled" color="red" loading={isPending} onSend={start}>
            {t('cnsCancel.submit', 'Annuler et supprimer')}
          </SendButton>
        </Group>
      </Stack>
      {SaasAuthModals}
    </Dialog>
  );
}
