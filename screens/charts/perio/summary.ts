/*
 * Turns a periodontal exam into the short text lines of a history row, and finds the earlier exam
 * to compare it with. `summarizePerioExam` computes the indices of both exams, decides whether
 * they may be compared, and then assembles figures, findings, coverage and a note, leaving out
 * whatever is empty. The lookups at the end expect the newest exam first and search only what
 * follows the given one. An id that matches no exam gives index −1, so the slice starts at 0 and
 * the whole list is searched.
 */
import type { TFunction } from 'i18next';
import { bpeLine, hasBpe, type PerioExam } from '#shared/perio/chart.ts';
import { computePerioIndices, type PerioIndices } from '#shared/perio/indices.ts';
import { formatNumber } from '../../data/numbers.ts';
import { colon } from '../../data/text.ts';
import { perioLabels } from './labels.ts';

/**
 * Up to six uncharted teeth are listed by number; from the seventh on, only a count is given.
 */
const MOST_NAMED_TEETH = 6;
/** A share of fewer sites would suggest a whole mouth. */
const LEAST_SITES_FOR_PERCENT = 24;

export const oneDecimal = (value: number | null): string =>
  value === null ? '—' : formatNumber(value, 1, 1);
/**
 * Dropping `false` and empty strings lets callers write `condition && text` for each part. If
 * nothing remains, the result is an empty string.
 */
const joined = (...parts: (string | false)[]) => parts.filter(Boolean).join(' · ');

/** Says what wasn't charted, or nothing. */
export function perioCoverage(indices: PerioIndices, t: TFunction): string {
  const {
    chartedSiteCount: charted,
    probeableSiteCount: total,
    probeableTeethCount: teeth,
    unchartedTeeth,
  } = indices;
  // An exam with no charted site and one with all sites charted both get no note. With 7 of 28
  // teeth uncharted, the next branch reports 21 of 28.
  if (charted === 0 || charted === total) return '';
  if (unchartedTeeth.length > MOST_NAMED_TEETH)
    return t('perioChart.history.partialTeeth', '{{charted}} dents sondées sur {{total}}', {
      charted: teeth - unchartedTeeth.length,
      total: teeth,
    });
  // With no tooth wholly uncharted, the gap lies within teeth, so sites are counted instead, for
  // example 160 of 168.
  return unchartedTeeth.length
    ? t('perioChart.history.notCharted', 'Non sondées : {{teeth}}', { teeth: unchartedTeeth.join(', ') })
    : t('perioChart.history.partial', '{{charted}} sites sondés sur {{total}}', { charted, total });
}

/** Returns the lines of an exam's history row. Changes are marked only against an exam of about the same sites. */
export function summarizePerioExam(
  { data, examType }: PerioExam,
  previous: PerioExam | undefined,
  t: TFunction,
): string[] {
  const bpe = `BPE ${bpeLine(data)}`;
  if (examType === 'bpe') return [bpe];
  const labels = perioLabels(t);
  const now = computePerioIndices(data);
  const before = previous && computePerioIndices(previous.data);
  // The tolerance is a fifth of the current count: with 150 sites measured now, an earlier exam
  // may have 120 to 180. It stays undefined when there is no earlier exam.
  const isComparable =
    before && Math.abs(before.measuredSiteCount - now.measuredSiteCount) <= now.measuredSiteCount * 0.2;
  // Callers must make sure that the current value isn't null, because the subtraction asserts it;
  // `share` and `hasDepths` do so.
  function mark(field: 'bopPercent' | 'plaquePercent' | 'sitesPpd5Plus' | 'maxPpd'): string {
    // From 32 to 25 gives " (−7)", from 25 to 32 gives " (+7)". No comparable exam, a null earlier
    // value and an unchanged value all end up as 0, which prints nothing.
    const change = isComparable && before[field] !== null ? now[field]! - before[field] : 0;
    return change ? ` (${change > 0 ? '+' : '−'}${Math.abs(change)})` : '';
  }
  // Below 24 charted sites the plain fraction is shown, such as 5/18, and without a change mark,
  // since that mark is a difference in percentage points.
  const share = (name: string, field: 'bopPercent' | 'plaquePercent', count: number) =>
    now[field] !== null &&
    (now.chartedSiteCount >= LEAST_SITES_FOR_PERCENT
      ? `${name} ${now[field]}%${mark(field)}`
      : `${name} ${count}/${now.chartedSiteCount}`);
  const list = (label: string, teeth: number[]) =>
    teeth.length > 0 && `${label}${colon()} ${teeth.join(', ')}`;
  const count = (label: string, value: number) => value > 0 && `${label}${colon()} ${value}`;
  // Without depths the count of deep sites would read as a measured 0, so the three depth figures
  // are left out together.
  const hasDepths = now.recordedPpdCount > 0;

  const figures = joined(
    share('BOP', 'bopPercent', now.bopCount),
    share('PI', 'plaquePercent', now.plaqueCount),
    hasDepths && `PPD≥5: ${now.sitesPpd5Plus}${mark('sitesPpd5Plus')}`,
    hasDepths && `PPD max ${now.maxPpd} mm${mark('maxPpd')}`,
    hasDepths && `ø PPD ${oneDecimal(now.meanPpd)}`,
    now.meanCal !== null && `ø CAL ${oneDecimal(now.meanCal)}`,
    hasBpe(data) && bpe,
  );
  // Printed only when fewer than 32 teeth are present. These parts are joined by commas so that
  // they read as one item between the dots.
  const dentition = [
    `${labels.teeth} ${now.presentTeethCount}/32`,
    count(labels.implants, now.implantCount),
    count(labels.lostToPerio, now.lostToPerioCount),
  ];
  const findings = joined(
    count(labels.sup, now.supCount),
    list('≥6 mm', now.teethPpd6Plus),
    list(labels.furcation, now.furcationTeeth),
    list(labels.mobility, now.mobileTeeth),
    now.presentTeethCount < 32 && dentition.filter(Boolean).join(', '),
  );
  // With no measured site now there is nothing to compare, so the note is left out although the
  // exams differ.
  const changesHidden = before && !isComparable && now.measuredSiteCount > 0;
  return [
    figures || t('perioChart.history.empty', 'Aucune mesure'),
    findings,
    perioCoverage(now, t),
    changesHidden
      ? t(
          'perioChart.history.changesHidden',
          'Non comparable à l’examen précédent, qui couvrait d’autres sites',
        )
      : '',
  ].filter(Boolean);
}

/** In a list that is newest first. */
const examsBefore = (exams: readonly PerioExam[], id?: number) =>
  exams.slice(exams.findIndex((exam) => exam.id === id) + 1);

/** The full chart before an exam, to compare its values with. */
export const fullExamBefore = (exams: readonly PerioExam[], id?: number): PerioExam | undefined =>
  examsBefore(exams, id).find(({ examType }) => examType === 'full');

/** The latest exam that knows which teeth are missing. A screening does too, unless another program stored it. */
export const dentitionBefore = (exams: readonly PerioExam[], id?: number): PerioExam | undefined =>
  examsBefore(exams, id).find(({ data }) => Object.keys(data.teeth).length > 0);
