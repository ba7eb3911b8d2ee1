import { CloseButton, Select, TextInput } from '@mantine/core';
import { IconSearch } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { fullName } from '#shared/documents/people.ts';
import { useAnswer } from '../../data/operations.ts';
import { usePatient } from '../../patients/current-patient.ts';
import { usePaymentName } from '../payment-names.ts';
import type { HistoryView } from './history-view.ts';
import { usePayerWords } from './payer-words.ts';
import { PeriodField } from './period-field.tsx';

export interface ViewProps {
  view: HistoryView;
  change(view: Partial<HistoryView>): void;
}

/** The history's filters: patient, payer and payment method, and period. */
export function HistoryFilters({ view, change, onGo }: ViewProps & { onGo(goal: 'list' | 'row'): void }) {
  return (
    <>
      <SearchField {...{ view, change, onGo }} />
      <PaymentField view={view} change={change} />
      <PeriodField period={view.period} onChange={(period) => change({ period })} />
    </>
  );
}

/** One field for payer and method, since a payment method implies that the patient paid. */
function PaymentField({ view, change }: ViewProps) {
  const { t } = useTranslation();
  const { payerName, payers } = usePayerWords();
  const nameOf = usePaymentName();
  const methods = useAnswer('get-payment-methods-interface-settings', {}).data ?? [];
  const offered = methods.flatMap(({ name, label, history_classic, history_pid }) =>
    name && (history_classic || history_pid) ? { value: `method ${name}`, label: nameOf(name, label) } : [],
  );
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
          items: [...offered, { value: 'method bank', label: nameOf('bank') }],
        },
      ]}
      value={(view.payer && `payer ${view.payer}`) ?? (view.method && `method ${view.method}`)}
      onChange={(choice) =>
        change({
          payer: choice?.startsWith('payer ') ? choice.slice(6) : null,
          method: choice?.startsWith('method ') ? choice.slice(7) : null,
        })
      }
    />
  );
}

/** One field for name, matricule and invoice number. A patient passed by another page is shown in it by name. */
function SearchField({ view, change, onGo }: ViewProps & { onGo(goal: 'list' | 'row'): void }) {
  const { t } = useTranslation();
  const patient = usePatient(view.patientId).data;
  const shown = patient ? fullName(patient) : view.text;
  return (
    <TextInput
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
        if (event.key === 'Escape') change({ text: '', patientId: null });
        if (event.key !== 'ArrowDown' && event.key !== 'Enter') return;
        event.preventDefault();
        onGo(event.key === 'Enter' ? 'row' : 'list');
      }}
    />
  );
}
