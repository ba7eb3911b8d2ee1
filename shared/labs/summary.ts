import type { LabReport } from './report.ts';

const MOST_SHOWN = 8;

/** What the laboratory marks as abnormal in a report: how many values, and the first of them. */
export function summarizeLabResult({ sections }: Pick<LabReport, 'sections'>) {
  const marked = sections
    .flatMap(({ results, person }) => results.map((result) => ({ ...result, person })))
    .filter(({ alarm, isOutOfRange }) => alarm && isOutOfRange);
  return {
    count: marked.length,
    first: marked.slice(0, MOST_SHOWN).map(({ person, description, value, unit, alarm, rangeDirection }) => ({
      name: person ? `${person} : ${description}` : description,
      value: value ?? '',
      unit: unit ?? '',
      alarm: alarm!,
      flag: rangeDirection ?? 'abnormal',
    })),
  };
}
