/*
 * Lays out the filter controls above the invoice history. None of them keeps filter values of its
 * own: each reads the shared `view` and reports a partial update through `change`, so the view
 * stays the single source of truth. The search field also reports, through `onGo`, that the user
 * wants to leave it for the results.
 */
import { CloseButton, Select, TextInput } from '@mantine/core';
import { IconSearch } from '@tabler/icons-react';
import type { Ref } from 'react';
import { useTranslation } from 'react-i18next';
import { fullName } from '#shared/documents/people.ts';
import { usePatient } from '../../patients/current-patient.ts';
import { ColumnChoice } from './extra-columns.tsx';
import type { HistoryView } from './history-view.ts';
import { MoreFilters } from './more-filters.tsx';
import { NumberDecoder } from './number-decoder.tsx';
import { usePayerWords, usePaymentOptions } from './payer-words.ts';
import { PeriodField } from './period-field.tsx';

export interface ViewProps {
  view: HistoryView;
  /**
   * Takes just the fields that differ; callers name those they want to reset as well.
   */
  change(view: Partial<HistoryView>): void;
}

interface SearchProps extends ViewProps {
  searchField: Ref<HTMLInputElement>;
  /**
   * Asks to move on to the results: `list` for the list alone, `row` to open an invoice too.
   */
  onGo(goal: 'list' | 'row'): void;
}

/** The history's filters: patient, payer and payment method, and period. */
export function HistoryFilters(search: SearchProps) {
  const { view, change } = search;
  return (
    <>
      <SearchField {...search} />
      <PaymentField view={view} change={change} />
      <PeriodField period={view.period} onChange={(period) => change({ period })} />
      <MoreFilters view={view} change={change} />
      <ColumnChoice />
      <NumberDecoder />
    </>
  );
}

/** One field for payer and method, since a payment method implies that the patient paid. */
function PaymentField({ view, change }: ViewProps) {
  const { t } = useTranslation();
  const { payerName, payers } = usePayerWords();
  const methods = usePaymentOptions();
  // Payers and methods share one select, so a prefix keeps their values apart. It is cut off again
  // in `onChange`: `payer ` has 6 characters and `method ` has 7, hence the two slice positions.
  const chosen = [
    ...view.payers.map((payer) => `payer ${payer}`),
    ...view.methods.map((method) => `method ${method}`),
  ];
  // The select can display a single value, so it appears empty if the view holds several payers or
  // methods. Each choice rewrites both lists, which makes payer and method exclude each other, and
  // clearing the field gives null and empties both.
  return (
    <Select
      aria-label={t('invoiceHistory.payment', 'Payeur ou paiement')}
      placeholder={t('invoiceHistory.payment', 'Payeur ou paiement')}
      w="11rem"
      clearable
      maxDropdownHeight="27rem"
      data={[
        {
          group: t('invoiceHistory.payer', 'Payeur'),
          items: payers.map((type) => ({ value: `payer ${type}`, label: payerName(type) })),
        },
        {
          group: t('invoiceHistory.paidBy', 'Payée par'),
          items: methods.map(({ value, label }) => ({ value: `method ${value}`, label })),
        },
      ]}
      value={chosen.length === 1 ? chosen[0] : null}
      onChange={(choice) =>
        change({
          payers: choice?.startsWith('payer ') ? [choice.slice(6)] : [],
          methods: choice?.startsWith('method ') ? [choice.slice(7)] : [],
        })
      }
    />
  );
}

/** One field for name, matricule and invoice number. A patient passed by another page is shown in it by name. */
function SearchField({ view, change, searchField, onGo }: SearchProps) {
  const { t } = useTranslation();
  const patient = usePatient(view.patientId).data;
  // A selected patient's name hides the search text. Typing therefore has to reset `patientId`
  // along with setting the text, or the field would go on showing the name.
  const shown = patient ? fullName(patient) : view.text;
  return (
    <TextInput
      ref={searchField}
      autoFocus
      aria-label={t('invoiceHistory.search', 'Patient ou n° de facture')}
      placeholder={t('invoiceHistory.search', 'Patient ou n° de facture')}
      w="15.5rem"
      autoComplete="off"
      leftSection={<IconSearch size={16} />}
      rightSection={
        shown && (
          <CloseButton
            size="sm"
            tabIndex={-1}
            aria-label={t('invoiceHistory.clearSearch', 'Effacer la recherche')}
            onClick={() => change({ text: '', patientId: null })}
          />
        )
      }
      value={shown}
      onFocus={(event) => event.currentTarget.select()}
      onChange={(event) => change({ text: event.currentTarget.value, patientId: null })}
      onKeyDown={(event) => {
        // Escape clears the search and then leaves at the next line, so its default behaviour is
        // not prevented.
        if (event.key === 'Escape') change({ text: '', patientId: null });
        if (event.key !== 'ArrowDown' && event.key !== 'Enter') return;
        // Keeps the arrow and Enter from also having their normal effect in the text field.
        event.preventDefault();
        // Enter opens the found invoice, while the down arrow just moves into the list.
        onGo(event.key === 'Enter' ? 'row' : 'list');
      }}
    />
  );
}
