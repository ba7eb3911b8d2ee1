/*
 * Lists fee notes and classic invoices in one table and lets the user collect payments and print
 * reminders. useRows joins two answers into DueRow entries; the view then picks the unpaid ones,
 * those due for one reminder level, or a whole year. Marked rows with something due can be paid
 * together if they belong to one patient. The payment dialog opens from the rows held in state,
 * and the letters dialog takes the rows of the current level.
 */
import { Button, Group, Select, Text } from '@mantine/core';
import { IconCash, IconPrinter } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';
import { printedDay } from '#shared/dates.ts';
import { BankButton } from '../../billing/bank/bank-button.tsx';
import { shownAmount } from '../../billing/history/amounts.ts';
import { useInvoiceNumber } from '../../billing/history/history-rows.ts';
import { unpaid } from '../../billing/history/status-tabs.tsx';
import { usePaymentName } from '../../billing/payment-names.ts';
import { useAnswer } from '../../data/operations.ts';
import { type Text as ScreenText, text } from '../../data/text.ts';
import { PatientName } from '../../patients/search/patient-name.tsx';
import { SegmentedControl } from '../../ui/forms/segmented-control.tsx';
import { DataTable } from '../../ui/lists/data-table.tsx';
import type { Key } from '../../ui/lists/long-table.tsx';
import { MainAction } from '../../ui/pages/main-action.tsx';
import { Empty } from '../../ui/pages/states.tsx';
import { useToday } from '../../ui/today.ts';
import { openHealthNetModal } from '../modals.ts';
import type { ReminderLevel } from '../reminder-levels.ts';
import { type DueRow, rowOfInvoice, rowOfMemo } from './invoice-rows.ts';
import { PaymentDialog } from './payment-dialog.tsx';
import { RemindersDialog } from './reminders-dialog.tsx';

/**
 * The first text names the view in the segmented control, the second is the status of a document
 * whose last step was that level.
 */
const reminders: Record<ReminderLevel, [due: ScreenText, sent: ScreenText]> = {
  1: [text('topToolbar.rappel1', '1er rappel'), text('invoiceStatus.rappel1Sent', '1er rappel envoyé')],
  2: [text('topToolbar.rappel2', '2e rappel'), text('invoiceStatus.rappel2Sent', '2e rappel envoyé')],
  3: [
    text('topToolbar.tribunal', 'Mise en demeure'),
    text('invoiceStatus.tribunalSent', 'Mise en demeure envoyée'),
  ],
};
/**
 * Kept as numbers, since the keys of the record above would come back from Object.keys as strings.
 */
const levels = [1, 2, 3] as const;

/** What is owed, what a reminder is due for, or all documents of a year. */
type View = 'unpaid' | `${ReminderLevel}` | 'all';

