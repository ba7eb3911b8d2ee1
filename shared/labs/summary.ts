import type { LabReport } from './report.ts';

const MOST_SHOWN = 8;

/** What the laboratory marks as abnormal in a report: how many values, and the first of them. */
export function summarizeLabResult({ sections }: Pick<LabReport, 'sections'>) {
  const marked = sections
    .flatMap(({ results }) => results)
    .filter(({ alarm, isOutOfRange }) => alarm && isOutOfRange);
  return {
    count: marked.length,
    first: marked.slice(0, MOST_SHOWN).map(({ description, value, unit, alarm, rangeDirection }) => ({
      name: description,
      value: value ?? '',
      unit: unit ?? '',
      alarm: alarm!,
      flag: rangeDirection ?? 'abnormal',
    })),
  };
}
