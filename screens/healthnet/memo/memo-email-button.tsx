import { Button } from '@mantine/core';
import { IconMail } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { patientDue } from '#shared/healthnet/memo-state.ts';
import type { HealthNetMemo } from '#shared/healthnet/records.ts';
import { shownAmount } from '../../billing/history/amounts.ts';
import { documentEmailDialog } from '../../record/extension-points.ts';
import { Slots } from '../../shell/extensions.tsx';

interface Props {
  memo: HealthNetMemo;
  /** The letter around the fee note. */
  letter: 'invoice' | 'rappel1' | 'rappel2';
  onSent?(): unknown;
}

/** Mails a fee note to the patient, also as a reminder. */
export function MemoEmailButton({ memo, letter, onSent }: Props) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  const values = {
    invoiceNumber: String(memo.number),
    invoiceDate: printedDay(memo.date),
    amount: `${shownAmount(patientDue(memo))} €`,
  };
  return (
    <>
      <Button variant="default" leftSection={<IconMail size={16} />} onClick={() => setOpen(true)}>
        {t('invoiceEmails.send.title', 'Envoyer par e-mail')}
      </Button>
      {isOpen && (
        <Slots
          point={documentEmailDialog}
          props={{
            patientId: memo.patientId,
            document: { kind: 'cnsMemo', id: memo.id },
            letter: { template: letter, values },
            onSent,
            onClose: () => setOpen(false),
          }}
        />
      )}
    </>
  );
}
