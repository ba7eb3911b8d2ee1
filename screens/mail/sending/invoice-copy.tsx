import { Alert } from '@mantine/core';
import { DocumentLetter } from './document-letter.tsx';
import { type StepProps, useTexts } from './invoice-texts.ts';
import { skipReasonText } from './words.ts';

/** Sends an invoice again: the letter and its recipient can be changed first. */
export function InvoiceCopy({ prepared, isSending, setSending, onClose }: StepProps) {
  const textsOf = useTexts(prepared);
  const { item, row, document, fileName } = prepared.copy!;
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
      />
    </>
  );
}
