/*
 * Shows bank transfers beside the invoices they are thought to pay, and lets the user tick them or
 * choose another invoice. The rows belong to the caller: ticks and choices go back through
 * `setRows`, and only the chosen line and the row being edited are kept here. Rows appear in the
 * caller's order, since sorting is switched off. `rows` may be a part of what `setRows` works on,
 * as it is when the caller hides some payers.
 */
import { Badge, Box, Text } from '@mantine/core';
import { IconAlertTriangle } from '@tabler/icons-react';
import { type Dispatch, type SetStateAction, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ReconciliationCandidate } from '#shared/billing/bank/matching.ts';
import { printedDay } from '#shared/dates.ts';
import { joined } from '#shared/documents/people.ts';
import { useAnswer } from '../../data/operations.ts';
import { Form } from '../../ui/forms/form.tsx';
import { SearchSelect } from '../../ui/forms/search-select.tsx';
import { type Key, LongTable, type TableColumn } from '../../ui/lists/long-table.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { shownAmount } from '../history/amounts.ts';
import { amountDiffers, candidateKey, candidateLabel, isPlain, type ReconciliationRow } from './rows.ts';

interface Props {
  rows: readonly ReconciliationRow[];
  /**
   * Takes updater functions that receive the caller's full list, including rows that are not in
   * `rows`.
   */
  setRows: Dispatch<SetStateAction<ReconciliationRow[]>>;
  /** A CSS length. */
  height: string;
}

/**
 * The place in the statement identifies a transfer, as two transfers may agree in payer, amount
 * and day.
 */
const keyOf = ({ payment }: ReconciliationRow) => payment.rowIndex;
/**
 * A payment needs both an invoice to settle and a day to be booked on. The caller relies on this
 * when it builds its request from ticked rows.
 */
const canBeRecorded = ({ invoice, day }: ReconciliationRow) => !!invoice && !!day;

/** The transfers with their invoices. Opening a row chooses another invoice for it. */
export function PaymentsTable({ rows, setRows, height }: Props) {
  const { t } = useTranslation();
  // Only the line that is highlighted in the table; opening a row for a new choice is kept apart
  // in `edited`.
  const [chosen, setChosen] = useState<Key | null>(null);
  // The row whose picker is open. A row matched to an invoice with `isPid` is not found by
  // `onOpen`, so this stays undefined and no picker appears.
  const [edited, setEdited] = useState<ReconciliationRow>();
  const columns: TableColumn<ReconciliationRow>[] = [
    {
      title: t('dashboard.invoice', 'Facture'),
      // Without an open invoice, one that was already paid is named in its place. It is dimmed
      // like the prompt, because neither can be recorded.
      show: ({ invoice, alreadyPaid }) => {
        const known = invoice ?? alreadyPaid;
        const label = known
          ? candidateLabel(known)
          : t('bankReconciliation.pickInvoice', 'Choisir une facture…');
        return (
          <Text truncate title={label} c={invoice ? undefined : 'dimmed'}>
            {label}
          </Text>
        );
      },
    },
    {
      title: t('bankReconciliation.colMessage', 'Communication'),
      width: '20%',
      show: ({ payment }) => (
        <Text truncate title={payment.message}>
          {payment.remittanceInfo}
        </Text>
      ),
    },
    {
      title: t('bankReconciliation.colMatch', 'Reconnue par'),
      width: '10.5rem',
      show: (row) => <MatchBadge row={row} />,
    },
    {
      title: t('dashboard.amount', 'Montant'),
      width: '7.5rem',
      align: 'end',
      // The caller applies the same test before recording, so the rows marked here are those it
      // asks about.
      show: (row) => (
        <Text c={amountDiffers(row) ? 'red' : undefined}>
          {amountDiffers(row) && (
            <IconAlertTriangle
              size={14}
              title={t('bankReconciliation.amountMismatch', 'Le montant diffère de celui de la facture.')}
            />
          )}{' '}
          {shownAmount(row.payment.amountCents)} €
        </Text>
      ),
    },
    {
      title: t('bankReconciliation.colPayer', 'Payeur'),
      width: '14%',
      show: ({ payment }) => payment.payerName || '—',
    },
    {
      title: t('consultationsInvoices.date', 'Date'),
      width: '6.75rem',
      // If no day could be printed, the statement's own text stands in red, or a question mark if
      // that is empty too.
      show: ({ payment, day }) => printedDay(day) || <Text c="red">{payment.date || '?'}</Text>,
    },
  ];
  // Sets the tick of each row anew from the given keys: a row that is missing from the set loses
  // its tick, even one that is currently hidden. A key whose row lacks an invoice or a day has no
  // effect.
  const mark = (marked: ReadonlySet<Key>) =>
    setRows((all) => all.map((row) => ({ ...row, selected: canBeRecorded(row) && marked.has(keyOf(row)) })));
  /** The heading's box takes no transfer that needs a look, but clears also those that were ticked one by one. */
  const markAll = () => {
    // Plain rows decide what the box does, but ticks on others are kept when it fills. With three
    // plain rows, two of them ticked, and one other ticked, the first click marks four and the
    // next clears all four. Without any plain row `every` is true, so the click clears.
    const plain = rows.filter(isPlain);
    const isClearing = plain.every(({ selected }) => selected);
    const marked = isClearing ? [] : [...plain, ...rows.filter(({ selected }) => selected)];
    mark(new Set(marked.map(keyOf)));
  };
  const pick = (invoice: ReconciliationCandidate | null) => {
    // Looks for another shown row with the same invoice. The edited row is left out, or confirming
    // its present invoice would count as a duplicate.
    const isDuplicate =
      !!invoice &&
      rows.some(
        (row) => row !== edited && row.invoice && candidateKey(row.invoice) === candidateKey(invoice),
      );
    // Finds the row by identity, so it must still be the object that was opened. Choosing never
    // adds a tick, and clearing the invoice removes it. `alreadyPaid` goes once there is a new
    // invoice, because it would otherwise still decide the badge.
    setRows((all) =>
      all.map((row) =>
        row === edited
          ? {
              ...row,
              invoice,
              alreadyPaid: invoice ? null : row.alreadyPaid,
              isDuplicate,
              manual: true,
              selected: row.selected && !!invoice,
            }
          : row,
      ),
    );
    setEdited(undefined);
  };
  return (
    <Box h={height} display="grid" style={{ gridTemplate: 'minmax(0, 1fr) / minmax(0, 1fr)' }}>
      <LongTable
        label={t('bankReconciliation.title', 'Rapprochement bancaire')}
        columns={columns.map((column) => ({ ...column, isUnsorted: true }))}
        keys={rows.map(keyOf)}
        useRow={(index) => ({ data: rows[index] })}
        order={null}
        onOrder={() => {}}
        chosen={chosen}
        onChoose={setChosen}
        onOpen={(key) => setEdited(rows.find((row) => keyOf(row) === key && !row.invoice?.isPid))}
        marked={new Set(rows.filter(({ selected }) => selected).map(keyOf))}
        onMark={mark}
        onMarkAll={markAll}
      />
      {edited && <InvoicePicker row={edited} onPick={pick} onClose={() => setEdited(undefined)} />}
    </Box>
  );
}

