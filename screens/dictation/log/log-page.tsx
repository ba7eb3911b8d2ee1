/*
 * Shows one day of the log at a time, with totals above a table that grows page by page. One
 * mutation does the loading for the first view, the day arrows, the retry and the button for more;
 * its success handler either replaces the page or merges into it, depending on the offset. The
 * answer says which day it belongs to, and later requests for more rows use that day. Opening a
 * row keeps its summary in state, which mounts the dialog over the list.
 */
import { ActionIcon, Button, Group, Loader, Table, Text, Tooltip } from '@mantine/core';
import { IconChevronLeft, IconChevronRight } from '@tabler/icons-react';
import { useMutation } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { AiLogPage, AiLogSummary } from '#shared/ai/usage-log.ts';
import { dateInWords } from '../../data/date-words.ts';
import { useRequest } from '../../data/operations.ts';
import { type Column, DataTable } from '../../ui/lists/data-table.tsx';
import { ListPage } from '../../ui/pages/layouts.tsx';
import { Empty, Failed } from '../../ui/pages/states.tsx';
import { DictationLogEntryDialog } from './entry-dialog.tsx';
import { formatsOf, modelText, placeText, statusText } from './format.ts';

/**
 * The number of rows asked for at a time.
 */
const PAGE = 50;

/** Every call that dictation made, day by day, with its price. */
export function DictationLogPage() {
  const { t } = useTranslation();
  /** `listed` is the day's number of entries when its list was opened. Newer ones have moved the others down since. */
  const [page, setPage] = useState<(AiLogPage & { listed: number }) | null>(null);
  // The summary of the row whose dialog is open, or null when it is closed.
  const [opened, setOpened] = useState<AiLogSummary | null>(null);
  const request = useRequest();
  const load = useMutation({
    mutationFn: ({ day, offset }: { day: string | null; offset: number }) =>
      request('ai-dictation/log', { day, offset, limit: PAGE }),
    onSuccess: (next, { offset }) =>
      setPage((shown) => {
        // Offset 0 means a fresh list: the old rows are dropped and `listed` is set anew. This
        // covers a change of day as well as a reload of the same one.
        if (!offset || !shown) return { ...next, listed: next.total };
        // Keyed by id, so a row that arrives twice is shown once. It keeps its first position and
        // takes the newer content.
        const byId = new Map([...shown.entries, ...next.entries].map((entry) => [entry.id, entry]));
        // `listed` is kept while `total` follows the log. The button for more adds their
        // difference to the offset: with 50 rows shown, 120 listed and a total of 123, three newer
        // entries have pushed the list down, so it asks from 50 + 123 - 120 = 53. Asking from 50
        // would fetch three rows again. The button goes away once 120 rows are shown.
        return { ...next, listed: shown.listed, entries: [...byId.values()] };
      }),
  });
  // Runs once, on mount. No day is named, so the day shown is the one the answer carries.
  useEffect(() => load.mutate({ day: null, offset: 0 }), []);
  const entries = page?.entries;
  return (
    <ListPage
      toolbar={
        page && (
          <DayBar page={page} isLoading={load.isPending} open={(day) => load.mutate({ day, offset: 0 })} />
        )
      }
    >
      {load.error && page && (
        <Failed error={load.error} retry={() => load.mutate(load.variables)} retrying={load.isPending} />
      )}
      <DataTable
        label={t('aiDictation.log.title', 'Utilisation de l’IA')}
        rows={{
          data: entries,
          error: load.error,
          isFetching: load.isPending,
          // Repeats the last request with its own day and offset, so a failed step further down
          // the list is retried as that step. The fallback serves when nothing has been requested
          // yet.
          refetch: () => load.mutate(load.variables ?? { day: null, offset: 0 }),
        }}
        columns={useColumns()}
        keyOf={({ id }) => id}
        onOpen={(entry) => setOpened(entry)}
        empty={<Empty>{t('aiDictation.log.empty', 'Rien n’a été demandé ce jour-là.')}</Empty>}
      />
      {page && page.entries.length < page.listed && (
        <Button
          variant="default"
          disabled={load.isPending}
          onClick={() =>
            load.mutate({ day: page.day, offset: page.entries.length + page.total - page.listed })
          }
        >
          {t('aiDictation.log.more', 'Afficher la suite')}
        </Button>
      )}
      {page && opened && (
        <DictationLogEntryDialog summary={opened} day={page.day} onClose={() => setOpened(null)} />
      )}
    </ListPage>
  );
}

/**
 * Calls hooks, so it has to run on each render of the page and can't move behind a condition. In
 * these columns `value` gives the plain value and `show` what the cell displays.
 */