/** What patients pay, on fee notes and on classic invoices: payments, reminders, and the bank statement. */
export function InvoicesList() {
  const { t } = useTranslation();
  const [view, setView] = useState<View>('unpaid');
  // Today only gives the starting value; later the year changes through the picker alone.
  const [year, setYear] = useState(Number(useToday().slice(0, 4)));
  // Loaded in every view, because the counts beside the reminder levels come from it even while a
  // whole year is on screen.
  const owed = useRows(0);
  // Asked for only once the view is "all", so the other views don't load a year that nobody looks
  // at.
  const ofYear = useRows(year, view === 'all');
  // The picker joins these with the chosen year and the years of the fee notes. The Set drops
  // duplicates and the sort puts the newest first: 2025 with [2024, 2025] and [2026] gives 2026,
  // 2025, 2024.
  const years = useAnswer('get-invoices-years', {}).data ?? [];
  // Holds row keys and not ids: a fee note and an invoice may both have id 5, but their keys are
  // "m-5" and "f-5".
  const [marked, setMarked] = useState<ReadonlySet<Key>>(new Set());
  // The rows that the payment dialog is about, or null while it is closed. Both the button for
  // marked rows and the one on a single row fill it.
  const [paid, setPaid] = useState<readonly DueRow[] | null>(null);
  const [isPrinting, setPrinting] = useState(false);
  const rows = view === 'all' ? ofYear : owed;
  // Number('2') gives 2, while 'unpaid' and 'all' give NaN, which becomes null and so means no
  // filter by level.
  const level = (Number(view) || null) as ReminderLevel | null;
  const shown = level ? rows.data?.filter((row) => row.level === level) : rows.data;
  // A mark counts only while its row is shown and still has something due, so a row that was paid
  // in the meantime drops out of the sum and of the payment.
  const chosen = shown?.filter(({ key, due }) => due > 0 && marked.has(key)) ?? [];
  // Three rows of patients 4, 4 and 4 give a set of size 1 and enable the button; 4, 4 and 7 give
  // 2 and disable it, with the reason as its title.
  const isOnePatient = new Set(chosen.map(({ patientId }) => patientId)).size === 1;
  // The two kinds have dialogs of their own, and the one for a fee note needs the patient as well
  // as the id.
  const open = ({ kind, id, patientId }: DueRow) =>
    kind === 'memo'
      ? openHealthNetModal('memo', { patientId, memoId: id })
      : openHealthNetModal('facture', { invoiceId: id });
  return (
    <>
      <MainAction>
        <Button onClick={() => openHealthNetModal('invoice', {})}>
          {t('headers.invoiceStep1', 'Nouvelle facture')}
        </Button>
      </MainAction>
      <Group gap="sm" mb="sm">
        <SegmentedControl
          aria-label={t('healthNet.list.whichInvoices', 'Factures affichées')}
          data={[
            { value: 'unpaid', label: t('topToolbar.unpaid', 'Non payées') },
            ...levels.map((each) => {
              const [{ key, french }] = reminders[each];
              // A count of zero, or one that isn't loaded yet, leaves the label without a number.
              const count = owed.data?.filter((row) => row.level === each).length;
              return { value: `${each}` as const, label: `${t(key, french)}${count ? ` ${count}` : ''}` };
            }),
            { value: 'all', label: t('topToolbar.all', 'Toutes') },
          ]}
          value={view}
          onChange={(next) => {
            setView(next);
            // Marks made in one view would otherwise come back into the sum when another view
            // shows the same rows.
            setMarked(new Set());
          }}
        />
        {view === 'all' && (
          <Select
            aria-label={t('dashboard.year', 'Année')}
            w="6rem"
            allowDeselect={false}
            data={[...new Set([year, ...years, ...ofYear.years])].sort((a, b) => b - a).map(String)}
            value={String(year)}
            onChange={(next) => setYear(Number(next))}
          />
        )}
        {level && !!shown?.length && (
          <Button variant="default" leftSection={<IconPrinter size={16} />} onClick={() => setPrinting(true)}>
            {t('healthNet.invoices.printAll', 'Imprimer les lettres')}
          </Button>
        )}
        {chosen.length > 0 && (
          <Button
            variant="default"
            leftSection={<IconCash size={16} />}
            disabled={!isOnePatient}
            title={
              isOnePatient
                ? undefined
                : t('healthNet.invoices.onePatient', 'Un paiement vient d’un seul patient.')
            }
            onClick={() => setPaid(chosen)}
          >
            {t('healthNet.invoices.collect', 'Encaisser')} ·{' '}
            {shownAmount(chosen.reduce((sum, { due }) => sum + due, 0))} €
          </Button>
        )}
        <BankButton />
      </Group>
      <DataTable
        label={t('healthNet.tabs.factures', 'Factures des patients')}
        rows={{ ...rows, data: shown }}
        keyOf={({ key }) => key}
        onOpen={open}
        marked={marked}
        onMark={setMarked}
        empty={
          <Empty>
            {view === 'unpaid'
              ? t('healthNet.invoices.none', 'Les patients ont tout payé.')
              : t('invoiceHistory.noneFound', 'Aucune facture ne correspond.')}
          </Empty>
        }
        columns={[
          { title: t('columnsConfig.number', 'N°'), width: '7rem', value: ({ name }) => name },
          {
            title: t('healthNet.sessions.date', 'Date'),
            room: 'some',
            width: '7rem',
            value: ({ date }) => date,
            show: ({ date }) => printedDay(date),
          },
          {
            title: t('healthNet.files.kind', 'Type'),
            room: 'medium',
            width: '9.25rem',
            value: ({ kind }) =>
              kind === 'memo' ? t('healthNet.memo.title', 'Mémoire') : t('invoiceHistory.invoice', 'Facture'),
          },
          {
            title: t('healthNet.list.patient', 'Patient'),
            isName: true,
            value: ({ patient }) => patient,
            show: ({ surname, firstName, patient }) => (
              <PatientName {...{ surname, firstName }} fullName={patient} />
            ),
            filterBy: ({ patient }) => patient,
          },
          {
            title: t('healthNet.files.state', 'État'),
            // The day of payment, else that of the last reminder, else undefined.
            value: ({ paid, reminded }) => paid?.on ?? reminded?.[1],
            show: (row) => <DueStatus row={row} isMixed={view === 'all'} />,
          },
          {
            title: t('columnsConfig.totalAmount', 'Total'),
            room: 'medium',
            width: '6.25rem',
            align: 'end',
            value: ({ total }) => total,
            show: ({ total }) => shownAmount(total),
          },
          {
            title: t('columnsConfig.dueAmount', 'Reste dû'),
            width: '7.5rem',
            align: 'end',
            value: ({ due }) => due,
            // A dash stands for nothing owed. The foot adds what is due on all the rows shown,
            // marked or not, while the collect button adds only the chosen ones: with 1500, 0 and
            // 2500 cents shown and the first one marked, the foot is 4000 and the button 1500.
            show: ({ due }) => (due > 0 ? shownAmount(due) : '—'),
            foot: shown && shownAmount(shown.reduce((sum, { due }) => sum + due, 0)),
          },
        ]}
        actions={(row) =>
          row.due > 0 && (
            <Button size="xs" variant="light" onClick={() => setPaid([row])}>
              {t('healthNet.invoices.collect', 'Encaisser')}
            </Button>
          )
        }
        actionsWidth="7.5rem"
      />
      {paid && (
        <PaymentDialog rows={paid} onPaid={() => setMarked(new Set())} onClose={() => setPaid(null)} />
      )}
      {isPrinting && level && (
        <RemindersDialog level={level} rows={shown ?? []} onClose={() => setPrinting(false)} />
      )}
    </>
  );
}

