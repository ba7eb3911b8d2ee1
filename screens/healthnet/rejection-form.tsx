import { Textarea } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Form } from '../ui/forms/form.tsx';

interface Props {
  onReject(reason: string): Promise<unknown>;
  onClose(): void;
}

/** Notes why the CNS refuses a file as such, which it tells the practice outside the exchange. */
export function RejectionForm({ onReject, onClose }: Props) {
  const { t } = useTranslation();
  const [reason, setReason] = useState('');
  return (
    <Form
      submit={t('healthNet.files.rejectConfirm', 'Noter le rejet')}
      isFinal
      onSubmit={() => onReject(reason)}
      onCancel={onClose}
    >
      <Textarea
        label={t('healthNet.files.rejectReason', 'Motif donné par la CNS')}
        autoFocus
        autosize
        minRows={3}
        value={reason}
        onChange={({ currentTarget }) => setReason(currentTarget.value)}
      />
    </Form>
  );
}
