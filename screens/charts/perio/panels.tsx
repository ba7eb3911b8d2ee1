/*
 * Holds the three panels around the grid: the BPE screening by sextant, the line of indices, and
 * the trends over several exams. The first edits the chart, and does so by passing a new one to
 * onChange; the other two just display. Indices are recalculated from the chart data with
 * computePerioIndices. Throughout, a dash stands for "not measured", so that missing data isn't
 * read as a good result.
 */
import { Checkbox, Group, Paper, SimpleGrid, Stack, Text } from '@mantine/core';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { timeOf } from '#shared/charts/measure-series.ts';
import { printedDay } from '#shared/dates.ts';
import {
  type BpeSextant,
  bpeLine,
  type PerioChartData,
  type PerioExam,
  sextantsOf,
  sextantTeeth,
} from '#shared/perio/chart.ts';
import { computePerioIndices, type PerioIndices } from '#shared/perio/indices.ts';
import { formatNumber } from '../../data/numbers.ts';
import { colon } from '../../data/text.ts';
import { SegmentedControl } from '../../ui/forms/segmented-control.tsx';
import { ChartCards } from '../chart/chart-cards.tsx';
import type { ChartModel } from '../chart/model.ts';
import { perioLabels } from './labels.ts';
import { oneDecimal, perioCoverage } from './summary.ts';

export function PerioBpePanel({
  exam,
  onChange,
}: {
  exam: PerioChartData;
  onChange?(chart: PerioChartData): void;
}) {
  const { t } = useTranslation();
  const sextants = sextantsOf(exam);
  // Builds a new array with one sextant replaced, as with() copies, so the exam passed in isn't
  // altered. Without onChange nothing happens.
  const change = (index: number, fields: Partial<BpeSextant>) =>
    onChange?.({ ...exam, bpe: sextants.with(index, { ...sextants[index]!, ...fields }) });
  // The cards are ordered 0, 1, 2 and then 5, 4, 3, which puts the second half in reverse under
  // the first. The index still addresses the stored sextant, so the fourth card is S6 and writes
  // to position 5.
  return (
    <Stack gap="sm" maw="60rem">
      <SimpleGrid cols={3} spacing="sm">
        {[0, 1, 2, 5, 4, 3].map((index) => (
          <Paper key={index} withBorder p="sm" role="group" aria-label={sextantTeeth[index]}>
            <Text fw={600} mb={4}>
              S{index + 1} · {sextantTeeth[index]}
            </Text>
            <Group gap="sm">
              <SegmentedControl
                size="xs"
                readOnly={!onChange}
                data={['-', '0', '1', '2', '3', '4']}
                value={String(sextants[index]!.code ?? '-')}
                onChange={(code) => change(index, { code: code === '-' ? null : Number(code) })}
              />
              <Checkbox
                label={t('perioChart.bpe.star', 'Furcation *')}
                disabled={!onChange}
                checked={sextants[index]!.star}
                onChange={(event) => change(index, { star: event.currentTarget.checked })}
              />
            </Group>
          </Paper>
        ))}
      </SimpleGrid>
      <Text>
        {t('perioChart.bpe.recorded', 'Relevé')}
        {colon()} {bpeLine(exam)}
      </Text>
      <Text size="xs" c="dimmed">
        {t(
          'perioChart.bpe.codesLegend',
          '0 sain · 1 saignement · 2 tartre · 3 poche de 4 à 5 mm · 4 poche de 6 mm ou plus',
        )}
      </Text>
    </Stack>
  );
}

/**
 * Falls back to the bare count when there is no percentage: null with 3 gives "3", and null with 0
 * gives a dash. A percentage of 0 is a real result and gives "0%".
 */
export const shareText = (percent: number | null, count: number): string =>
  percent !== null ? `${percent}%` : String(count || '—');

/**
 * Shows the indices of one exam as a line of labels and values. Entries that don't apply are false
 * in the list and are skipped when drawing.
 */
