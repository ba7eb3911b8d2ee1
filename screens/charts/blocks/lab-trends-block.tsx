/*
 * Charts a patient's laboratory results from the doctor's own files and those of colleagues. Both
 * answers are merged before the series are built, so one analyte's results share a chart whoever
 * holds the file. `modelOf` turns each series into a chart with a table, which also lists results
 * that can't be plotted. Below the charts stand a summary of what has no result and a message for
 * each source that is incomplete.
 */
import { Text } from '@mantine/core';
import type { TFunction } from 'i18next';
import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { comparisonForm, labAnalyteTable } from '#shared/charts/lab-analytes.ts';
import {
  buildLabTrendSeries,
  type LabTrendPoint,
  type LabTrendSeries,
  rangeFlagOf,
} from '#shared/charts/lab-series.ts';
import { timeOf } from '#shared/charts/measure-series.ts';
import { printedDay } from '#shared/dates.ts';
import { LAB_ANALYTE_KEYS } from '#shared/records/layout/vocabulary.ts';
import { type AnswerOf, useAnswer } from '../../data/operations.ts';
import type { BlockProps } from '../../record/extension-points.ts';
import { Block } from '../../record/page/block.tsx';
import { ReadFailure } from '../../record/page/read-failure.tsx';
import { ChartCards, ChartPlaceholders } from '../chart/chart-cards.tsx';
import type { ChartModel, ChartRow } from '../chart/model.ts';
import { chartLabel } from './labels.ts';
import { usePatientFacts } from './patient-data.ts';

/**
 * The key gives each patient a new component, so that the results kept by `useLastKnown` don't
 * pass from one patient to the next.
 */
export const LabTrendChartsBlock = (props: BlockProps) => <LabTrends key={props.patientId} {...props} />;

function LabTrends({ patientId, item }: BlockProps) {
  const { t } = useTranslation();
  const keys: readonly string[] = item.analyses ?? LAB_ANALYTE_KEYS;
  const { sex } = usePatientFacts(patientId);
  const own = useAnswer('get-lab-trend-sources', { patientId });
  const others = useAnswer('get-colleagues-lab-trend-sources', { patientId });
  const retry = () => Promise.all([own.refetch(), others.refetch()]);
  const colleagues = useLastKnown(others.data);
  // Memoized because `models` depends on this array: a new one at each render would rebuild all
  // the series.
  const answers = useMemo(() => [...(own.data ? [own.data] : []), ...colleagues], [own.data, colleagues]);
  const models = useMemo(() => {
    const series = buildLabTrendSeries(answers.flatMap(({ sources }) => sources));
    // Goes through the keys first, so the charts follow the order of the layout and not that of
    // the series.
    return keys.flatMap((key) => series.filter((one) => one.key === key)).map((one) => modelOf(one, t));
  }, [answers, keys, t]);

  const sum = (field: 'files' | 'unreadableFiles' | 'restoringFiles') =>
    answers.reduce((total, answer) => total + answer[field], 0);
  const [files, unreadable, restoring] = [sum('files'), sum('unreadableFiles'), sum('restoringFiles')];
  // Counts sources, not samples. One counts if it has no fallback date and at least one of its
  // samples has no date either.
  const undated = answers
    .flatMap(({ sources }) => sources)
    .filter(({ fallbackDate, samples }) => !fallbackDate && samples.some(({ date }) => !date)).length;
  // The analytes that were asked for but have no chart. One that applies to a single sex is left
  // out for a patient of the other, and kept while the sex is unknown.
  const list = labAnalyteTable
    .filter((analyte) => keys.includes(analyte.key) && !models.some(({ key }) => key === analyte.key))
    .filter((analyte) => !analyte.sex || !sex || analyte.sex === sex)
    .map(({ key }) => chartLabel(key))
    .join(', ');

  function summary() {
    // "No result" is true only once everybody has answered.
    if (restoring || !own.data || !others.data || others.data.failed.length || others.data.isRestricted)
      return '';
    // With no files at all there is nothing to list, so this comes before the sentences that name
    // the analytes.
    if (!files) return t('labTrends.noResults', 'Aucun résultat de laboratoire');
    if (!models.length)
      return t('labTrends.empty', 'Aucun résultat pour les analyses suivies : {{list}}', { list });
    return list && t('labTrends.missing', 'Sans résultat : {{list}}', { list });
  }
  // Entries that don't apply are false, 0, undefined or an empty string, and the filter at the end
  // drops them. Without it React would print a count of 0 as text.
  const problems = [
    own.isError &&
      !own.data &&
      t('labTrends.loadError', 'Les résultats de laboratoire n’ont pas pu être chargés.'),
    ((own.isError && own.data) || others.isError) &&
      t('labTrends.refreshError', 'Les résultats n’ont pas pu être mis à jour.'),
    restoring &&
      t(
        'labTrends.restoring',
        '{{n}} fichier(s) de résultats encore en cours de téléchargement : leurs valeurs manquent pour l’instant sur les graphiques.',
        { n: restoring },
      ),
    unreadable && t('labTrends.unreadable', 'Fichiers de résultats illisibles : {{n}}.', { n: unreadable }),
    undated &&
      t(
        'labTrends.undated',
        '{{n}} fichier(s) de résultats sans date valide : leurs valeurs manquent sur les graphiques.',
        { n: undated },
      ),
    ...(others.data?.failed ?? []).map(({ doctorCode, doctorName: doctor }) =>
      colleagues.some((each) => each.doctorCode === doctorCode)
        ? t('labTrends.doctorRefreshError', '{{doctor}} : les résultats n’ont pas pu être mis à jour.', {
            doctor,
          })
        : t(
            'labTrends.doctorLoadError',
            '{{doctor}} : les résultats n’ont pas pu être chargés — ils manquent sur les graphiques.',
            { doctor },
          ),
    ),
  ];

  return (
    <Block title={t('labTrends.title', 'Analyses')}>
      {own.isPending ? <ChartPlaceholders count={keys.length} /> : <ChartCards models={models} />}
      <Text size="xs" c="dimmed" mt={4}>
        {summary()}
      </Text>
      {problems
        .map((message) => message && <ReadFailure key={message} message={message} retry={retry} />)
        .filter(Boolean)}
    </Block>
  );
}