/** The fee notes first, then the classic invoices: those of a year, or for year 0 whatever is owed. */
function useRows(year: number, enabled = true) {
  const today = useToday();
  const { numberOf } = useInvoiceNumber();
  const nameOf = usePaymentName();
  const accounts = useAnswer('get-doctor-bank-accounts', {}).data;
  const memos = useAnswer('list-healthnet-patient-memos', { year }, { enabled });
  // Year 0 is falsy, so it filters by the unpaid status without any dates. Year 2025 asks from
  // 2025-01-01 to 2025-12-31 whatever the status.
  const days = year
    ? { createdFrom: `${year}-01-01`, createdTo: `${year}-12-31` }
    : { filters: [{ id: 'invoice_status', value: unpaid }] };
  const invoices = useAnswer('list-invoices', days, { enabled });
  const both = [memos, invoices];
  // The name of the payment method, with the short name of the bank account if that is found.
  // Without a method it is empty, and DueStatus then shows the day alone.
  const paidBy = ({
    invoice_payment_method: method,
    invoice_bank_account_id: accountId,
  }: InvoiceHistoryRow) =>
    method ? nameOf(method, accounts?.find(({ id }) => id === accountId)?.short) : '';
  // Gives undefined until both answers are there, so that half of the documents never pass for the
  // whole list or its total.
  const rows = (): DueRow[] | undefined => {
    if (!memos.data || !invoices.data) return undefined;
    const { files, patients } = memos.data;
    // A fee note that is in no file yet finds none, and its row is then built without one.
    const fileOf = (fileId: number | null) => files.find(({ id }) => id === fileId);
    const all = [
      ...memos.data.memos.map((memo) =>
        rowOfMemo(memo, fileOf(memo.fileId), patients[memo.patientId], today),
      ),
      ...invoices.data
        .filter((row) => row.invoice_id && !row.pid_history_id)
        .map((row) => rowOfInvoice(row, numberOf(row), paidBy(row))),
    ];
    // The state of a row is worked out here, so the unpaid list is filtered once more: a fee note
    // that isn't collectable and a deleted invoice have 0 due and fall out. A year keeps them.
    return year ? all : all.filter(({ due }) => due > 0);
  };
  // Has the shape of a single query, so the table treats both as one: either error counts, and it
  // is fetching while either is.
  return {
    data: rows(),
    years: memos.data?.years ?? [],
    error: memos.error ?? invoices.error,
    isFetching: both.some(({ isFetching }) => isFetching),
    // Both are asked again, since a payment can concern either kind.
    refetch: () => both.map(({ refetch }) => refetch()),
  };
}

/** `isMixed`: paid documents stand among the others, so an unpaid one says so. */
function DueStatus({ row, isMixed }: { row: DueRow; isMixed: boolean }) {
  const { t } = useTranslation();
  // The order of the cases matters: deleted goes before paid, paid before owed, and a reminder
  // already sent before "not sent yet".
  const { reminded, isUnsent, hasAddress, isDeleted, paid, due } = row;
  if (isDeleted) return <Text c="dimmed">{t('invoiceStatus.deleted', 'Supprimée')}</Text>;
  if (paid) {
    // Joined with the way of payment only if there is one, so no separator is left hanging.
    const date = t('healthNet.invoices.paid', 'Payé le {{date}}', { date: printedDay(paid.on) });
    return (
      <Text c="var(--mantine-color-green-light-color)">{[date, paid.by].filter(Boolean).join(' · ')}</Text>
    );
  }
  // Neither deleted nor paid, yet nothing to collect: the cell stays empty, without a remark on
  // the address.
  if (!due) return null;
  // The level finds the pair of texts, and 1 takes the "sent" one: level 2 gives "2e rappel
  // envoyé", followed by its day.
  const sent = reminded && reminders[reminded[0]][1];
  const status = sent
    ? `${t(sent.key, sent.french)} · ${printedDay(reminded[1])}`
    : isUnsent
      ? t('invoiceStatus.invoiceNotSent', 'À envoyer')
      : isMixed && t('healthNet.memo.unpaid', 'Non payé');
  return (
    <>
      {isMixed ? (
        <Text span c="var(--mantine-color-yellow-light-color)">
          {status}
        </Text>
      ) : (
        status
      )}
      {!hasAddress && (
        <Text span size="sm" c="var(--mantine-color-error)" ml={status ? 'sm' : undefined}>
          {t('healthNet.invoices.noAddress', 'Adresse incomplète')}
        </Text>
      )}
    </>
  );
}
