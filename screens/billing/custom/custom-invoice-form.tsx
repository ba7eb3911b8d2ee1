import { Button, CloseButton, Group, NumberInput, Select, Table, Textarea } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  bankAccountLabel,
  type CustomInvoice,
  type CustomInvoiceItem,
  customInvoiceDefaults,
  customTotal,
} from '#shared/billing/invoices/custom-invoices.ts';
import { localDay } from '#shared/dates.ts';
import { useAction, useAnswer, useRequest } from '../../data/operations.ts';
import { DateField } from '../../ui/date-field.tsx';
import { Dialog } from '../../ui/dialog.tsx';
import { Form } from '../../ui/form.tsx';
import { FormRow } from '../../ui/form-row.tsx';
import { shownAmount } from '../history/amounts.ts';
import { RecipientForm } from './recipient-form.tsx';

/** A line while it is typed: a number field gives a text until its number is complete. */
interface Line {
  key: string;
  date: string | null;
  quantity: string | number;
  unitPrice: string | number;
}

interface Draft
  extends Pick<
    CustomInvoice,
    'recipient_id' | 'bank_account_id' | 'issue_date' | keyof typeof customInvoiceDefaults
  > {
  lines: Line[];
}

const lineOf = (item?: CustomInvoiceItem): Line => ({
  key: crypto.randomUUID(),
  date: localDay(),
  quantity: '',
  unitPrice: '',
  ...item,
});
const itemOf = ({ date, quantity, unitPrice }: Line) => ({
  date: date ?? '',
  quantity: Number(quantity) || 0,
  unitPrice: Number(unitPrice) || 0,
});

export function CustomInvoiceForm({ invoice, onClose }: { invoice?: CustomInvoice; onClose(): void }) {
  const { t } = useTranslation();
  const [initial] = useState((): Draft => {
    const items: CustomInvoiceItem[] = JSON.parse(invoice?.items ?? '[]');
    const blank = {
      ...customInvoiceDefaults,
      recipient_id: 0,
      bank_account_id: null,
      issue_date: localDay(),
    };
    return { ...(invoice ?? blank), lines: items.length ? items.map(lineOf) : [lineOf()] };
  });
  const [draft, setDraft] = useState(initial);
  const change = (changes: Partial<Draft>) => setDraft((draft) => ({ ...draft, ...changes }));
  const [isAddingRecipient, setAddingRecipient] = useState(false);
  const recipients = useAnswer('get-custom-invoice-recipients', {}).data ?? [];
  const accounts = (useAnswer('get-doctor-bank-accounts', {}).data ?? []).filter(bankAccountLabel);

  const outcome = { done: t('customInvoicesPage.saved', 'Facture enregistrée.'), onSuccess: onClose };
  const request = useRequest();
  const create = useAction('create-custom-invoice', {
    ...outcome,
    onStored: ({ id }, body) => request('update-custom-invoice', { ...body, id }),
  });
  const update = useAction('update-custom-invoice', outcome);
  const items = draft.lines.map(itemOf);
  const save = () => {
    const bank_account_id = draft.bank_account_id ?? (accounts.length === 1 ? accounts[0]!.id : null);
    const body = { ...draft, bank_account_id, items };
    return invoice ? update.mutateAsync({ ...body, id: invoice.id }) : create.mutateAsync(body);
  };
  const text = (field: keyof typeof customInvoiceDefaults) => ({
    autosize: true,
    value: draft[field],
    onChange: (event: { currentTarget: { value: string } }) => change({ [field]: event.currentTarget.value }),
  });
  const title = invoice
    ? t('customInvoicesPage.editInvoice', 'Modifier la facture')
    : t('headers.invoiceStep1', 'Nouvelle facture');

  return (
    <Dialog onClose={onClose} size="wide" title={title}>
      <Form
        submit={t('ui.save', 'Enregistrer')}
        onSubmit={save}
        onCancel={onClose}
        isChanged={draft !== initial}
        isComplete={items.every(({ quantity, unitPrice }) => quantity > 0 && unitPrice > 0)}
      >
        <Group align="end" gap="md" wrap="nowrap">
          <Select
            flex={1}
            data-autofocus
            required
            searchable
            openOnFocus={!invoice}
            label={t('customInvoicesPage.recipient', 'Destinataire')}
            data={recipients.map(({ id, name }) => ({ value: String(id), label: name }))}
            value={draft.recipient_id ? String(draft.recipient_id) : null}
            onChange={(id) => change({ recipient_id: Number(id) })}
          />
          <Button variant="default" onClick={() => setAddingRecipient(true)}>
            {t('customInvoicesPage.newRecipient', 'Nouveau destinataire')}
          </Button>
        </Group>
        <FormRow spans={[3, 9]}>
          <DateField
            required
            label={t('consultationsInvoices.date', 'Date')}
            value={draft.issue_date || null}
            onChange={(day) => change({ issue_date: day ?? '' })}
          />
          {accounts.length > 1 && (
            <Select
              label={t('customInvoicesPage.bankAccount', 'Compte bancaire')}
              data={accounts.map((account) => ({
                value: String(account.id),
                label: bankAccountLabel(account),
              }))}
              value={draft.bank_account_id ? String(draft.bank_account_id) : null}
              onChange={(id) => change({ bank_account_id: Number(id) || null })}
            />
          )}
        </FormRow>
        <Textarea
          minRows={2}
          label={t('customInvoicesPage.introText', 'Introduction')}
          {...text('intro_text')}
        />
        <FormRow>
          <Textarea
            required
            label={t('customInvoicesPage.quantityHeader', 'Titre des quantités')}
            {...text('quantity_header')}
          />
          <Textarea
            required
            label={t('customInvoicesPage.unitPriceHeader', 'Titre des prix')}
            {...text('unit_price_header')}
          />
        </FormRow>
        <Lines
          lines={draft.lines}
          titles={{ quantity: draft.quantity_header, unitPrice: draft.unit_price_header }}
          onChange={(lines) => change({ lines })}
        />
      </Form>
      {isAddingRecipient && (
        <RecipientForm
          onClose={(saved) => {
            setAddingRecipient(false);
            if (saved) change({ recipient_id: saved.id });
          }}
        />
      )}
    </Dialog>
  );
}

