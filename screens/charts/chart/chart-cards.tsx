/*
 * Shows a grid of small chart cards and, once one is pressed, a dialog with the same model drawn
 * large above its table. The card list remembers only the key of the open model, so setting
 * another key is all it takes to switch charts inside the dialog. The large view filters a copy of
 * the model by period and hands it to the same chart component that the cards use in compact form.
 * Skeletons in the same grid are exported separately.
 */
import { Button, Group, Skeleton, Stack, Table, Text, UnstyledButton } from '@mantine/core';
import { type CSSProperties, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { YEAR_MS } from '#shared/charts/axes.ts';
import { SegmentedControl } from '../../ui/forms/segmented-control.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import classes from './chart.module.css';
import { Chart, Legend } from './chart.tsx';
import type { ChartModel } from './model.ts';

/**
 * One series with a point is enough. A model can have rows and still fail this test, since rows
 * may be unplotted; a text then takes the place of the chart.
 */
const hasPoints = ({ series }: ChartModel) => series.some(({ points }) => points.length > 0);

/** Small charts that open a large one with its table. Key it by the patient. */
export function ChartCards({
  models,
  minWidth = 150,
  height = 64,
  withLegend,
}: {
  models: readonly ChartModel[];
  minWidth?: number;
  height?: number;
  /**
   * Has no visible effect on a model with fewer than two lines, for which Legend renders nothing.
   */
  withLegend?: boolean;
}) {
  const { t } = useTranslation();
  // Holds the key and not the model, so that new data in `models` reaches a dialog that is already
  // open. When no model has this key, `open` is undefined and no dialog is rendered.
  const [openKey, setOpenKey] = useState<string | null>(null);
  const open = models.find(({ key }) => key === openKey);
  return (
    <div className={classes.cards} style={{ '--card-width': `${minWidth}px` } as CSSProperties}>
      {models.map((model) => {
        // Undefined for a model without rows. The optional chaining below then leaves the value,
        // its colour and the date blank.
        const last = model.rows.at(-1);
        return (
          <UnstyledButton
            key={model.key}
            className={classes.card}
            data-chart={model.key}
            onClick={() => setOpenKey(model.key)}
          >
            <Group justify="space-between" gap="0 8px" component="span">
              <Text span size="sm" fw={600} truncate>
                {model.title}
              </Text>
              <Text
                span
                size="sm"
                fw={600}
                truncate
                title={last?.cells[0]}
                c={last?.isAlert ? 'var(--mantine-color-error)' : undefined}
              >
                {last?.cells[0]}
              </Text>
            </Group>
            <Group justify="space-between" gap="0 8px" c="dimmed" fz="xs" component="span">
              <span>{model.count}</span>
              <span>
                {last?.isUnplotted && `${t('labTrends.notPlottedShort', 'hors graphique')} · `}
                {last?.date.slice(0, 10)}
              </span>
            </Group>
            {hasPoints(model) ? <Chart compact model={model} height={height} /> : <NoPoints />}
            {withLegend && (
              <Group component="span">
                <Legend model={model} />
              </Group>
            )}
          </UnstyledButton>
        );
      })}
      {open && (
        <Dialog
          size="80%"
          title={open.unit ? `${open.title} (${open.unit})` : open.title}
          closeOnClickOutside
          onClose={() => setOpenKey(null)}
        >
          <Stack>
            {models.length > 1 && (
              <Group gap="xs">
                {models.map(({ key, title }) => (
                  <Button
                    key={key}
                    size="compact-sm"
                    variant={key === openKey ? 'light' : 'subtle'}
                    aria-pressed={key === openKey}
                    onClick={() => setOpenKey(key)}
                  >
                    {title}
                  </Button>
                ))}
              </Group>
            )}
            <LargeChart key={open.key} model={open} />
          </Stack>
        </Dialog>
      )}
    </div>
  );
}

/**
 * At most four skeletons are drawn: a count of 9 gives 4, a count of 2 gives 2, and 0 leaves the
 * grid empty.
 */
export const ChartPlaceholders = ({ count }: { count: number }) => (
  <div className={classes.cards}>
    {Array.from({ length: Math.min(count, 4) }, (_, index) => (
      <Skeleton key={index} h={110} animate={false} />
    ))}
  </div>
);

function NoPoints() {
  const { t } = useTranslation();
  return (
    <Text size="xs" c="dimmed" py="sm">
      {t('labTrends.noPlottedValues', 'Aucune valeur placée sur le graphique')}
    </Text>
  );
}

/**
 * Local midnight of today's date that many years back, in milliseconds, so that it compares with
 * `x` on a time axis. Date rolls over a day that does not exist: one year before 29 February 2024
 * becomes 1 March 2023.
 */
function startOfYearsAgo(years: number): number {
  const today = new Date();
  return new Date(today.getFullYear() - years, today.getMonth(), today.getDate()).getTime();
}

/**
 * The dialog keys this by the model, so choosing another chart starts again with the whole period.
 * The legend and the period choices read the full model, while the chart and the table read the
 * filtered one.
 */
function LargeChart({ model }: { model: ChartModel }) {
  const { t } = useTranslation();
  const [period, setPeriod] = useState('all');
  // The span comes from the rows, so unplotted results count too. Without rows both ends are 0,
  // and the zero span keeps the period control hidden.
  const [first, last] = [model.rows[0]?.x ?? 0, model.rows.at(-1)?.x ?? 0];
  // Rows and points pass the same bound, so the table and the chart agree. For 'all' the bound is
  // -Infinity, which excludes no date or age. The spreads leave the cards' own model untouched,
  // and the memo keeps the object's identity, on which Chart bases its own memo.
  const shown = useMemo((): ChartModel => {
    const from = period === 'all' ? -Infinity : startOfYearsAgo(Number(period));
    const within = ({ x }: { x: number }) => x >= from;
    return {
      ...model,
      rows: model.rows.filter(within),
      series: model.series.map((one) => ({ ...one, points: one.points.filter(within) })),
    };
  }, [model, period]);
  // Each value doubles as a number of years. A period is disabled when the last row is older than
  // its start: with a last result four years ago, 1 and 3 are disabled and 5 is not. 'all' turns
  // into NaN, and since a comparison with NaN is false, it stays enabled.
  const periods = [
    ['1', t('labTrends.period.1y', '1 an')],
    ['3', t('labTrends.period.3y', '3 ans')],
    ['5', t('labTrends.period.5y', '5 ans')],
    ['all', t('labTrends.period.all', 'Tout')],
  ] as const;
  // The table runs newest first. `toReversed` copies, whereas reversing the memoised rows in place
  // would turn them round again on the next render.
  return (
    <>
      <Group>
        {model.xAxis === 'time' && last - first > YEAR_MS && (
          <SegmentedControl
            size="xs"
            value={period}
            onChange={setPeriod}
            data={periods.map(([value, label]) => ({
              value,
              label,
              disabled: last < startOfYearsAgo(Number(value)),
            }))}
          />
        )}
        <Legend model={model} />
      </Group>
      {hasPoints(shown) ? <Chart model={shown} height="38vh" /> : <NoPoints />}
      <Table.ScrollContainer minWidth={0} h="26vh" type="native" tabIndex={0}>
        <Table stickyHeader>
          <Table.Thead>
            <Table.Tr>
              {[t('labTrends.dateColumn', 'Date'), ...model.columns].map((heading) => (
                <Table.Th key={heading}>{heading}</Table.Th>
              ))}
            </Table.Tr>
          </Table.Thead>
          <Table.Tbody>
            {shown.rows
              .toReversed()
              .map(({ date, cells: [value, ...others], isAlert, notes = [] }, index) => (
                <Table.Tr key={index}>
                  <Table.Td>{date}</Table.Td>
                  <Table.Td>
                    <Text
                      span
                      inherit
                      fw={isAlert ? 600 : undefined}
                      c={isAlert ? 'var(--mantine-color-error)' : undefined}
                    >
                      {value}
                    </Text>
                    {notes.map((note) => (
                      <Text key={note} size="xs" c="dimmed">
                        {note}
                      </Text>
                    ))}
                  </Table.Td>
                  {others.map((cell, column) => (
                    <Table.Td key={column}>{cell}</Table.Td>
                  ))}
                </Table.Tr>
              ))}
          </Table.Tbody>
        </Table>
      </Table.ScrollContainer>
    </>
  );
}