type ColleaguesAnswer = AnswerOf<'get-colleagues-lab-trend-sources'>;

/** The colleagues' results. One who stops answering keeps those of his last answer. */
function useLastKnown(answer: ColleaguesAnswer | undefined) {
  // `answer` is kept beside the colleagues so that a new answer can be told from one already
  // merged.
  const [known, setKnown] = useState({ answer, colleagues: answer?.colleagues ?? [] });
  // Sets state during the render, so React renders again at once with the merged list. The second
  // time `known.answer` equals `answer`, which ends the loop. While there is no answer, the known
  // results stay.
  if (answer && answer !== known.answer) {
    // Keeps earlier results only for doctors that the new answer lists as failed, and only if
    // `matricule` is unchanged. If A and B were known and the new answer brings A and reports B as
    // failed, the result is the new A and the old B. A doctor in neither list disappears.
    const stale = known.colleagues.filter(
      ({ doctorCode }) =>
        answer.matricule === known.answer?.matricule &&
        answer.failed.some((each) => each.doctorCode === doctorCode),
    );
    setKnown({ answer, colleagues: [...answer.colleagues, ...stale] });
  }
  return known.colleagues;
}

const marks = { high: ' ↑', low: ' ↓', abnormal: ' !' };

/**
 * The key must be in `labAnalyteTable`, from which the unit is taken.
 */
function modelOf({ key, points, unplotted }: LabTrendSeries, t: TFunction): ChartModel {
  const title = chartLabel(key);
  const { unit } = labAnalyteTable.find((analyte) => analyte.key === key)!;
  const reasons = {
    unit: t('labTrends.excluded.unit', 'Hors graphique : unité inconnue'),
    unparsed: t('labTrends.excluded.unparsed', 'Hors graphique : ce n’est pas un nombre'),
    implausible: t('labTrends.excluded.implausible', 'Hors graphique : valeur invraisemblable'),
  };
  // Compares in a normalized form, so that the laboratory's name for the analyte becomes a note
  // only if it really differs from the chart's title.
  const isOwnName = (description: string) => comparisonForm(description) === comparisonForm(title);

  // Builds the table row of a result, plotted or not. The three cells must keep the order of
  // `columns` below.
  function rowOf(point: LabTrendPoint): ChartRow {
    const { date, description, reported, reference, lab, excluded } = point;
    const flag = rangeFlagOf(point);
    const notes = [
      !isOwnName(description) && description,
      point.converted &&
        t('labTrends.converted', 'Placé sur le graphique après conversion en {{unit}}', { unit }),
      point.preceding && t('labTrends.preceding', 'Valeur antérieure citée par le laboratoire'),
      excluded && reasons[excluded],
      ...point.siblings.map((sibling) => {
        // Reads like "5.2 ↑ (3.9-5.0)". The arrow and the brackets are left out when there is no
        // flag or no reference.
        const value = `${sibling.reported}${sibling.flag ? marks[sibling.flag] : ''}${sibling.reference ? ` (${sibling.reference})` : ''}`;
        return t('labTrends.sibling', 'Aussi dans ce rapport : {{name}} {{value}}', {
          name: sibling.description,
          value,
        });
      }),
    ];
    // The date holds the day in its first 10 characters and perhaps a time from the 12th on:
    // "2024-03-05 08:30" gives the printed day and "08:30". Without a time, `trim` removes the
    // space left over.
    return {
      x: timeOf(date),
      date: `${printedDay(date.slice(0, 10))} ${date.slice(11)}`.trim(),
      cells: [reported + (flag ? marks[flag] : ''), reference ?? '', lab ?? ''],
      isAlert: flag !== null,
      isUnplotted: excluded !== null,
      notes: notes.flatMap((note) => note || []),
    };
  }

  // Takes only `points`, whose value is relied on to be a number. The results in `unplotted` go
  // straight to the table.
  const plotted = points.map((point) => {
    const { value, censored, reference, low, high, lowText, highText } = point;
    const row = rowOf(point);
    // One bound is enough for a range, and the other then stays null. Without either there is no
    // range, even if a reference text exists.
    const range =
      low === null && high === null ? undefined : { text: reference, low, high, lowText, highText };
    return { x: row.x, y: value!, row, isHollow: censored !== null, range };
  });
  // Sorted by time, so that the unplotted results stand among the plotted ones and not after them.
  const rows = [...plotted.map(({ row }) => row), ...unplotted.map(rowOf)].sort((a, b) => a.x - b.x);
  return {
    key,
    title,
    unit,
    xAxis: 'time',
    series: [{ label: title, look: 'line', points: plotted }],
    count: t('labTrends.resultsCount', {
      count: rows.length,
      defaultValue_one: '{{count}} résultat',
      defaultValue_other: '{{count}} résultats',
    }),
    columns: [
      t('labTrends.valueColumn', 'Résultat'),
      t('labTrends.referenceColumn', 'Référence'),
      t('labTrends.labColumn', 'Laboratoire'),
    ],
    rows,
  };
}
