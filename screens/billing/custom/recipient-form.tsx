/*
 * Dialog for the name and address of an invoice recipient, working in one of two modes. Without a
 * `recipient` it creates one; with one it sends an edit measured against the record the form was
 * opened with. Either way the saved recipient reaches `onClose`, while cancelling calls `onClose`
 * with nothing.
 */
import { Textarea, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type AnswerOf, useAction, useRequest } from '../../data/operations.ts';
import { useRecordEdit } from '../../ui/edit/use-record-edit.ts';
import { Form } from '../../ui/forms/form.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';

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
    // Sends the typed card as an update of `base`: its id names the record, and `base` itself goes
    // along.
    onStored: (base, card) => request('update-custom-invoice-recipient', { id: base.id, ...card, base }),
  });
  const labels = {
    name: t('bankReconciliation.matchName', 'Nom'),
    address: t('customInvoicesPage.recipientAddress', 'Adresse'),
  };
  // Kept from the first render, like the two field states, so a later `recipient` prop can't
  // change what the edit is compared with.
  const [begun] = useState(recipient ?? null);
  const update = useRecordEdit('update-custom-invoice-recipient', {
    record: begun,
    // Limits the edit to the two fields shown here; `write` puts the id back.
    read: ({ name, address }: Recipient) => ({ name, address }),
    // `begun` can't be null here, because `save` takes this path only when it is set.
    write: (card) => ({ id: begun!.id, ...card }),
    // Half an address of each version would be wrong.
    together: { address: ['address'] },
    describe: (field) => ({
      name: labels[field as keyof typeof labels],
      ...(field === 'address' && { show: (value) => (value as Recipient).address }),
    }),
  });
  // A failed update skips `onClose`, so the dialog stays open with the typed text.
  const save = () =>
    begun ? update({ name, address }).then(onClose) : create.mutateAsync({ name, address });
  const title = recipient
    ? t('customInvoicesPage.editRecipient', 'Modifier le destinataire')
    : t('customInvoicesPage.newRecipient', 'Nouveau destinataire');
  return (
    <Dialog onClose={() => onClose()} title={title}>
      <Form submit={t('ui.save', 'Enregistrer')} onSubmit={save} onCancel={() => onClose()}>
        <TextInput
          data-autofocus
          required
          label={labels.name}
          value={name}
          onChange={(event) => setName(event.currentTarget.value)}
        />
        <Textarea
          required
          autosize
          minRows={4}
          spellCheck={false}
          label={labels.address}
          value={address}
          onChange={(event) => setAddress(event.currentTarget.value)}
        />
      </Form>
    </Dialog>
  );
}
