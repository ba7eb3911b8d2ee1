/*
 * Shows how a patient's measures develop over time, one chart for each key of the layout.
 * `useMeasures` supplies the rows of the doctor's and the colleagues' visits, and `measureChart`
 * turns them into a chart model. That function also serves the growth charts, which pass 'age' as
 * the axis and add to its result.
 */
import { Text } from '@mantine/core';
import type { TFunction } from 'i18next';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import type { MeasureRow } from '#shared/charts/measure-series.ts';
import { printedDay } from '#shared/dates.ts';
import { HEALTH_CHART_KEYS } from '#shared/records/layout/vocabulary.ts';
import { measures } from '#shared/records/measures.ts';
import { formatNumber } from '../../data/numbers.ts';
import type { BlockProps } from '../../record/extension-points.ts';
import { Block } from '../../record/page/block.tsx';
import { ReadFailure } from '../../record/page/read-failure.tsx';
import { measureLabels } from '../../ui/measure-labels.ts';
import { ChartCards, ChartPlaceholders } from '../chart/chart-cards.tsx';
import type { ChartModel } from '../chart/model.ts';
import { chartLabel } from './labels.ts';
import { useMeasures } from './patient-data.ts';

export function HealthChartsBlock({ patientId, item }: BlockProps) {
  const { t } = useTranslation();
  const keys: readonly string[] = item.parameters ?? HEALTH_CHART_KEYS;
  // No birth date is passed, since these charts run along the time axis and need no ages.
  const { rows, hasFailed, lacksColleagues, retry } = useMeasures(patientId, null);
  // Undefined while the rows load, which shows the placeholders. An empty array means that no
  // chart has a measure, which shows the text instead.
  const models = useMemo(
    () =>
      rows && keys.map((key) => measureChart(key, rows, 'time', t)).filter((model) => model.rows.length > 0),
    [keys, rows, t],
  );
  const title = t('healthCharts.title', 'Évolution des constantes');
  return (
    <Block title={title}>
      {hasFailed && <ReadFailure part={title} retry={retry} />}
      {!hasFailed && lacksColleagues && <MissingColleagues retry={retry} />}
      {!hasFailed && !models && <ChartPlaceholders count={keys.length} />}
      {!hasFailed && models?.length === 0 && (
        <Text size="xs" c="dimmed">
          {t('healthCharts.empty', 'Aucune mesure')}
        </Text>
      )}
      {models && <ChartCards key={patientId} models={models} />}
    </Block>
  );
}

export function MissingColleagues({ retry }: { retry(): unknown }) {
  const { t } = useTranslation();
  const message = t(
    'healthCharts.colleaguesMissing',
    'Les mesures d’un confrère n’ont pas pu être chargées.',
  );
  return <ReadFailure message={message} retry={retry} />;
}

/** The chart of one measure, or of both blood pressures. By age, a measure without an age has no place. */
export function measureChart(
  key: string,
  all: readonly MeasureRow[],
  xAxis: ChartModel['xAxis'],
  t: TFunction,
): ChartModel {
  // Matches by prefix, so that one chart key can gather several measures. At least one must match,
  // as the unit is read from the first, and all the matches are shown in that unit.
  const shown = measures.filter(({ layoutKey }) => layoutKey.startsWith(key));
  const { unit } = shown[0]!;
  const title = chartLabel(key);
  // A measure alone takes the chart's title. Several together need names of their own to be told
  // apart.
  const labels = shown.map((measure) =>
    shown.length > 1 ? t(measureLabels[measure.key].key, measureLabels[measure.key].french) : title,
  );
  // A visit is left out if it has no place on the axis or none of the chart's measures. With only
  // one of two values it stays.
  const visits = all.flatMap(({ day, timestamp, age, values }) => {
    const numbers = shown.map((measure) => values[measure.key]);
    const x = xAxis === 'age' ? age : timestamp;
    if (x === null || numbers.every((value) => value === undefined)) return [];
    // Values below 10 are formatted with 2 as the second argument, others with 1. A missing value
    // keeps its place as a dash, so 120 without its partner reads "120/–".
    const text = numbers
      .map((value) => (value === undefined ? '–' : formatNumber(value, value < 10 ? 2 : 1)))
      .join('/');
    // `numbers` keeps the order of `shown`, so that the series below can pick their values by
    // index. The points and the table share this one `row` object, and the growth charts rely on
    // that when they add a cell.
    return { numbers, row: { x, date: printedDay(day), cells: [`${text} ${unit}`] } };
  });
  return {
    key,
    title,
    unit,
    xAxis,
    maxValue: key === 'oxygenSaturation' ? 100 : undefined,
    series: labels.map((label, index) => ({
      label,
      look: 'line',
      points: visits.flatMap(({ numbers, row }) =>
        numbers[index] === undefined ? [] : { x: row.x, y: numbers[index], row },
      ),
    })),
    count: t('healthCharts.measurementsCount', {
      count: visits.length,
      defaultValue_one: '{{count}} mesure',
      defaultValue_other: '{{count}} mesures',
    }),
    columns: [`${labels.join('/')} (${unit})`],
    rows: visits.map(({ row }) => row),
  };
}
