/*
 * Offers a dialog that turns an invoice number in letters back into an id. The number is first
 * decoded locally with the doctor's data, and then searched for among the invoices, whose answer
 * takes precedence. The button is shown only where numbers in letters are in use or can be
 * decoded.
 */
import { ActionIcon, Alert, TextInput } from '@mantine/core';
import { IconKey } from '@tabler/icons-react';
import { use, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { decodeNumber } from '#shared/billing/invoices/invoice-number.ts';
import { makeRequest, useAnswer, WindowDoctor } from '../../data/operations.ts';
import { Form } from '../../ui/forms/form.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';

/** Tells the id behind a number in letters. A practice that has changed its numbers still gets old ones quoted. */
export function NumberDecoder() {
  const { t } = useTranslation();
  const format = useAnswer('get-billing-settings', {}).data?.invoiceNumberFormat;
  const owner = useAnswer('get-doctor', {}).data;
  const [isOpen, setOpen] = useState(false);
  const [typed, setTyped] = useState('');
  // Undefined before a try, an empty object when decoding failed, and an object with the id when
  // it worked. The two alerts tell these apart.
  const [decoded, setDecoded] = useState<{ id?: number }>();
  // Read here because decode runs as an event handler, where React's `use` can't be called.
  const doctor = use(WindowDoctor);
  const decode = async () => {
    const id = decodeNumber(typed, owner);
    if (!id) return setDecoded({});
    // An invoice from the doctor's other database has another id here.
    const filters = [{ id: 'invoice_id', value: typed.trim() }];
    const { keys } = await makeRequest('get-invoices', { filters }, doctor);
    // Keys in the history aren't all numbers, so the first numeric one is taken as the invoice's
    // id. If the search finds none, the decoded id is shown.
    setDecoded({ id: keys.find((key) => typeof key === 'number') ?? id });
  };
  // This return must stay below the hooks, which have to run on every render. If the format is set
  // but the doctor has no letters_key, the dialog still opens, and its error explains what is
  // missing.
  if (format !== 'encrypted-number' && !owner?.letters_key) return null;
  const title = t('invoiceCodeModal.title', 'Décoder un numéro de facture');
  return (
    <>
      <ActionIcon variant="default" aria-label={title} title={title} onClick={() => setOpen(true)}>
        <IconKey size={16} />
      </ActionIcon>
      <Dialog opened={isOpen} title={title} onClose={() => setOpen(false)}>
        <Form guard={false} submit={t('invoiceCodeModal.decode', 'Décoder')} onSubmit={decode}>
          <TextInput
            required
            data-autofocus
            label={t('invoiceCodeModal.encodedString', 'Numéro en lettres')}
            value={typed}
            onChange={(event) => {
              setTyped(event.currentTarget.value);
              // A result belongs to the text it was decoded from, so any edit clears it.
              setDecoded(undefined);
            }}
          />
          {decoded?.id && <Alert title={decoded.id} />}
          {decoded && !decoded.id && (
            <Alert color="red">
              {owner?.letters_key
                ? t('invoiceCodeModal.decodeError', 'Ce n’est pas un numéro de ce médecin.')
                : t(
                    'invoiceCodeModal.noHealthId',
                    'Les numéros en lettres demandent l’identifiant eSanté du médecin.',
                  )}
            </Alert>
          )}
        </Form>
      </Dialog>
    </>
  );
}
