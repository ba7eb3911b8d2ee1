/*
 * Creates or edits a custom invoice in a dialog. One draft object holds the header fields and the
 * lines as they are typed; every field merges its change into it, and Lines hands back a whole new
 * list. On saving, the draft is reduced to the header fields and numeric items, then goes either
 * to the create action or to the record edit, depending on whether the form was opened with an
 * invoice. Both ways end in the same notice and close the dialog. A recipient can be added from
 * within the form and is then selected at once.
 */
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
import { localDay, printedDay } from '#shared/dates.ts';
import { notifySuccess } from '../../data/notifications.ts';
import { useAction, useAnswer, useRequest } from '../../data/operations.ts';
import { colon } from '../../data/text.ts';
import { useRecordEdit } from '../../ui/edit/use-record-edit.ts';
import { AmountField } from '../../ui/forms/amount-field.tsx';
import { ChoiceField } from '../../ui/forms/choice-field.tsx';
import { DateField } from '../../ui/forms/date-field.tsx';
import { Form } from '../../ui/forms/form.tsx';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { shownAmount } from '../history/amounts.ts';
import { RecipientForm } from './recipient-form.tsx';

/** A line while it is typed: a number field gives a text until its number is complete. */
interface Line {
  /**
   * React key of the row. It is made once and carried along by each edit, so a field keeps its
   * focus while typing and removing a line does not shift the others' inputs.
   */
  key: string;
  date: string | null;
  quantity: string | number;
  unitPrice: string | number;
}

/**
 * The editable header fields under the names the invoice uses, plus the lines in their typed form.
 */
interface Draft
  extends Pick<
    CustomInvoice,
    'recipient_id' | 'bank_account_id' | 'issue_date' | keyof typeof customInvoiceDefaults
  > {
  lines: Line[];
}

/**
 * Without an item this is a blank line dated today. With one, the spread comes last so that the
 * stored date, quantity and price win over the blanks.
 */
const lineOf = (item?: CustomInvoiceItem): Line => ({
  key: crypto.randomUUID(),
  date: localDay(),
  quantity: '',
  unitPrice: '',
  ...item,
});
/**
 * Picks the fields by name because a draft opened from an invoice also carries the rest of that
 * record, such as its id and its items text, which must not go into the request body.
 */
const headOf = (head: Omit<Draft, 'lines'>): Omit<Draft, 'lines'> => ({
  recipient_id: head.recipient_id,
  bank_account_id: head.bank_account_id,
  issue_date: head.issue_date,
  intro_text: head.intro_text,
  quantity_header: head.quantity_header,
  unit_price_header: head.unit_price_header,
});
/**
 * Unit prices are kept in whole currency units while shownAmount takes hundredths, so 12.5 is
 * passed as 1250. The result of customTotal goes to shownAmount without this factor.
 */
const shownItem = ({ date, quantity, unitPrice }: CustomInvoiceItem) =>
  `${printedDay(date)}${colon()} ${quantity} × ${shownAmount(unitPrice * 100)}`;
/**
 * Turns a typed line into numbers and drops its key and other extras. An empty or unfinished
 * number becomes 0, which lets totals be shown while typing and also keeps the form incomplete, as
 * both values must be above 0.
 */
const itemOf = ({ date, quantity, unitPrice }: Line) => ({
  date: date ?? '',
  quantity: Number(quantity) || 0,
  unitPrice: Number(unitPrice) || 0,
});

interface Props {
  /**
   * Absent for a new invoice.
   */
  invoice?: CustomInvoice;
  /** The account for a new one. */
  usualAccount?: number;
  onClose(): void;
}

