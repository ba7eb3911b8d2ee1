/*
 * Prepares the mailing of the selected invoices and picks the step that carries it out: the letter
 * form if the preparation contains a copy, otherwise the list. The first result is held in state
 * and handed to that step, while the sending state is kept here so that the dialog cannot be
 * closed during a run.
 */
import { useQuery } from '@tanstack/react-query';
import { useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { InvoiceEmailProps } from '../../billing/email-points.ts';
import { useRequest } from '../../data/operations.ts';
import { ExplainedError } from '../../data/refusals.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { InvoiceCopy } from './invoice-copy.tsx';
import { InvoiceMails } from './invoice-mails.tsx';
import { type Prepared, prepare } from './invoice-texts.ts';
import { SenderNotice } from './sender-notice.tsx';

const MOST_AT_ONCE = 500;

/** Mails the selected invoices and reminders: first who gets what, then the progress and each outcome. */
export function InvoiceEmailSendDialog(props: InvoiceEmailProps) {
  const { t } = useTranslation();
  const request = useRequest();
  const [isSending, setSending] = useState(false);
  const tooMany = t('invoiceEmails.send.tooMany', 'Choisissez au plus {{most}} factures à la fois.', {
    most: MOST_AT_ONCE,
  });
  // Asked once and never refetched: the list must hold still while it is sent.
  const prepared = useQuery({
    queryKey: ['invoice-email-run', useId()],
    // With 501 invoices the query fails with the explanation before anything is requested; exactly
    // 500 still pass.
    queryFn: () =>
      props.invoiceIds.length > MOST_AT_ONCE
        ? Promise.reject(new ExplainedError(tooMany))
        : prepare(request, props.invoiceIds),
    gcTime: 0,
  });
  const [held, hold] = useState<Prepared>();
  // Setting state while rendering is sound here because the condition turns false at once: React
  // renders again with the held value, and later results are ignored.
  if (prepared.data && !held) hold(prepared.data);
  return (
    <Dialog
      size={held?.copy ? 'form' : 'wide'}
      title={t('invoiceEmails.send.title', 'Envoyer par e-mail')}
      onClose={isSending ? undefined : props.onClose}
    >
      <Answered by={{ ...prepared, data: held }}>
        {(found) => {
          if (!found.sender || found.sender.smtpMissing)
            return <SenderNotice email={found.sender?.email} onClose={props.onClose} />;
          const Step = found.copy ? InvoiceCopy : InvoiceMails;
          return <Step {...props} {...{ isSending, setSending }} prepared={found} />;
        }}
      </Answered>
    </Dialog>
  );
}