/**
 * Tells how a transfer came by its invoice, or why it has none to record.
 */
function MatchBadge({ row }: { row: ReconciliationRow }) {
  const { t } = useTranslation();
  const { alreadyPaid, invoice, isDuplicate, manual, matchType } = row;
  const badge = (color: string, label: string) => (
    <Badge variant="light" color={color}>
      {label}
    </Badge>
  );
  // The first test that applies wins, so their order matters. This one precedes the test for a
  // missing invoice, or a transfer for a settled invoice would be shown as not recognised.
  if (alreadyPaid)
    return badge(
      'green',
      t('bankReconciliation.matchPaid', 'Payée le {{day}}', { day: printedDay(alreadyPaid.paidAt) }),
    );
  if (!invoice) return badge('gray', t('bankReconciliation.matchNone', 'Non reconnue'));
  // Comes before the manual choice, so an invoice picked by hand that another row already has
  // still shows the warning.
  if (isDuplicate) return badge('red', t('bankReconciliation.matchTwice', 'Payée deux fois ?'));
  if (manual) return badge('grape', t('bankReconciliation.matchManual', 'Votre choix'));
  if (matchType === 'matricule') return badge('cyan', t('consultationsInvoices.matricule', 'Matricule'));
  if (matchType === 'name') return badge('yellow', t('bankReconciliation.matchName', 'Nom'));
  if (invoice.isPid && invoice.part === 'cns')
    return badge('green', t('bankReconciliation.matchPid', 'Mémoire PID'));
  // Takes what is left, including a `isPid` invoice whose part is not 'cns'.
  return badge('teal', t('bankReconciliation.matchReference', 'Référence'));
}

/**
 * Lets the user search for an invoice while the transfer's payer, amount and message stay in view.
 */
function InvoicePicker(props: {
  row: ReconciliationRow;
  onPick(invoice: ReconciliationCandidate | null): void;
  onClose(): void;
}) {
  const { row, onPick, onClose } = props;
  const { t } = useTranslation();
  // A draft that starts from the present match. It reaches the row only on submitting, so closing
  // the dialog leaves the row as it was. Submitting an empty choice passes null, which unlinks the
  // invoice.
  const [invoice, setInvoice] = useState(row.invoice);
  const { payerName, amountCents, message } = row.payment;
  return (
    <Dialog onClose={onClose} size="form" title={joined(' · ', payerName, `${shownAmount(amountCents)} €`)}>
      <Form
        guard={false}
        submit={t('bankReconciliation.link', 'Associer')}
        onSubmit={() => onPick(invoice)}
        onCancel={onClose}
      >
        <Text c="dimmed">{message}</Text>
        <SearchSelect
          data-autofocus
          keepsText
          label={t('dashboard.invoice', 'Facture')}
          value={invoice}
          onChange={setInvoice}
          useFound={(q) => useAnswer('search-bank-candidates', { q })}
          keyOf={candidateKey}
          nameOf={candidateLabel}
        />
      </Form>
    </Dialog>
  );
}
