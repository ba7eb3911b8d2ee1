/*
 * Defines the optional columns of the invoice history and lets the user choose among them. The
 * choice is a list of column names in local storage, which the table's hook and the checkbox
 * popover both read through `useChosen`, so they need no props between them. The titles object is
 * the master list: its keys give the type of a column name, the order on screen and the
 * checkboxes. Each name also has a width and a cell renderer, from which the hook builds the
 * finished column descriptions.
 */
import { ActionIcon, Checkbox, Popover, Stack } from '@mantine/core';
import { useLocalStorage } from '@mantine/hooks';
import { IconColumns3 } from '@tabler/icons-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';
import { printedDay } from '#shared/dates.ts';
import { joined } from '#shared/documents/people.ts';
import { text } from '../../data/text.ts';
import { usePaymentName } from '../payment-names.ts';
import { shownAmount } from './amounts.ts';

/** The columns that the history shows only on request, by the name of their filter and their order. */
export const extraColumnTitles = {
  patient_surname: text('invoiceHistory.column.surname', 'Nom'),
  patient_name: text('invoiceHistory.column.name', 'Prénom'),
  patient_matricule: text('invoiceHistory.column.matricule', 'Matricule'),
  patient_email: text('invoiceHistory.column.email', 'E-mail'),
  invoice_is_pid: text('invoiceHistory.column.pid', 'PID'),
  invoice_payment_method: text('invoiceHistory.column.paymentMethod', 'Moyen de paiement'),
  invoice_paid_by_patient_at: text('invoiceHistory.column.paidByPatient', 'Payé (patient)'),
  invoice_paid_by_cns_at: text('invoiceHistory.column.paidByCns', 'Payé (CNS)'),
  invoice_paid_by_other_payer: text('invoiceHistory.column.paidByOtherPayer', 'Payé (tiers)'),
  invoice_patient_amount: text('invoiceHistory.column.patientAmount', 'Part patient'),
  invoice_cns_amount: text('invoiceHistory.column.cnsAmount', 'Part CNS'),
};
type Name = keyof typeof extraColumnTitles;
/**
 * Keeps the order in which the titles are written, which thereby becomes the order of the columns
 * in the table.
 */
const names = Object.keys(extraColumnTitles) as Name[];

/** This workstation's choice. */
const useChosen = () =>
  useLocalStorage<Name[]>({
    key: 'invoice-history-columns',
    defaultValue: [],
    getInitialValueInEffect: false,
  });

/** The chosen columns, and their width together in rem. */
export function useExtraColumns() {
  const { t } = useTranslation();
  const nameOf = usePaymentName();
  // Read from storage during the first render and not in an effect, so the table does not first
  // appear without the chosen columns and then jump.
  const [chosen] = useChosen();
  // Typed as a full record, so a title added above without an entry here fails to compile. The
  // first value is the width in rem. A renderer may return false or null, which React shows as an
  // empty cell, as for a patient without a matricule. The patient's share is calculated: with a
  // total of 100 and a CNS amount of 88, the cell shows 12.
  const cells: Record<Name, [width: number, show: (row: InvoiceHistoryRow) => ReactNode]> = {
    patient_surname: [9, (row) => row.patient_surname],
    patient_name: [8, (row) => row.patient_name],
    patient_matricule: [9, (row) => !row.patient_no_matricule && row.patient_matricule],
    patient_email: [13, (row) => row.patient_email],
    invoice_is_pid: [4, (row) => (row.invoice_is_pid ? 'PID' : '–')],
    invoice_payment_method: [
      10,
      (row) =>
        joined(
          ', ',
          ...[row.invoice_payment_method, row.invoice_payment_method_2].map((name) => name && nameOf(name)),
        ) || '–',
    ],
    invoice_paid_by_patient_at: [
      8.5,
      (row) => row.invoice_patient_amount > 0 && printedDay(row.invoice_paid_by_patient_at),
    ],
    invoice_paid_by_cns_at: [7.5, (row) => printedDay(row.invoice_paid_by_cns_at)],
    invoice_paid_by_other_payer: [
      7.5,
      (row) => row.invoice_other_payer && printedDay(row.invoice_paid_by_patient_at),
    ],
    // The stored patient amount of a classic invoice is only its first payment.
    invoice_patient_amount: [7.5, (row) => shownAmount(row.invoice_total_amount - row.invoice_cns_amount)],
    invoice_cns_amount: [7, (row) => shownAmount(row.invoice_cns_amount)],
  };
  // Filtering `names` rather than mapping `chosen` makes the order independent of the order of
  // ticking, and drops stored names that no longer exist, which would otherwise fail in the
  // lookups below. If `invoice_cns_amount` was ticked before `patient_name`, the name still comes
  // first, and the total width is 8 + 7 = 15.
  const shown = names.filter((name) => chosen.includes(name));
  return {
    width: shown.reduce((sum, name) => sum + cells[name][0], 0),
    columns: shown.map((name) => ({
      order: name,
      title: t(extraColumnTitles[name].key, extraColumnTitles[name].french),
      width: `${cells[name][0]}rem`,
      align: name.endsWith('_amount') ? ('end' as const) : undefined,
      show: cells[name][1],
    })),
  };
}

/**
 * Lets the user tick the extra columns. Each change writes the complete list of ticked names to
 * storage, where `useExtraColumns` picks it up.
 */
export function ColumnChoice() {
  const { t } = useTranslation();
  const [chosen, setChosen] = useChosen();
  const title = t('invoiceHistory.moreColumns', 'Plus de colonnes');
  return (
    <Popover position="bottom-end" shadow="md" trapFocus returnFocus>
      <Popover.Target>
        <ActionIcon variant="default" aria-label={title} title={title}>
          <IconColumns3 size={16} />
        </ActionIcon>
      </Popover.Target>
      <Popover.Dropdown>
        <Checkbox.Group aria-label={title} value={chosen} onChange={(next) => setChosen(next as Name[])}>
          <Stack gap="sm">
            {Object.entries(extraColumnTitles).map(([name, { key, french }]) => (
              <Checkbox key={name} value={name} label={t(key, french)} />
            ))}
          </Stack>
        </Checkbox.Group>
      </Popover.Dropdown>
    </Popover>
  );
}