function Lines(props: {
  lines: Line[];
  titles: Record<'quantity' | 'unitPrice', string>;
  onChange(lines: Line[]): void;
}) {
  const { lines, titles, onChange } = props;
  const { t } = useTranslation();
  const change = (line: Line, changes: Partial<Line>) =>
    onChange(lines.map((each) => (each === line ? { ...line, ...changes } : each)));
  const date = t('consultationsInvoices.date', 'Date');
  return (
    <Table layout="fixed" horizontalSpacing={4} withRowBorders={false}>
      <Table.Thead style={{ whiteSpace: 'pre-line' }}>
        <Table.Tr>
          <Table.Th>{date}</Table.Th>
          <Table.Th>{titles.quantity}</Table.Th>
          <Table.Th>{titles.unitPrice}</Table.Th>
          <Table.Th ta="end" w="7rem">
            {t('dashboard.amount', 'Montant')}
          </Table.Th>
          <Table.Td w="2.5rem" />
        </Table.Tr>
      </Table.Thead>
      <Table.Tbody>
        {lines.map((line) => (
          <Table.Tr key={line.key}>
            <Table.Td>
              <DateField
                required
                aria-label={date}
                value={line.date}
                onChange={(date) => change(line, { date })}
              />
            </Table.Td>
            {(['quantity', 'unitPrice'] as const).map((field) => (
              <Table.Td key={field}>
                <NumberInput
                  hideControls
                  allowNegative={false}
                  max={1_000_000}
                  decimalScale={2}
                  decimalSeparator=","
                  fixedDecimalScale={field === 'unitPrice'}
                  aria-label={titles[field]}
                  value={line[field]}
                  onChange={(value) => change(line, { [field]: value })}
                />
              </Table.Td>
            ))}
            <Table.Td ta="end">{shownAmount(customTotal([itemOf(line)]))}</Table.Td>
            <Table.Td>
              <CloseButton
                aria-label={t('customInvoicesPage.removeRow', 'Retirer la ligne')}
                disabled={lines.length === 1}
                onClick={() => onChange(lines.filter((each) => each !== line))}
              />
            </Table.Td>
          </Table.Tr>
        ))}
        <Table.Tr fw={600}>
          <Table.Td colSpan={2}>
            <Button variant="subtle" size="compact-sm" onClick={() => onChange([...lines, lineOf()])}>
              {t('customInvoicesPage.addRow', 'Ajouter une ligne')}
            </Button>
          </Table.Td>
          <Table.Td ta="end">{t('dashboard.total', 'Total')}</Table.Td>
          <Table.Td ta="end">{shownAmount(customTotal(lines.map(itemOf)))}</Table.Td>
        </Table.Tr>
      </Table.Tbody>
    </Table>
  );
}
