/*
 * Draws a filter button with a count, and the popover behind it. Statuses, payers and methods are
 * lists of their own in the view, while the other filters share `more`, a record keyed by column
 * id. The component keeps no state: its inputs read from the view and hand their new value to
 * `change`. A filter that becomes empty is taken out of `more`, which the count relies on.
 */
import {
  ActionIcon,
  Checkbox,
  Indicator,
  Input,
  MultiSelect,
  NumberInput,
  Popover,
  SimpleGrid,
  TextInput,
} from '@mantine/core';
import { IconFilter } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import type { InvoiceListStatus } from '#shared/billing/invoices/invoice-status.ts';
import { cents } from '#shared/money.ts';
import { DateField } from '../../ui/forms/date-field.tsx';
import { extraColumnTitles } from './extra-columns.tsx';
import type { ViewProps } from './history-filters.tsx';
import { usePayerWords, usePaymentOptions } from './payer-words.ts';
import { statusWords } from './status-mark.tsx';

/**
 * Each is stored as a pair, first day and last day, with null for an open end. The id serves as
 * key in `more` and as key of the title.
 */
const dayFilters = [
  'invoice_paid_by_patient_at',
  'invoice_paid_by_cns_at',
  'invoice_paid_by_other_payer',
] as const;
/**
 * Stored as pairs too, in cents, though they are typed in euros.
 */
const amountFilters = ['invoice_total_amount', 'invoice_patient_amount', 'invoice_cns_amount'] as const;
/**
 * Stored as the plain text typed, the invoice id included.
 */
const textFilters = [
  'patient_surname',
  'patient_name',
  'patient_matricule',
  'patient_email',
  'invoice_id',
] as const;

