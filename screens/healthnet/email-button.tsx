/*
 * Shows a button that opens the e-mail dialog for one document. The dialog isn't imported here: it
 * is whatever is registered at the documentEmailDialog extension point, which receives the
 * document, the letter with its values and the callbacks.
 */
import { Button } from '@mantine/core';
import { IconMail } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Cents } from '#shared/money.ts';
import { shownAmount } from '../billing/history/amounts.ts';
import { documentEmailDialog } from '../record/extension-points.ts';
import { Slots } from '../shell/extensions.tsx';

interface Props {
  patientId: number;
  /**
   * The id belongs with its kind; pass on both together.
   */
  document: { kind: 'cnsMemo' | 'dietFacture'; id: number };
  /** The letter around it, which names the rest. */
  letter: 'invoice' | 'rappel1' | 'rappel2';
  number: string;
  date: string;
  amount: Cents;
  /**
   * Handed to the dialog as it is; this component doesn't call it itself.
   */
  onSent?(): unknown;
}

/** Mails a fee note or an invoice to the patient. */
export function EmailButton({ patientId, document, letter, number, date, amount, onSent }: Props) {
  const { t } = useTranslation();
  // The dialog is mounted only while this is true, so its own state starts afresh at each opening.
  const [isOpen, setOpen] = useState(false);
  // The names here are the ones the letter's template is filled with. The amount goes in as
  // finished text with its euro sign, no longer as cents.
  const values = { invoiceNumber: number, invoiceDate: date, amount: `${shownAmount(amount)} €` };
  return (
    <>
      <Button variant="default" leftSection={<IconMail size={16} />} onClick={() => setOpen(true)}>
        {t('invoiceEmails.send.title', 'Envoyer par e-mail')}
      </Button>
      {isOpen && (
        <Slots
          point={documentEmailDialog}
          props={{
            ...{ patientId, document, onSent },
            letter: { template: letter, values },
            onClose: () => setOpen(false),
          }}
        />
      )}
    </>
  );
}