export function CustomInvoiceForm({ invoice, usualAccount, onClose }: Props) {
  const { t } = useTranslation();
  // Built once and kept, because the form tells changes by comparing the draft with this very
  // object. Items are stored as JSON text; an empty list still gives one blank line, in keeping
  // with Lines, which does not let the last one be removed.
  const [initial] = useState((): Draft => {
    const items: CustomInvoiceItem[] = JSON.parse(invoice?.items ?? '[]');
    const blank = {
      ...customInvoiceDefaults,
      recipient_id: 0,
      bank_account_id: usualAccount ?? null,
      issue_date: localDay(),
    };
    return { ...(invoice ?? blank), lines: items.length ? items.map(lineOf) : [lineOf()] };
  });
  const [draft, setDraft] = useState(initial);
  // Merges into the latest draft, so two changes before the next render both survive. Each call
  // makes a new object, so typing a value and then restoring it still counts as a change.
  const change = (changes: Partial<Draft>) => setDraft((draft) => ({ ...draft, ...changes }));
  const [isAddingRecipient, setAddingRecipient] = useState(false);
  const recipients = useAnswer('get-custom-invoice-recipients', {}).data ?? [];
  // Accounts for which bankAccountLabel gives an empty result are left out, both from the choice
  // and from the count that decides whether a choice is shown.
  const accounts = (useAnswer('get-doctor-bank-accounts', {}).data ?? []).filter(bankAccountLabel);

  const finish = () => {
    notifySuccess(t('customInvoicesPage.saved', 'Facture enregistrée.'));
    onClose();
  };
  const request = useRequest();
  const create = useAction('create-custom-invoice', {
    onSuccess: finish,
    // Here the body is sent as an update of the record given as base, under its id, instead of as
    // another creation. The base goes along with the request.
    onStored: (base, body) => request('update-custom-invoice', { ...body, id: base.id, base }),
  });
  // Fixed when the form opens, so a refreshed invoice prop cannot change which record is being
  // edited or what the edit started from.
  const [begun] = useState(invoice ?? null);
  const labels = {
    recipient_id: t('customInvoicesPage.recipient', 'Destinataire'),
    bank_account_id: t('customInvoicesPage.bankAccount', 'Compte bancaire'),
    issue_date: t('consultationsInvoices.date', 'Date'),
    intro_text: t('customInvoicesPage.introText', 'Introduction'),
    quantity_header: t('customInvoicesPage.quantityHeader', 'Titre des quantités'),
    unit_price_header: t('customInvoicesPage.unitPriceHeader', 'Titre des prix'),
    items: t('invoiceLines.label', 'Actes'),
  };
  // Turns raw field values into readable text for describe. Fields without an entry, such as the
  // two column titles, have no function of their own here.
  const shown: Partial<Record<string, (value: unknown) => string>> = {
    recipient_id: (id) => recipients.find((each) => each.id === id)?.name ?? '',
    // Gives the label of the matching account, or an empty text when no listed account has this
    // id.
    bank_account_id: (id) =>
      accounts
        .filter((each) => each.id === id)
        .map(bankAccountLabel)
        .join(),
    issue_date: (day) => printedDay(String(day)),
    // The value is an object holding the items, not the list itself, because they are declared as
    // a group under together.
    items: (value) => (value as { items: CustomInvoiceItem[] }).items.map(shownItem).join('\n'),
  };
  const update = useRecordEdit('update-custom-invoice', {
    record: begun,
    // Brings a stored record into the shape that save passes to update: the same header fields,
    // and items parsed from their text without the amount, which the form does not send.
    read: ({ items, ...invoice }: CustomInvoice) => ({
      ...headOf(invoice),
      items: (JSON.parse(items) as CustomInvoiceItem[]).map(({ amount: _, ...item }) => item),
    }),
    // The assertion holds because save calls update only when there is a begun invoice.
    write: (values) => ({ ...values, id: begun!.id }),
    // Lines of two versions would add up to an invoice that nobody wrote.
    together: { items: ['items'] },
    // Only the introduction is marked as having lines.
    describe: (field) => ({
      name: labels[field as keyof typeof labels],
      show: shown[field],
      hasLines: field === 'intro_text',
    }),
  });
  const items = draft.lines.map(itemOf);
  const save = () => {
    // The account select is drawn only when there are several, so a single account is filled in
    // here without the user having seen a choice. With none or several and nothing chosen, it
    // stays null.
    const bank_account_id = draft.bank_account_id ?? (accounts.length === 1 ? accounts[0]!.id : null);
    const body = { ...headOf(draft), bank_account_id, items };
    // The update needs finish chained on, while create already runs it through onSuccess; chaining
    // it there too would notify and close twice. The promise is returned to the form in both
    // cases.
    return begun ? update(body).then(finish) : create.mutateAsync(body);
  };
  // Shared props for the three text areas, each bound to its own draft field.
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
          <ChoiceField
            flex={1}
            data-autofocus
            required
            openOnFocus={!invoice}
            label={labels.recipient_id}
            data={recipients.map(({ id, name }) => ({ value: String(id), label: name }))}
            value={draft.recipient_id ? String(draft.recipient_id) : null}
            onChoose={(id) => change({ recipient_id: Number(id) })}
          />
          <Button variant="default" onClick={() => setAddingRecipient(true)}>
            {t('customInvoicesPage.newRecipient', 'Nouveau destinataire')}
          </Button>
        </Group>
        <FormRow spans={[3, 9]}>
          <DateField
            means="lastOrSoon"
            required
            label={labels.issue_date}
            value={draft.issue_date || null}
            onChange={(day) => change({ issue_date: day ?? '' })}
          />
          {accounts.length > 1 && (
            <Select
              label={labels.bank_account_id}
              data={accounts.map((account) => ({
                value: String(account.id),
                label: bankAccountLabel(account),
              }))}
              value={draft.bank_account_id ? String(draft.bank_account_id) : null}
              onChange={(id) => change({ bank_account_id: Number(id) || null })}
            />
          )}
        </FormRow>
        <Textarea minRows={2} label={labels.intro_text} {...text('intro_text')} />
        <FormRow>
          <Textarea required label={labels.quantity_header} {...text('quantity_header')} />
          <Textarea required label={labels.unit_price_header} {...text('unit_price_header')} />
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
            // Closes the inner dialog in either case. Only a saved recipient is selected, so
            // cancelling leaves the earlier choice in place.
            setAddingRecipient(false);
            if (saved) change({ recipient_id: saved.id });
          }}
        />
      )}
    </Dialog>
  );
}

/**
 * Draws the editable rows with their amounts and the total. It keeps no state of its own: each
 * edit, addition or removal goes up as a new list, and the column titles follow what is typed in
 * the header fields.
 */
function Lines(props: {
  lines: Line[];
  titles: Record<'quantity' | 'unitPrice', string>;
  onChange(lines: Line[]): void;
}) {
  const { lines, titles, onChange } = props;
  const { t } = useTranslation();
  // Finds the line by identity, so it must be an object from the current list. The other lines are
  // passed on as the same objects.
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
                means="lastOrSoon"
                required
                aria-label={date}
                value={line.date}
                onChange={(date) => change(line, { date })}
              />
            </Table.Td>
            <Table.Td>
              <NumberInput
                hideControls
                allowNegative={false}
                max={1_000_000}
                decimalScale={2}
                decimalSeparator=","
                aria-label={titles.quantity}
                value={line.quantity}
                onChange={(quantity) => change(line, { quantity })}
              />
            </Table.Td>
            <Table.Td>
              <AmountField
                aria-label={titles.unitPrice}
                value={line.unitPrice}
                onChange={(unitPrice) => change(line, { unitPrice })}
              />
            </Table.Td>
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