/** The filters that are rarely needed. They all apply together, and with those of the page's head. */
export function MoreFilters({ view, change }: ViewProps) {
  const { t } = useTranslation();
  const { payers, payerName } = usePayerWords();
  const methods = usePaymentOptions();
  const { more } = view;
  // Replaces one filter and leaves the others. The old entry is dropped first and comes back only
  // if the new value says something.
  const set = (id: string, value: unknown) => {
    const { [id]: _, ...others } = more;
    // Flattening lets a single value and a pair pass the same test. [null, 5000] is set, while
    // [null, null], an empty text and an unchecked box are not. Zero is let through by name,
    // because an amount of 0 is a real limit.
    const isSet = [value].flat().some((part) => part || part === 0);
    change({ more: isSet ? { ...others, [id]: value } : others });
  };
  // Most labels are borrowed from the extra columns, and the two written out here win over an
  // entry of the same id. The cast hides a gap: a filter id added above without a title in either
  // place would get an undefined label.
  const titles = {
    ...Object.fromEntries(
      Object.entries(extraColumnTitles).map(([id, { key, french }]) => [id, t(key, french)]),
    ),
    invoice_total_amount: t('columnsConfig.totalAmount', 'Total'),
    invoice_id: t('columnsConfig.number', 'N°'),
  } as Record<string, string>;
  // The order matters: the index of a word is also the position in the stored pair, 0 for the
  // start and 1 for the end.
  const ends = [t('invoiceHistory.from', 'de'), t('invoiceHistory.to', 'à')];
  // A filter that isn't set reads as a pair open at both ends. The callers change it through
  // `with`, which returns a copy, so the view's own array stays as it was. Typing 50 as the upper
  // amount of an unset filter gives [null, 5000].
  const rangeOf = <End,>(id: string) => (Array.isArray(more[id]) ? more[id] : [null, null]) as (End | null)[];
  // Keeps the lists of the selects inside the popover's own DOM. In a portal, a press on an option
  // would count as a click outside and close the popover.
  const inside = { withinPortal: false };
  // Payers and methods add one together, and only if at least two are chosen between them: one
  // payer and one method add 1, one payer alone adds 0. Statuses aren't counted.
  const count = Object.keys(more).length + Number(view.payers.length + view.methods.length > 1);
  return (
    <Popover
      position="bottom-end"
      shadow="md"
      width="52rem"
      trapFocus
      returnFocus
      clickOutsideEvents={['mousedown']}
    >
      <Indicator label={count} size={16} disabled={!count}>
        <Popover.Target>
          <ActionIcon
            variant="default"
            aria-label={t('invoiceHistory.moreFilters', 'Plus de filtres')}
            title={t('invoiceHistory.moreFilters', 'Plus de filtres')}
          >
            <IconFilter size={16} />
          </ActionIcon>
        </Popover.Target>
      </Indicator>
      <Popover.Dropdown>
        <SimpleGrid cols={3}>
          <MultiSelect
            label={t('columnsConfig.status', 'État')}
            comboboxProps={inside}
            data={Object.entries(statusWords).map(([value, { key, french }]) => ({
              value,
              label: t(key, french),
            }))}
            value={[...view.statuses]}
            onChange={(statuses) => change({ statuses: statuses as InvoiceListStatus[] })}
          />
          <MultiSelect
            label={t('columnsConfig.payer', 'Payeur')}
            comboboxProps={inside}
            data={[...new Set([...payers, ...view.payers])].map((value) => ({
              value,
              label: payerName(value) || value,
            }))}
            value={[...view.payers]}
            onChange={(chosen) => change({ payers: chosen })}
          />
          <MultiSelect
            label={titles.invoice_payment_method}
            comboboxProps={inside}
            data={methods}
            value={[...view.methods]}
            onChange={(chosen) => change({ methods: chosen })}
          />
          {dayFilters.map((id) => (
            <Input.Wrapper key={id} label={titles[id]} labelElement="div">
              <SimpleGrid cols={2} spacing="xs">
                {ends.map((end, at) => (
                  <DateField
                    isInPopover
                    means={at ? 'lastOrSoon' : 'last'}
                    key={end}
                    aria-label={`${titles[id]}, ${end}`}
                    placeholder={end}
                    after={(at && rangeOf<string>(id)[0]) || undefined}
                    value={rangeOf<string>(id)[at] ?? null}
                    onChange={(day) => set(id, rangeOf(id).with(at, day))}
                  />
                ))}
              </SimpleGrid>
            </Input.Wrapper>
          ))}
          {amountFilters.map((id) => (
            <Input.Wrapper key={id} label={`${titles[id]} €`} labelElement="div">
              <SimpleGrid cols={2} spacing="xs">
                {ends.map((end, at) => {
                  // Cents become euros for the field, 1250 being shown as 12.5. It is passed as a
                  // default value, so the field keeps its own text while typing, and the
                  // conversion to cents and back can't rewrite a half-typed decimal.
                  const amount = rangeOf<number>(id)[at] ?? null;
                  return (
                    <NumberInput
                      key={end}
                      aria-label={`${titles[id]}, ${end}`}
                      placeholder={end}
                      hideControls
                      allowNegative={false}
                      decimalScale={2}
                      decimalSeparator=","
                      defaultValue={amount === null ? '' : amount / 100}
                      onChange={(typed) => set(id, rangeOf(id).with(at, typed === '' ? null : cents(typed)))}
                    />
                  );
                })}
              </SimpleGrid>
            </Input.Wrapper>
          ))}
          {textFilters.map((id) => (
            <TextInput
              key={id}
              label={titles[id]}
              value={String(more[id] ?? '')}
              onChange={(event) => set(id, event.currentTarget.value)}
            />
          ))}
          <Checkbox
            mt="xl"
            label={t('invoiceHistory.onlyPid', 'Paiements directs seulement')}
            checked={!!more.invoice_is_pid}
            onChange={(event) => set('invoice_is_pid', event.currentTarget.checked)}
          />
        </SimpleGrid>
      </Popover.Dropdown>
    </Popover>
  );
}
