/*
 * Offers one invoice for mailing through the editable letter form, with an optional mark on the
 * invoice afterwards. The prepared data supplies the text, recipient and document; DocumentLetter
 * does the sending and calls back once the mail is sent, which is when the mark is requested.
 */
import { Alert, Checkbox } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isToBeSent } from '#shared/billing/invoices/invoice-history.ts';
import { useAction } from '../../data/operations.ts';
import { DocumentLetter } from './document-letter.tsx';
import { type StepProps, useTexts } from './invoice-texts.ts';
import { skipReasonText } from './words.ts';

/** Sends an invoice again: the letter and its recipient can be changed first. */
export function InvoiceCopy({ prepared, isSending, setSending, onClose }: StepProps) {
  const textsOf = useTexts(prepared);
  // The copy must be present: the invoice dialog chooses this step when it is.
  const { item, row, document, fileName } = prepared.copy!;
  const { t } = useTranslation();
  const markSent = useAction('mark-invoices-as-mail-sent');
  const [isMarked, setMarked] = useState(true);
  // Decides both whether the checkbox appears and whether the mark can be set. The box starts
  // ticked, so an invoice still to be sent is marked unless the user unticks it.
  const canMark = isToBeSent(row);
  const texts = textsOf('invoice', row, item.recipientName);
  return (
    <>
      {item.skipReason === 'unconfirmed' && (
        <Alert color="yellow" mb="md">
          {skipReasonText('unconfirmed')}
        </Alert>
      )}
      <DocumentLetter
        {...{ document, fileName, isSending, setSending, onClose }}
        sender={prepared.sender!.email}
        proposed={{ ...texts, recipient: item.recipient ?? '' }}
        onSent={() => canMark && isMarked && markSent.mutate({ ids: [row.invoice_id!] })}
      >
        {canMark && (
          <Checkbox
            label={t('invoiceHistory.markAsMailSent', {
              defaultValue_one: 'La marquer comme envoyée',
              defaultValue_other: 'En marquer {{count}} comme envoyées',
              count: 1,
            })}
            checked={isMarked}
            disabled={isSending}
            onChange={(event) => setMarked(event.currentTarget.checked)}
          />
        )}
      </DocumentLetter>
    </>
  );
}
