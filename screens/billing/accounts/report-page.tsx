/*
 * Reports the billing figures of a calendar year or of a free period, cut into days, weeks, months
 * or a single piece. The controls at the top are reduced to one `period`, which feeds the table,
 * the note on custom invoices, the printed lists and the CSV export. While a free period lacks one
 * of its dates, `period` is null: the buttons are disabled and a prompt takes the place of the
 * table. The table asks for its totals twice, once in pieces for the rows and once as a whole for
 * the footer.
 */
import { Anchor, Button, Group, Select, Text } from '@mantine/core';
import { IconDownload, IconPrinter } from '@tabler/icons-react';
import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { type ReportPeriod, reportYears } from '#shared/billing/accounts/report.ts';
import type { ReportList } from '#shared/billing/accounts/report-sheets.ts';
import { customPaidWithin } from '#shared/billing/invoices/custom-invoices.ts';
import { printedDay } from '#shared/dates.ts';
import { notifyError, notifySuccess, notifyWarning } from '../../data/notifications.ts';
import { shownCount } from '../../data/numbers.ts';
import { type AnswerOf, useAnswer, useRequest } from '../../data/operations.ts';
import { DateField } from '../../ui/forms/date-field.tsx';
import { type Column, DataTable } from '../../ui/lists/data-table.tsx';
import { ListPage } from '../../ui/pages/layouts.tsx';
import { Empty } from '../../ui/pages/states.tsx';
import { useToday } from '../../ui/today.ts';
import { shownAmount } from '../history/amounts.ts';
import { ReportDialog, useMethodLabels } from './report-dialog.tsx';

/** The figures of a year or of any period, with the lists and the export for the accountant. */
export function TaxesReportPage() {
  const { t } = useTranslation();
  const today = useToday();
  // The day is text that begins with the year, so '2024-05-17' gives '2024'. It stays text because
  // it is also the value of the year's Select.
  const thisYear = today.slice(0, 4);
  const [year, setYear] = useState(thisYear);
  // Says how finely the period is divided, but 'free' also changes where its dates come from.
  const [cut, setCut] = useState<ReportPeriod['cut']>('week');
  const [start, setStart] = useState<string | null>(`${thisYear}-01-01`);
  // Starts empty while the start is already filled in, so switching to a free period first shows
  // the prompt, until an end is chosen.
  const [end, setEnd] = useState<string | null>(null);
  // The printed list whose dialog is open, or null when none is.
  const [list, setList] = useState<ReportList | null>(null);
  // Falls back to an empty list until the years have been loaded, so the choice can be built from
  // today's date alone in the meantime.
  const years = reportYears(today, useAnswer('get-invoices-years', {}).data ?? []);
  // A year runs from its first to its last day whatever the cut: '2024' gives 2024-01-01 to
  // 2024-12-31 for days as well as for months. The two date fields count only for 'free', yet they
  // keep their values while another cut is shown.
  const [from, to] = cut === 'free' ? [start, end] : [`${year}-01-01`, `${year}-12-31`];
  const period = from && to ? { from, to, cut } : null;

  const labels = useMethodLabels();
  const request = useRequest();
  const exporting = useMutation({
    onError: notifyError,
    // The period comes in as an argument because the one outside may be null; the button passes it
    // on only when it is set.
    mutationFn: async (period: ReportPeriod) => {
      const csvContent = await request('get-report-csv', { ...period, labels });
      // An empty export ends here with a warning, before any file is saved.
      if (!csvContent)
        return notifyWarning(t('taxesPage.csvNoInvoices', 'Il n’y a aucune facture dans cette période.'));
      // A free period is named by both dates, as in factures_2024-01-05_2024-02-10.csv, and the
      // other cuts by the year, as in factures_2024.csv. Exports of the same year by week and by
      // month therefore propose the same name.
      const fileName = `factures_${cut === 'free' ? `${from}_${to}` : year}.csv`;
      // Success is announced only if the saving answers with a truthy value. Any other answer ends
      // without a message, while a failed request goes to `onError`.
      if (await request('save-csv', { csvContent, fileName }))
        notifySuccess(t('taxesPage.csvSaved', 'Export enregistré.'));
    },
  });
  // The Record type makes the compiler ask for a title as soon as a list is added to ReportList.
  // The toolbar makes its buttons from these entries, in this order, and the dialog takes its
  // title from here.
  const lists: Record<ReportList, string> = {
    invoices: t('taxesPage.invoiceList', 'Liste des factures'),
    invoiceTotals: t('taxesPage.invoiceListTotal', 'Totaux des factures'),
    payments: t('taxesPage.paymentList', 'Liste des paiements'),
    paymentTotals: t('taxesPage.paymentListTotal', 'Totaux des paiements'),
  };

  return (
    <ListPage
      actions={
        <>
          <Select
            w="9.5rem"
            aria-label={t('taxesPage.period', 'Période')}
            allowDeselect={false}
            value={cut}
            onChange={(chosen) => chosen && setCut(chosen)}
            data={[
              { value: 'day', label: t('taxesPage.day', 'Par jour') },
              { value: 'week', label: t('taxesPage.week', 'Par semaine') },
              { value: 'month', label: t('taxesPage.month', 'Par mois') },
              { value: 'year', label: t('taxesPage.year', 'Année entière') },
              { value: 'free', label: t('taxesPage.byCustomPeriod', 'Période libre') },
            ]}
          />
          {cut === 'free' ? (
            <>
              <DateField
                means="last"
                w="8.5rem"
                aria-label={t('taxesPage.startDate', 'Date début')}
                value={start}
                onChange={setStart}
              />
              <DateField
                means="lastOrSoon"
                w="8.5rem"
                after={start ?? undefined}
                aria-label={t('taxesPage.endDate', 'Date fin')}
                value={end}
                onChange={setEnd}
              />
            </>
          ) : (
            <Select
              w="6rem"
              aria-label={t('taxesPage.chooseYear', 'Année')}
              allowDeselect={false}
              data={years}
              value={year}
              onChange={(chosen) => chosen && setYear(chosen)}
            />
          )}
        </>
      }
      mainAction={
        <Button
          leftSection={<IconDownload size={16} />}
          disabled={!period}
          loading={exporting.isPending}
          onClick={() => period && exporting.mutate(period)}
        >
          {t('taxesPage.xls', 'Exporter en CSV')}
        </Button>
      }
      toolbar={
        <Group gap="xs" flex={1}>
          {Object.entries(lists).map(([key, title]) => (
            <Button
              key={key}
              variant="default"
              leftSection={<IconPrinter size={16} />}
              disabled={!period}
              onClick={() => setList(key as ReportList)}
            >
              {title}
            </Button>
          ))}
          <Button variant="subtle" ml="auto" component={Link} to="/misc/bank-accounts">
            {t('headers.bankAccounts', 'Comptes bancaires')}
          </Button>
        </Group>
      }
    >
      {period ? (
        <>
          <CustomInvoicesLeftOut period={period} />
          <Totals period={period} />
        </>
      ) : (
        <Empty>{t('taxesPage.datesMissing', 'Choisissez le début et la fin de la période.')}</Empty>
      )}
      {period && list && (
        <ReportDialog title={lists[list]} report={{ ...period, list }} onClose={() => setList(null)} />
      )}
    </ListPage>
  );
}

