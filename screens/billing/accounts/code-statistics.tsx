/*
 * Totals the billed codes between two days and lists them in a table, one row for each code. The
 * two days and the kind of invoice are the input of the query, so changing one of them asks for
 * new figures. The search text stays out of the query and narrows the rows already received. While
 * a day is missing, the query is held back and the page asks for the dates instead of drawing the
 * table.
 */
import { Box, Button, Group, Text, TextInput } from '@mantine/core';
import { IconSearch } from '@tabler/icons-react';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { addDays, localDay } from '#shared/dates.ts';
import { fold } from '#shared/text.ts';
import { shownCount } from '../../data/numbers.ts';
import { useAnswer } from '../../data/operations.ts';
import { DateField } from '../../ui/forms/date-field.tsx';
import { SegmentedControl } from '../../ui/forms/segmented-control.tsx';
import { DataTable } from '../../ui/lists/data-table.tsx';
import { ListPage } from '../../ui/pages/layouts.tsx';
import { Empty } from '../../ui/pages/states.tsx';
import { shownAmount } from '../history/amounts.ts';

/**
 * An end is null when its date field holds no day.
 */
type Days = readonly [start: string | null, end: string | null];

/** The codes billed over a period. */
export function CodeStatistics({ tabs }: { tabs?: ReactNode }) {
  const { t } = useTranslation();
  const today = localDay();
  // Works on days written as YYYY-MM-DD: the first eight characters of 2024-03-17 are "2024-03-",
  // and adding 01 gives 2024-03-01.
  const firstOfMonth = (day: string) => `${day.slice(0, 8)}01`;
  // Stepping back one day from the first of the month needs no month lengths and also crosses the
  // new year: 2024-03-17 gives 2024-03-01, then 2024-02-29.
  const lastMonthEnd = addDays(firstOfMonth(today), -1);
  const year = Number(today.slice(0, 4));
  // The first entry is also the period the page opens with, so the order matters. The labels serve
  // as keys of the buttons and must differ. In January the month and the year so far are the same
  // pair of days, and both buttons are marked.
  const periods: [string, Days][] = [
    [t('invoiceTracking.thisMonth', 'Ce mois'), [firstOfMonth(today), today]],
    [t('invoiceTracking.lastMonth', 'Mois dernier'), [firstOfMonth(lastMonthEnd), lastMonthEnd]],
    [String(year), [`${year}-01-01`, today]],
    [String(year - 1), [`${year - 1}-01-01`, `${year - 1}-12-31`]],
  ];
  // Both ends live in one state, so a period button replaces them together, while a date field
  // replaces its own end and writes the other back.
  const [[start, end], setDays] = useState(periods[0]![1]);
  const [kind, setKind] = useState('all');
  const [typed, setTyped] = useState('');
  const isComplete = !!start && !!end;
  // The exclamation marks only satisfy the type checker. A null day is not sent, because the query
  // is disabled until both days are set.
  const stats = useAnswer(
    'get-invoice-codes-stats',
    { startDate: start!, endDate: end!, kind },
    { enabled: isComplete },
  );
  // Both sides go through fold, so they are compared in the same form. Code and description are
  // searched as one text. The result is undefined until an answer is there, and the table receives
  // it in that state.
  const rows = stats.data?.byCode.filter(({ code, desc }) =>
    fold(`${code} ${desc}`).includes(fold(typed.trim())),
  );
  const filter = t('invoiceTracking.filter', 'Filtrer par code/description');
  return (
    <ListPage
      actions={
        <TextInput
          w="16rem"
          aria-label={filter}
          placeholder={filter}
          leftSection={<IconSearch size={16} />}
          value={typed}
          onChange={(event) => setTyped(event.currentTarget.value)}
        />
      }
      toolbar={
        <Box flex={1}>
          {tabs}
          <Group gap="xs">
            <DateField
              means="last"
              w="8.5rem"
              aria-label={t('taxesPage.startDate', 'Date début')}
              value={start}
              onChange={(day) => setDays([day, end])}
            />
            <DateField
              means="lastOrSoon"
              w="8.5rem"
              after={start ?? undefined}
              aria-label={t('taxesPage.endDate', 'Date fin')}
              value={end}
              onChange={(day) => setDays([start, day])}
            />
            {periods.map(([label, days]) => (
              <Button
                key={label}
                variant={days[0] === start && days[1] === end ? 'light' : 'subtle'}
                px="xs"
                onClick={() => setDays(days)}
              >
                {label}
              </Button>
            ))}
            <SegmentedControl
              ml="auto"
              aria-label={t('invoiceTracking.kind', 'Type de facture')}
              value={kind}
              onChange={setKind}
              data={[
                { value: 'all', label: t('invoiceTracking.all', 'Toutes') },
                { value: 'pid', label: 'PID' },
                { value: 'classic', label: t('invoiceTracking.classic', 'Classique') },
              ]}
            />
          </Group>
        </Box>
      }
    >
      {isComplete ? (
        <DataTable
          label={t('invoiceTracking.statistics', 'Statistiques')}
          rows={{ ...stats, data: rows }}
          keyOf={({ code }) => code}
          columns={[
            { title: t('invoiceTracking.code', 'Code'), width: '7.5rem', value: ({ code }) => code },
            {
              title: t('invoiceTracking.description', 'Description'),
              value: ({ desc }) => desc,
              // A missing description is drawn as a dash, while value keeps the text as received.
              // The title gives the full text when the cell cuts it.
              show: ({ desc }) => (
                <Text truncate title={desc}>
                  {desc || '—'}
                </Text>
              ),
            },
            {
              title: t('dashboard.invoiceHistory', 'Factures'),
              width: '7rem',
              align: 'end',
              // The foot takes the total from the answer instead of adding up the column: an
              // invoice with two codes may count in two rows. That total covers the whole period,
              // so it disappears once something is typed in the search.
              value: ({ invoiceCount }) => invoiceCount,
              foot: !typed && shownCount(stats.data?.totalInvoices ?? 0),
            },
            {
              title: t('invoiceTracking.quantity', 'Quantité totale'),
              width: '9rem',
              align: 'end',
              value: ({ quantity }) => quantity,
            },
            {
              title: t('invoiceTracking.totalAmount', 'Montant total (€)'),
              width: '10rem',
              align: 'end',
              value: ({ totalAmount }) => totalAmount,
              // Amounts can be added up, so this foot sums the filtered rows and follows the
              // search: rows of 50 and 20.5 give 70.5, and no rows give 0.
              show: ({ totalAmount }) => shownAmount(totalAmount),
              foot: shownAmount(rows?.reduce((sum, { totalAmount }) => sum + totalAmount, 0) ?? 0),
            },
          ]}
        />
      ) : (
        <Empty>{t('taxesPage.datesMissing', 'Choisissez le début et la fin de la période.')}</Empty>
      )}
    </ListPage>
  );
}
