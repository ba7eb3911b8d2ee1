/*
 * Asks for the day of the CNS decision and then bills the patient for the fee note. The day starts
 * as `decidedOn` and can be corrected before it is sent with the memo's id. On success this dialog
 * closes and the memo that the action answers with is opened.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { HealthNetMemo } from '#shared/healthnet/records.ts';
import { useAction } from '../../data/operations.ts';
import { DateField } from '../../ui/forms/date-field.tsx';
import { Form } from '../../ui/forms/form.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { openHealthNetModal } from '../modals.ts';

interface Props {
  memo: HealthNetMemo;
  decidedOn: string | null;
  onClose(): void;
}

/** Bills the patient what the CNS has finally refused. */
export function BillPatientDialog({ memo, decidedOn, onClose }: Props) {
  const { t } = useTranslation();
  // Null when no day is known. The submit handler asserts `day!`, so it relies on the required
  // field holding back an empty form.
  const [day, setDay] = useState(decidedOn);
  const bill = useAction('bill-healthnet-patient', {
    onSuccess({ id: memoId, patientId }) {
      onClose();
      openHealthNetModal('memo', { patientId, memoId });
    },
  });
  return (
    <Dialog title={t('healthNet.memo.billPatient', 'Facturer au patient')} onClose={onClose}>
      <Form
        submit={t('healthNet.memo.billPatient', 'Facturer au patient')}
        onSubmit={() => bill.mutateAsync({ id: memo.id, decisionDate: day! })}
        onCancel={onClose}
      >
        <DateField
          label={t('healthNet.memo.decisionOf', 'Date de la décision de la CNS')}
          required
          means="last"
          value={day}
          onChange={setDay}
        />
      </Form>
    </Dialog>
  );
}
