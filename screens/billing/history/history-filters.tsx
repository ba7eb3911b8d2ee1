import { CloseButton, Select, TextInput } from '@mantine/core';
import { IconSearch } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { fullName } from '#shared/documents/people.ts';
import { usePatient } from '../../patients/current-patient.ts';
import type { HistoryView } from './history-view.ts';
import { usePayerWords } from './payer-words.ts';
import { PeriodField } from './period-field.tsx';

export interface ViewProps {
  view: HistoryView;
  change(view: Partial<HistoryView>): void;
}

/** What is looked for: whose invoices, who pays them, and of which days. */
export function HistoryFilters({ view, change, onGo }: ViewProps & { onGo(goal: 'list' | 'row'): void }) {
  const { t } = useTranslation();
  const { payerName, payers } = usePayerWords();
  return (
    <>
      <SearchField {...{ view, change, onGo }} />
      <Select
        aria-label={t('invoiceHistory.payer', 'Payeur')}
        placeholder={t('invoiceHistory.anyPayer', 'Tous les payeurs')}
        w="10.5rem"
        clearable
        data={payers.map((type) => ({ value: type, label: payerName(type) }))}
        value={view.payer}
        onChange={(payer) => change({ payer })}
      />
      <PeriodField period={view.period} onChange={(period) => change({ period })} />
    </>
  );
}

/** One field for names, matricule and invoice number. A patient whom another page asked for stands in it by name. */
function SearchField({ view, change, onGo }: ViewProps & { onGo(goal: 'list' | 'row'): void }) {
  const { t } = useTranslation();
  const patient = usePatient(view.patientId).data;
  const shown = patient ? fullName(patient) : view.text;
  return (
    <TextInput
      autoFocus
      aria-label={t('invoiceHistory.search', 'Patient ou n° de facture')}
      placeholder={t('invoiceHistory.search', 'Patient ou n° de facture')}
      w="17rem"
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