/** Fees that organisations have paid are income too, but no table or list of this page has them. */
function CustomInvoicesLeftOut({ period: { from, to } }: { period: ReportPeriod }) {
  const { t } = useTranslation();
  // Before the invoices have arrived the count is taken over an empty list, so the note stays away
  // until there is something to tell.
  const { count, sum } = customPaidWithin(useAnswer('get-custom-invoices', {}).data ?? [], from, to);
  if (!count) return null;
  return (
    <Text mb="sm">
      {t('taxesPage.customLeftOut', 'Les factures libres n’y sont pas.')}{' '}
      <Anchor component={Link} to="/misc/custom-invoices" underline="always">
        {t('taxesPage.customPaid', 'Payées : {{number}} ({{amount}} €)', {
          number: shownCount(count),
          amount: shownAmount(sum),
        })}
      </Anchor>
    </Text>
  );
}

/**
 * One piece of the period with its own `from` and `to`. The columns present `printed` as issued
 * and unpaid, and `paid` as money received.
 */
type Row = AnswerOf<'get-report-totals'>[number];

function Totals({ period }: { period: ReportPeriod }) {
  const { t } = useTranslation();
  // The rows, one for each piece that the cut makes of the period.
  const totals = useAnswer('get-report-totals', period);
  // Whole weeks reach into the neighbouring years, so the rows may add up to more than the period.
  const whole = useAnswer('get-report-totals', { ...period, cut: 'year' }).data?.[0];
  const today = useToday();
  // Pieces without any invoice are dropped, except one that begins today. By day, today's row is
  // thus there before anything has been billed; by week, this holds only on the first day of the
  // week. The filter also makes a new array, which lets `reverse` below work in place without
  // turning round the cached answer.
  const rows = totals.data?.filter(
    ({ from, printed, paid }) => printed.count || paid.count || from === today,
  );
  // Whoever looks at days wants the last ones.
  if (period.cut === 'day') rows?.reverse();
  // Base of the figure columns: `value` stays the bare number and only `show` turns it into text.
  const count = (title: string, value: (row: Row) => number): Column<Row> => ({
    title,
    value,
    align: 'end',
    width: '9.5rem',
    show: (row) => shownCount(value(row)),
  });
  // Builds on `count` and must spread it first, so that the `show` below replaces the one for
  // counts.
  const amount = (title: string, value: (row: Row) => number): Column<Row> => ({
    ...count(title, value),
    show: (row) => shownAmount(value(row)),
    foot: whole ? shownAmount(value(whole)) : '',
  });
  return (
    <DataTable
      label={t('miscPage.taxes', 'Comptabilité')}
      rows={{ ...totals, data: rows }}
      keyOf={({ from }) => from}
      empty={<Empty>{t('taxesPage.csvNoInvoices', 'Il n’y a aucune facture dans cette période.')}</Empty>}
      columns={[
        {
          title: t('taxesPage.period', 'Période'),
          value: ({ from }) => from,
          // The set merges equal ends, so a single day is printed once, while a week is printed as
          // its first and last day with a dash between.
          show: ({ from, to }) => [...new Set([from, to])].map(printedDay).join(' – '),
          foot: whole ? `${printedDay(whole.from)} – ${printedDay(whole.to)}` : '',
        },
        count(t('taxesPage.openCount', 'Émises, impayées'), ({ printed }) => printed.count),
        amount(t('taxesPage.openSum', 'Reste dû'), ({ printed }) => printed.sum),
        count(t('taxesPage.paidCount', 'Factures payées'), ({ paid }) => paid.count),
        amount(t('dashboard.payments', 'Paiements reçus'), ({ paid }) => paid.sum),
      ]}
    />
  );
}