export function PerioIndicesPanel({ exam }: { exam: PerioChartData }) {
  const { t } = useTranslation();
  const labels = perioLabels(t);
  const indices = computePerioIndices(exam);
  const { chartedSiteCount: charted, probeableSiteCount: total } = indices;
  // With no depth recorded, a count of 0 deep sites would look like a finding, so a dash is shown.
  const ifDepths = (value: number | null) => (indices.recordedPpdCount ? value : '—');
  // The first hint explains a bare count from shareText: findings were recorded, but no site was
  // measured to divide them by.
  const shareHint = (count: number) =>
    !indices.measuredSiteCount && count
      ? t('perioChart.indices.noDenominator', 'Sans site mesuré, pas de pourcentage')
      : t('perioChart.indices.ofCharted', '{{n}} des {{charted}} sites sondés, sur {{total}}', {
          n: count,
          charted,
          total,
        });
  // Each entry is a label, a value and an optional tooltip. The label is also the React key, so no
  // two entries may share one. Implants and lost teeth appear from a count of 1. Coverage appears
  // while the probing is partial: with 40 of 160 sites it reads "40/160", and at 0 or 160 it is
  // left out.
  const items: ([label: string, value: string | number | null, hint?: string] | false)[] = [
    [labels.bop, shareText(indices.bopPercent, indices.bopCount), shareHint(indices.bopCount)],
    [labels.plaque, shareText(indices.plaquePercent, indices.plaqueCount), shareHint(indices.plaqueCount)],
    ['≥4 mm', ifDepths(indices.sitesPpd4Plus)],
    ['≥5 mm', ifDepths(indices.sitesPpd5Plus)],
    ['≥6 mm', ifDepths(indices.sitesPpd6Plus)],
    ['PPD max', ifDepths(indices.maxPpd), labels.ppd],
    [labels.sup, charted ? indices.supCount : '—'],
    ['ø PPD', oneDecimal(indices.meanPpd), labels.ppd],
    ['ø CAL', oneDecimal(indices.meanCal), labels.cal],
    [
      'CAL max',
      indices.maxInterdentalCal ?? '—',
      t('perioChart.indices.maxCalHint', 'Sur les sites interdentaires'),
    ],
    [labels.teeth, indices.dentitionRecorded ? `${indices.presentTeethCount}/32` : '—'],
    indices.implantCount > 0 && [labels.implants, indices.implantCount],
    indices.lostToPerioCount > 0 && [labels.lostToPerio, indices.lostToPerioCount],
    charted > 0 &&
      charted < total && [
        t('perioChart.indices.charted', 'Sites sondés'),
        `${charted}/${total}`,
        perioCoverage(indices, t),
      ],
  ];
  return (
    <Group gap="2px 16px" fz="sm" data-perio-indices>
      {items.map(
        (item) =>
          item && (
            <span key={item[0]} title={item[2]}>
              <Text span inherit c="dimmed">
                {item[0]}
              </Text>{' '}
              <b>{item[1]}</b>
            </span>
          ),
      )}
    </Group>
  );
}

/**
 * The union of those index names whose value is a number or null. Other properties map to never
 * and vanish from the union, so a chart line can't be asked for something that has no y value.
 */
type Figure = {
  [Key in keyof PerioIndices]: PerioIndices[Key] extends number | null ? Key : never;
}[keyof PerioIndices];

/** Screenings have no indices, so they are left out. */
export function PerioTrendsPanel({ exams }: { exams: readonly PerioExam[] }) {
  const { t } = useTranslation();
  // Calculating the indices of all exams is repeated just when the exams or the language function
  // change.
  const models = useMemo(() => {
    const labels = perioLabels(t);
    // filter returns a new array, so reverse turns that copy around and leaves the caller's list
    // in its order.
    const full = exams.filter(({ examType }) => examType === 'full').reverse();
    const points = full.map(({ examDate, data }) => ({ examDate, indices: computePerioIndices(data) }));
    // Builds the table rows and the lines of one chart from the same points. Keeping the rows in
    // step with the points matters, because the series look up their row by index.
    const chart = (title: string, unit: string, lines: Partial<Record<Figure, string>>): ChartModel => {
      const figures = Object.keys(lines) as Figure[];
      const rows = points.map(({ examDate, indices }) => {
        // One cell holds all figures of an exam, separated by slashes, in the order of the lines.
        // A missing figure keeps its place as a dash.
        const text = figures
          .map((figure) => (indices[figure] === null ? '—' : formatNumber(indices[figure], 1)))
          .join(' / ');
        return { x: timeOf(examDate), date: printedDay(examDate), cells: [`${text} ${unit}`] };
      });
      // A null figure gives no point instead of a 0, which would draw a false drop. The index
      // passed by flatMap is still that of the full list, so rows[index] belongs to the same exam
      // even after a gap.
      const series = figures.map((figure) => ({
        label: lines[figure]!,
        look: 'line' as const,
        points: points.flatMap(({ indices }, index) =>
          indices[figure] === null ? [] : { x: rows[index]!.x, y: indices[figure], row: rows[index] },
        ),
      }));
      const names = Object.values(lines).join(' / ');
      return { key: title, title, unit, xAxis: 'time', series, rows, count: '', columns: [names] };
    };
    return [
      chart(t('perioChart.trends.inflammation', 'Inflammation'), '%', {
        bopPercent: labels.bop,
        plaquePercent: labels.plaque,
      }),
      chart(t('perioChart.trends.pockets', 'Poches'), '', {
        sitesPpd4Plus: '≥4 mm',
        sitesPpd5Plus: '≥5 mm',
        sitesPpd6Plus: '≥6 mm',
      }),
      chart(t('perioChart.trends.means', 'Moyennes'), 'mm', { meanPpd: 'ø PPD', meanCal: 'ø CAL' }),
    ];
  }, [exams, t]);
  // One look at the first model is enough, since all three are built from the same points and have
  // equally many rows. A single exam gives no line.
  if (models[0]!.rows.length < 2)
    return (
      <Text c="dimmed">
        {t('perioChart.trends.needTwo', 'Il faut deux chartings complets pour voir une évolution.')}
      </Text>
    );
  return <ChartCards models={models} minWidth={320} height={140} withLegend />;
}
