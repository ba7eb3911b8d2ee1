/*
 * Works through a list of memoires that shrinks as the CNS confirms them. Starting authenticates
 * once and then sends one cancellation after the other; each failure is kept with its text, and
 * the failures become the new list. Where the outcome is uncertain, the user is asked whether the
 * memoire was withdrawn, and the answer either removes it or makes it ready for another try. When
 * the list is empty, both paths end in the same message and close the dialog.
 */
import { Group, Stack, Text, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';
import { anomalyText } from '#shared/cns/anomalies.ts';
import { patientNameOf } from '#shared/documents/people.ts';
import { useInvoiceNumber } from '../../billing/history/history-rows.ts';
import { Refusal } from '../../data/bridge.ts';
import { notifySuccess } from '../../data/notifications.ts';
import { useRequest } from '../../data/operations.ts';
import { ExplainedError, errorText } from '../../data/refusals.ts';
import { Dialog, DialogCloseButton } from '../../ui/pages/dialog.tsx';
import { useSaasAuth } from '../econnector/use-saas-auth.tsx';
import { SendButton } from './send-button.tsx';
import { mayBeWithdrawn, WithdrawalQuestion } from './withdrawal-question.tsx';

/**
 * One memoire that is still to be cancelled, with what the user typed and how the last attempt
 * ended.
 */
interface Item {
  row: InvoiceHistoryRow;
  /**
   * Sent as typed; it is trimmed only to check that it isn't blank.
   */
  motif: string;
  /**
   * Typing in the field clears this text but leaves isOpen, so an unanswered question about the
   * withdrawal stays.
   */
  error?: string;
  /** The CNS may have cancelled it all the same. */
  isOpen?: boolean;
}

/** Cancels memoires at the CNS, one after the other. Those that fail stay in the dialog with the reason. */
export function CancelMemoiresModal({ rows, onClose }: { rows: InvoiceHistoryRow[]; onClose(): void }) {
  const { t } = useTranslation();
  const request = useRequest();
  const { numberOf } = useInvoiceNumber();
  const { executeSaasAuth, isPending, SaasAuthModals } = useSaasAuth();
  // Taken from the rows once, on opening. From then on the dialog keeps its own list, and later
  // changes to rows have no effect on it.
  const [items, setItems] = useState<Item[]>(() => rows.map((row) => ({ row, motif: '' })));

  /** Throws why it failed. */
  async function cancel({ row, motif }: Item, saas: boolean): Promise<void> {
    // Checked for each item before its request: a blank reason sends nothing for that memoire and
    // doesn't hold up the others.
    if (!motif.trim())
      throw new ExplainedError(t('cnsCancel.reasonRequired', 'La raison de suppression est obligatoire'));
    const { statut, anomalies } = await request('cancel-cns-invoice', {
      identifiantExterneDocumentAnnule: row.invoice_econnector_document_id ?? '',
      invoiceId: row.invoice_id!,
      motif,
      saas,
    });
    // The CNS can refuse in a regular answer, with no failed request. Throwing here lets start
    // treat both cases alike, with the anomalies as the reason.
    if (!statut) throw new Refusal('cns_document_refused', { reasons: anomalies.map(anomalyText).join(' ') });
  }
  // Takes what is still to be done. An empty list means that each memoire was confirmed by the CNS
  // or settled by the user as withdrawn.
  const goOn = (left: Item[]) => {
    if (left.length) return setItems(left);
    notifySuccess(t('cnsCancel.done', 'La CNS a confirmé l’annulation.'));
    onClose();
  };
  const settle = async (item: Item, isWithdrawn: boolean) => {
    // The back end has to record the answer first: if this request fails, the list isn't touched
    // and the question remains.
    await request('settle-memoire-cancellation', { invoiceId: item.row.invoice_id!, isWithdrawn });
    // A memoire that wasn't withdrawn is rebuilt from its row and reason alone, which drops the
    // error and isOpen, and with them the question. The item is found by identity, so it must be
    // an object of the current list.
    goOn(
      isWithdrawn
        ? items.filter((each) => each !== item)
        : items.with(items.indexOf(item), { row: item.row, motif: item.motif }),
    );
  };
  const start = (saas: boolean) =>
    executeSaasAuth(async () => {
      // Only failures are collected, so a memoire that the CNS has confirmed isn't sent again on
      // the next start. With three items of which the second fails, the dialog goes on with that
      // one.
      const failed: Item[] = [];
      // Each error is caught inside the loop, so one failure doesn't keep the following memoires
      // from being sent.
      for (const item of items) {
        try {
          await cancel(item, saas);
        } catch (error) {
          // Replaces the outcome of the attempt before: both the text and isOpen come from the new
          // error, while the reason typed is kept.
          failed.push({ ...item, error: errorText(error), isOpen: mayBeWithdrawn(error) });
        }
      }
      goOn(failed);
    }, saas);

  return (
    <Dialog
      size="form"
      title={t('cnsCancel.title', 'Annuler auprès de la CNS')}
      isBusy={isPending}
      onClose={onClose}
    >
      <Stack gap="lg">
        <Text>
          {t(
            'cnsCancel.intro',
            'Un mémoire déposé doit être annulé à la CNS. Dès qu’elle le confirme, sa facture est supprimée définitivement.',
          )}
        </Text>
        {items.map((item, index) => (
          <Stack key={item.row.invoice_id}>
            <TextInput
              required
              data-autofocus={index === 0 || undefined}
              readOnly={isPending}
              label={t('cnsCancel.reason', 'Motif pour la facture {{number}}, {{patient}}', {
                number: numberOf(item.row),
                patient: patientNameOf(item.row),
              })}
              value={item.motif}
              error={item.error}
              onChange={(event) =>
                setItems(items.with(index, { ...item, motif: event.currentTarget.value, error: undefined }))
              }
              onKeyDown={({ key }) => key === 'Enter' && start(true)}
            />
            {item.isOpen && <WithdrawalQuestion settle={(isWithdrawn) => settle(item, isWithdrawn)} />}
          </Stack>
        ))}
        <Group justify="end" gap="sm">
          <DialogCloseButton variant="default" disabled={isPending}>
            {t('ui.close', 'Fermer')}
          </DialogCloseButton>
          <SendButton variant="filled" color="red" loading={isPending} onSend={start}>
            {t('cnsCancel.submit', 'Annuler et supprimer')}
          </SendButton>
        </Group>
      </Stack>
      {SaasAuthModals}
    </Dialog>
  );
}
