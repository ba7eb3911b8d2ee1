/*
 * Offers the deposit of an invoice at the CNS, the check of a send that is still open, or the
 * notice that the memoire is there. MemoireSending decides whether a row has anything to show, and
 * Deposit then holds the state for that one invoice, in a compact form when it sits in a cell.
 * While a send runs the parent is locked, and once a document id is known the parent receives the
 * CNS's pages as its paper.
 */
import { Button, Text } from '@mantine/core';
import { IconSend } from '@tabler/icons-react';
import { use, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useInvoiceNumber } from '../../billing/history/history-rows.ts';
import type { MemoireSendingProps } from '../../billing/memoire-points.ts';
import { notifyWarning } from '../../data/notifications.ts';
import { useAction, useAnswer, useRequest, WindowDoctor } from '../../data/operations.ts';
import { useSaasAuth } from '../econnector/use-saas-auth.tsx';
import { depositErrorText } from './memoire-findings.ts';
import { memoireOriginals } from './originals.ts';
import { SendButton } from './send-button.tsx';
import { SentToCns } from './sent-to-cns.tsx';
import { CnsTransmissionCheckModal, SendError } from './transmission-check-modal.tsx';

/** Deposits a classic memoire at the CNS, or says that it is there. */
export function MemoireSending(props: MemoireSendingProps) {
  const { row } = props;
  const isDepositable =
    row.invoice_v2 && !row.invoice_is_pid && !row.invoice_other_payer_id && row.invoice_status !== 'deleted';
  // An accepted invoice passes even if it can't be deposited now, for example because it was
  // deleted since, so that its notice still shows.
  if (!row.invoice_id || !(isDepositable || row.invoice_econnector_accepted)) return null;
  // The key remounts Deposit for another invoice, so a document id or a send result doesn't carry
  // over from one invoice to the next.
  return <Deposit key={row.invoice_id} {...props} invoiceId={row.invoice_id} />;
}

function Deposit(props: MemoireSendingProps & { invoiceId: number }) {
  const { row, invoiceId, complementInformation, isCell, replacePaper, setLocked } = props;
  const { t } = useTranslation();
  const request = useRequest();
  const doctor = use(WindowDoctor);
  const { executeSaasAuth, SaasAuthModals } = useSaasAuth();
  // Fixed at mount, so a retry after a failure carries the same document id. A later change of the
  // prop has no effect.
  const [identifiantExterneDocument] = useState(() => props.documentId ?? crypto.randomUUID());
  const [isChecking, setChecking] = useState(false);
  const open = useAnswer('get-open-memoire-sends', {}).data?.find((send) => send.invoiceId === invoiceId);
  const send = useAction('econnector-send-mh', {
    done: t('invoiceClassicStep3.sentToEconnectorSuccessfully', 'Le mémoire est déposé à la CNS.'),
    // A cell reports the error as a notification; elsewhere it appears under the button, so it is
    // shown in one place only.
    onError: (error) => isCell && notifyWarning(depositErrorText(error, t)),
  });
  useEffect(() => setLocked?.(send.isPending), [send.isPending, setLocked]);

  // After a later payment, the CNS's page would show what is no longer true.
  const storedId = row.invoice_cns_original_current ? row.invoice_econnector_document_id : null;
  // Until the row says that it is accepted, the id comes from the send's own answer, so the pages
  // can appear before the row is refreshed.
  const originalId = row.invoice_econnector_accepted ? storedId : send.data?.identifiantExterneDocument;
  const fileName = `Facture_${useInvoiceNumber().numberOf(row)}`;
  const [showsOriginal, setShowsOriginal] = useState(false);
  // The paper may resolve to undefined, when the CNS returned no pages or loading them failed. The
  // sentence about the original therefore waits for the result instead of relying on the id.
  useEffect(() => {
    const paper = replacePaper && originalId ? memoireOriginals(originalId, fileName, doctor) : undefined;
    replacePaper?.(paper);
    void Promise.resolve(paper).then((found) => setShowsOriginal(!!found));
  }, [originalId, fileName, doctor, replacePaper]);

  if (row.invoice_econnector_accepted || send.isSuccess) {
    if (isCell)
      return (
        <Text span inherit c="var(--mantine-color-green-light-color)">
          OK
        </Text>
      );
    // The focus moves only after a send from here, not when an accepted invoice is merely opened.
    return (
      <SentToCns movesFocus={send.isSuccess}>
        {showsOriginal && (
          <span data-testid="cns-originals-shown">
            {t('cnsOriginals.invoiceShown', 'Son original est affiché.')}
          </span>
        )}
      </SentToCns>
    );
  }
  const size = isCell ? 'compact-xs' : undefined;
  const start = (saas: boolean) =>
    executeSaasAuth(
      () => send.mutate({ invoiceId, identifiantExterneDocument, complementInformation, saas }),
      saas,
    );
  const check = () => {
    send.reset();
    setChecking(true);
  };
  // The list of open sends may already name the send that is running; testing isPending first
  // keeps the loading button in place until it ends.
  return (
    <>
      {open && !send.isPending ? (
        <Button variant="default" size={size} onClick={check}>
          {isCell
            ? t('cnsMemoire.check', 'À vérifier')
            : t('historyRowMenu.checkCnsTransmission', 'Vérifier la transmission CNS')}
        </Button>
      ) : (
        <SendButton
          size={size}
          leftSection={!isCell && <IconSend size={16} />}
          loading={send.isPending}
          onSend={start}
        >
          {isCell
            ? t('cnsMemoire.send', 'Envoyer')
            : t('invoiceClassicStep3.sendToEconnector', 'Envoyer à la CNS')}
        </SendButton>
      )}
      {send.error && !isCell && <SendError text={depositErrorText(send.error, t)} />}
      {SaasAuthModals}
      {isChecking && (
        <CnsTransmissionCheckModal
          isAccepted={open?.state === 'accepted'}
          settle={(received) => request('econnector-resolve-memoire-send', { invoiceId, received })}
          onClose={() => setChecking(false)}
        />
      )}
    </>
  );
}
