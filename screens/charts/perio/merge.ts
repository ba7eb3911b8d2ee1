/*
 * Converts an exam to a flat record of single values and back, so that two versions can be merged
 * measurement by measurement, and gives such a value a readable name. valuesOfExam and
 * examOfValues are inverses in what they record: the dotted keys that one writes are the paths
 * that the other rebuilds. Nulls and empty objects aren't restored.
 */
import type { TFunction } from 'i18next';
import { printedDay } from '#shared/dates.ts';
import { joined } from '#shared/documents/people.ts';
import { isObject } from '#shared/json.ts';
import { type PerioChartData, type PerioExam, sextantTeeth } from '#shared/perio/chart.ts';
import type { DescribedField } from '../../ui/edit/use-record-edit.ts';
import { perioLabels } from './labels.ts';

type Exam = Pick<PerioExam, 'examDate' | 'data'>;
type Value = string | number | boolean | null | undefined;

/** Two people may measure one tooth, so each measurement is a value by itself: "teeth.16.sites.mb.ppd", "bpe.0". */
export function valuesOfExam({ examDate, data: { bpe, ...data } }: Exam): Record<string, Value> {
  // Code and star become one text, so they merge as a unit: code 2 with a star gives "2*", a star
  // alone "*", and an unrecorded sextant an empty text.
  const sextants = bpe?.map(({ code, star }) => `${code ?? ''}${star ? '*' : ''}`);
  // Spreading the array into an object gives the keys 0, 1 and so on, from which flat makes
  // "bpe.0". Without a bpe the key is left out altogether.
  return { examDate, ...flat({ ...data, ...(sextants && { bpe: { ...sextants } }) }) };
}

export function examOfValues({ examDate, ...values }: Record<string, Value>): Exam {
  // Starts with teeth because an empty teeth object leaves no flat values behind, yet the chart
  // needs one.
  const data: Record<string, unknown> = { teeth: {} };
  for (const [field, value] of Object.entries(values)) {
    // An empty value is skipped, so it doesn't create the records on its path either.
    if (value === null || value === undefined) continue;
    const path = field.split('.');
    const last = path.pop()!;
    let record = data;
    for (const key of path) {
      record[key] ??= {};
      record = record[key] as Record<string, unknown>;
    }
    record[last] = value;
  }
  const { bpe, ...chart } = data as unknown as Omit<PerioChartData, 'bpe'> & { bpe?: Record<string, string> };
  if (!bpe) return { examDate: String(examDate), data: chart };
  // A merge leaves out the sextants that nobody has recorded.
  const sextants = sextantTeeth.map((_, index) => {
    const text = bpe[index] ?? '';
    // Reverses the text form: "2*" gives code 2 with a star, "*" gives null with a star, and an
    // empty text gives null without one.
    return { code: /\d/.test(text) ? Number(text[0]) : null, star: text.endsWith('*') };
  });
  return { examDate: String(examDate), data: { ...chart, bpe: sextants } };
}

const flat = (record: object, path = ''): Record<string, Value> =>
  Object.fromEntries(
    Object.entries(record).flatMap(([key, value]) =>
      isObject(value) ? Object.entries(flat(value, `${path}${key}.`)) : [[path + key, value]],
    ),
  );

export const describePerioField =
  (t: TFunction) =>
  (field: string): DescribedField => {
    const labels: Record<string, string> = perioLabels(t);
    if (field === 'examDate')
      return { name: t('perioChart.print.date', 'Date de l’examen'), show: (day) => printedDay(String(day)) };
    const [group, place, ...parts] = field.split('.');
    if (group === 'bpe')
      return { name: `${t('perioChart.bpe.short', 'Dépistage (BPE)')} ${Number(place) + 1}` };
    // "teeth.16.sites.mb.ppd" leaves the site mb and the measure ppd; "teeth.16.mobility" has no
    // site, and its measure comes first.
    const [site, measure] = parts[0] === 'sites' ? parts.slice(1) : [undefined, parts[0]];
    const states: Record<string, string> = {
      true: '+',
      false: '−',
      missing: t('perioChart.state.missing', 'Absente'),
      implant: t('perioChart.state.implant', 'Implant'),
      present: t('perioChart.state.present', 'Présente'),
    };
    return {
      name: joined(' · ', joined(' ', place, site), labels[measure ?? '']),
      show: (value) => states[String(value)] ?? String(value ?? ''),
    };
  };
