/*
 * Draws a child's growth measures over the percentile curves for the patient's sex. The patient's
 * facts, the measures and the percentile tables load separately. Each chart starts as the plain
 * one from `measureChart`, by age, and gets reference curves only when a table for its type and
 * sex is there. The line under the charts explains why curves or ages are missing.
 */
import { Anchor, Text } from '@mantine/core';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import {
  datasetKeyOf,
  type GrowthChartKey,
  growthCharts,
  MAX_MONTH,
  percentileKeys,
} from '#shared/charts/growth.ts';
import { monthsOn } from '#shared/patients/card.ts';
import { GROWTH_CHART_KEYS } from '#shared/records/layout/vocabulary.ts';
import { useAnswer } from '../../data/operations.ts';
import type { BlockProps } from '../../record/extension-points.ts';
import { Block } from '../../record/page/block.tsx';
import { ReadFailure } from '../../record/page/read-failure.tsx';
import { usePermission } from '../../shell/context.ts';
import { ChartCards, ChartPlaceholders } from '../chart/chart-cards.tsx';
import { ageLabel, type ChartModel, type Series } from '../chart/model.ts';
import { MissingColleagues, measureChart } from './health-block.tsx';
import { useMeasures, usePatientFacts } from './patient-data.ts';

export function GrowthChartsBlock({ patientId, item }: BlockProps) {
  const { t } = useTranslation();
  const keys = (item.charts ?? GROWTH_CHART_KEYS) as readonly GrowthChartKey[];
  const { birthDate, sex, isPending, ...card } = usePatientFacts(patientId);
  const { rows, hasFailed, lacksColleagues, retry } = useMeasures(patientId, birthDate);
  const tables = useAnswer('get-growth-percentiles', {});
  // The charts use 150 until the setting has loaded, or when it has no value.
  const minWidth = useAnswer('get-patient-page-settings', {}).data?.growthChartsMinWidth ?? 150;
  const mayImport = usePermission('settings.access');
  // The age today in months, null without a birth date. That case yields no models, and `note`
  // explains it.
  const months = birthDate ? monthsOn(birthDate) : null;

  const models = useMemo(() => {
    if (!rows || !birthDate || months === null) return undefined;
    // Leads from a point's x, which is the age in years, back to the day of the visit, so that the
    // age can be counted from calendar dates.
    const dayAt = new Map(rows.map(({ age, day }) => [age, day]));
    // Below 5 years the fraction is kept, from 5 on only completed years count: 54 months stay
    // 4.5, while 76 months, or 6.33 years, become 6.
    const completedAge = (x: number) => {
      const years = monthsOn(birthDate, dayAt.get(x)) / 12;
      return ageLabel(years < 5 ? years : Math.floor(years));
    };
    // The set drops a chart that the layout names twice.
    return [...new Set(keys)].map((key): ChartModel => {
      const own = measureChart(key, rows, 'age', t);
      const table =
        sex && tables.data?.[datasetKeyOf(growthCharts[key].type, sex === 'male' ? 'boys' : 'girls')];
      // An adult's measures would squeeze the curves into a corner.
      const isAdult = (own.rows[0]?.x ?? 0) * 12 > MAX_MONTH;
      // One month more, so that the curves reach past today's measure.
      const reached = table && !isAdult ? table.rows.filter(({ month }) => month <= months + 1) : [];
      // The tables count in months and the axis in years, so month 18 lands at 1.5. A percentile
      // without a value in a row is skipped, and a curve left without points is dropped, so that
      // it doesn't count as a reference below.
      const curves = percentileKeys
        .map(
          (percentile): Series => ({
            label: percentile.toUpperCase(),
            look: 'reference',
            points: reached.flatMap((row) =>
              row[percentile] === null ? [] : { x: row.month / 12, y: row[percentile] },
            ),
          }),
        )
        .filter(({ points }) => points.length > 0);
      // `Object.assign` changes the rows in place because the points of the series refer to the
      // same objects, and copies would leave those without the age cell. `measureChart` makes new
      // rows at each call, so the cell is added once. Cells and `columns` must grow together.
      return {
        ...own,
        series: [...curves, { ...own.series[0]!, look: curves.length ? 'dots' : 'line' }],
        columns: [...own.columns, t('growthCharts.age', 'Âge')],
        rows: own.rows.map((row) => Object.assign(row, { cells: [...row.cells, completedAge(row.x)] })),
      };
    });
  }, [keys, rows, birthDate, months, sex, tables.data, t]);

  const title = t('growthCharts.title', 'Croissance');
  function note() {
    if (months === null)
      return t('growthCharts.noBirthDate', 'Sans date de naissance, les mesures n’ont pas d’âge.');
    // Nothing is said past the age of the tables, before they have loaded, or when every chart has
    // a curve beside its measures. What remains is a missing sex or a missing table, and the link
    // for importing shows only with the permission for it.
    if (months > MAX_MONTH || !tables.data || models?.every(({ series }) => series.length > 1)) return null;
    if (!sex) return t('growthCharts.noSex', 'Les percentiles dépendent du sexe, qui manque sur la fiche.');
    const label = t('growthCharts.import', 'Importer les tables de percentiles');
    return (
      mayImport && (
        <Anchor inherit component={Link} to="/settings/patient-layout/growth-percentiles">
          {label}
        </Anchor>
      )
    );
  }
  return (
    <Block title={title}>
      {(hasFailed || card.hasFailed || tables.isError) && (
        <ReadFailure part={title} retry={() => Promise.all([retry(), card.retry(), tables.refetch()])} />
      )}
      {!hasFailed && lacksColleagues && <MissingColleagues retry={retry} />}
      {!hasFailed && (isPending || !rows) && <ChartPlaceholders count={keys.length} />}
      {models && <ChartCards key={patientId} models={models} minWidth={minWidth} height={90} />}
      {!isPending && !card.hasFailed && rows && (
        <Text size="xs" c="dimmed" mt={4}>
          {note()}
        </Text>
      )}
    </Block>
  );
}
