import { Textarea, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type AnswerOf, useAction, useRequest } from '../../data/operations.ts';
import { Dialog } from '../../ui/dialog.tsx';
import { Form } from '../../ui/form.tsx';

export type Recipient = AnswerOf<'create-custom-invoice-recipient'>;

interface Props {
  recipient?: Recipient;
  /** Gets the recipient if one was saved. */
  onClose(saved?: Recipient): void;
}

export function RecipientForm({ recipient, onClose }: Props) {
  const { t } = useTranslation();
  const [name, setName] = useState(recipient?.name ?? '');
  const [address, setAddress] = useState(recipient?.address ?? '');
  const request = useRequest();
  const create = useAction('create-custom-invoice-recipient', {
    onSuccess: onClose,
    onStored: ({ id }, card) => request('update-custom-invoice-recipient', { id, ...card }),
  });
  const update = useAction('update-custom-invoice-recipient', { onSuccess: onClose });
  const save = () =>
    recipient
      ? update.mutateAsync({ id: recipient.id, name, address })
      : create.mutateAsync({ name, address });
  const title = recipient
    ? t('customInvoicesPage.editRecipient', 'Modifier le destinataire')
    : t('customInvoicesPage.newRecipient', 'Nouveau destinataire');
  return (
    <Dialog onClose={() => onClose()} title={title}>
      <Form submit={t('ui.save', 'Enregistrer')} onSubmit={save} onCancel={() => onClose()}>
        <TextInput
          data-autofocus
          required
          label={t('bankReconciliation.matchName', 'Nom')}
          value={name}
          onChange={(event) => setName(event.currentTarget.value)}
        />
        <Textarea
          required
          autosize
          minRows={4}
          spellCheck={false}
          label={t('customInvoicesPage.recipientAddress', 'Adresse')}
          value={address}
          onChange={(event) => setAddress(event.currentTarget.value)}
        />
      </Form>
    </Dialog>
  );
}