function useColumns(): Column<AiLogSummary>[] {
  const { t } = useTranslation();
  const { price, duration, tokens } = formatsOf();
  // Built once per call and shared by the rows. Times are written the French way whatever locale
  // the numbers use.
  const time = new Intl.DateTimeFormat('fr', { hour: '2-digit', minute: '2-digit', second: '2-digit' });
  return [
    {
      title: t('aiDictation.log.columns.time', 'Heure'),
      width: '5.5rem',
      value: ({ at }) => at,
      show: ({ at }) => time.format(new Date(at)),
    },
    words(t('aiDictation.log.columns.patient', 'Patient'), ({ patient }) => patient?.name ?? '—'),
    words(t('aiDictation.log.columns.place', 'Pour'), (entry) => placeText(t, entry)),
    words(t('aiDictation.log.columns.model', 'Modèle'), (entry) => modelText(t, entry)),
    {
      title: t('aiDictation.log.columns.tokens', 'Tokens'),
      // Input and output together, so 1200 and 300 give 1500, while the cell prints the two apart.
      // Without usage the value is null and the cell shows a dash.
      value: ({ usage }) => usage && usage.input + usage.output,
      show: ({ usage }) => tokens(usage),
      align: 'end',
      width: '7rem',
    },
    {
      title: t('aiDictation.log.columns.price', 'Prix'),
      width: '6rem',
      align: 'end',
      value: ({ price }) => price,
      // The tooltip names the model whose price was used, and is off when the price is exact or no
      // such model is known. The estimate is still marked in the cell, by the sign that the
      // formatter puts in front.
      show: ({ price: usd, priceExact, priceAs }) => (
        <Tooltip
          disabled={priceExact || !priceAs}
          label={t('aiDictation.log.pricedAs', 'Au prix de {{model}}', { model: priceAs })}
        >
          <span>{price(usd, priceExact)}</span>
        </Tooltip>
      ),
    },
    {
      title: t('aiDictation.log.columns.duration', 'Durée'),
      width: '6rem',
      align: 'end',
      value: ({ ms }) => ms,
      show: ({ ms }) => duration(ms),
    },
    {
      title: t('aiDictation.log.columns.status', 'Résultat'),
      width: '6rem',
      // The translated label, the same text as in the cell, not the status code.
      value: ({ status }) => statusText(t, status),
      show: ({ status }) => (
        <Text span inherit c={status === 'ok' ? undefined : 'red'}>
          {statusText(t, status)}
        </Text>
      ),
    },
  ];
}

/** A column that may be too narrow for its text: the pointer shows all of it. */
const words = (title: string, value: (entry: AiLogSummary) => string): Column<AiLogSummary> => ({
  ...{ title, value },
  // The full text is repeated in `title`, which the browser shows on hover even when the cell cuts
  // it off.
  show: (entry) => <span title={value(entry)}>{value(entry)}</span>,
});

/**
 * Asks for another day through `open` and keeps no state of its own. What it shows comes from the
 * loaded page, so the date changes when the answer arrives, not at the click.
 */
function DayBar({ page, isLoading, open }: { page: AiLogPage; isLoading: boolean; open(day: string): void }) {
  const { t } = useTranslation();
  const { count, price } = formatsOf();
  // The list is newest first.
  const older = page.days.find((day) => day < page.day);
  // Searching from the end finds the nearest newer day. With days 05, 04 and 02 of a month and 04
  // on show, `newer` is 05 and `older` is 02. Days without entries in the list are skipped, and
  // the comparison works on strings because year, month and day stand in that order.
  const newer = page.days.findLast((day) => day > page.day);
  // A date with a time but no zone is read as local time, and noon keeps it well inside the day.
  // The bare date would be read as UTC and could show the day before in zones west of it.
  const shown = dateInWords(new Date(`${page.day}T12:00:00`), {
    weekday: 'short',
    day: 'numeric',
    month: 'long',
    year: 'numeric',
  });
  // With no day on that side the button is disabled. It is also disabled during a load, so a
  // second step can't start from a page about to be replaced.
  const step = (label: string, day: string | undefined, Icon: typeof IconChevronLeft) => (
    <Tooltip label={label}>
      <ActionIcon
        variant="subtle"
        aria-label={label}
        disabled={!day || isLoading}
        onClick={() => day && open(day)}
      >
        <Icon size={18} />
      </ActionIcon>
    </Tooltip>
  );
  // Each pair is a label and its sums; `as const` keeps them typed as pairs for the destructuring
  // below. A sum flagged `approx` is printed as an estimate.
  const totals = [
    [t('aiDictation.log.day', 'Ce jour'), page.totals.day],
    [t('aiDictation.log.month', 'Ce mois'), page.totals.month],
  ] as const;
  return (
    <Group justify="space-between" align="start" w="100%" wrap="nowrap" gap="xl">
      <div>
        <Group gap="xs">
          {step(t('aiDictation.log.previousDay', 'Jour précédent'), older, IconChevronLeft)}
          <Text fw={600}>{shown}</Text>
          {step(t('aiDictation.log.nextDay', 'Jour suivant'), newer, IconChevronRight)}
          {isLoading && <Loader size={14} />}
        </Group>
        <Text c="dimmed" size="sm">
          {t(
            'aiDictation.log.intro',
            'Tout ce que la dictée a envoyé et reçu, mot pour mot. Ces textes restent sur l’ordinateur du cabinet et sont effacés après {{days}} jours.',
            { days: page.keepDays },
          )}
        </Text>
      </div>
      <div style={{ flex: 'none' }}>
        <Table withRowBorders={false} verticalSpacing={2} w="auto">
          <Table.Tbody>
            {totals.map(([label, { requests, input, output, price: usd, approx }]) => (
              <Table.Tr key={label}>
                <Table.Th>{label}</Table.Th>
                <Table.Td ta="right">
                  {t('aiDictation.log.requests', 'Demandes : {{count}}', { count: requests })}
                </Table.Td>
                <Table.Td ta="right">
                  {t('aiDictation.log.tokens', 'Tokens : {{input}} / {{output}}', {
                    input: count(input),
                    output: count(output),
                  })}
                </Table.Td>
                <Table.Td ta="right">{price(usd, !approx)}</Table.Td>
              </Table.Tr>
            ))}
          </Table.Tbody>
        </Table>
        <Text c="dimmed" size="sm">
          {t('aiDictation.log.priceNote', 'Prix publics des services, en dollars. Leur facture fait foi.')}
        </Text>
      </div>
    </Group>
  );
}
