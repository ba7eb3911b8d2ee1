import { groupsOf } from '../group-by.ts';
import { type LabAnalyteKey, labAnalyteTable } from './lab-analytes.ts';
import type { LabTrendSample, LabTrendSource } from './lab-samples.ts';

export interface LabTrendPoint extends LabTrendSample {
  date: string;
  fileId: number;
  doctorCode?: string;
  /** The same report's other results of this analyte. */
  siblings: Pick<LabTrendSample, 'description' | 'reported' | 'reference' | 'flag'>[];
}

export interface LabTrendSeries {
  key: LabAnalyteKey;
  points: LabTrendPoint[];
  unplotted: LabTrendPoint[];
}

type Dated = LabTrendPoint & { sourceIndex: number };

/** Merges the files of one or several doctors into one series per analyte, with each result once. */
export function buildLabTrendSeries(sources: readonly LabTrendSource[]): LabTrendSeries[] {
  // The latest file comes first: it may correct an earlier one.
  const samples = sources
    .toSorted((a, b) => (b.receivedAt ?? '').localeCompare(a.receivedAt ?? '') || b.fileId - a.fileId)
    .flatMap(({ samples, fallbackDate, fileId, doctorCode }, sourceIndex) =>
      samples.flatMap((sample): Dated[] => {
        const date = sample.date ?? fallbackDate;
        return date ? [{ ...sample, date, fileId, doctorCode, sourceIndex, siblings: [] }] : [];
      }),
    );
  return labAnalyteTable.flatMap(({ key }) => {
    const ofAnalyte = samples.filter((sample) => sample.key === key);
    const all = groupsOf(ofAnalyte, ({ date }) => date.slice(0, 10))
      .flatMap(pointsOfDay)
      .sort((a, b) => (a.date < b.date ? -1 : 1));
    const [points, unplotted] = [
      all.filter(({ excluded }) => !excluded),
      all.filter(({ excluded }) => excluded),
    ];
    return all.length ? { key, points, unplotted } : [];
  });
}

function pointsOfDay(samples: Dated[]): LabTrendPoint[] {
  const chosen = groupsOf(alignLabSampleDates(samples), ({ date }) => date).map((group) => {
    const [best] = group.toSorted(byPreference) as [Dated];
    const siblings = group
      .filter((other) => other.sourceIndex === best.sourceIndex)
      .filter((other) => other.description !== best.description || other.reported !== best.reported)
      .map(({ description, reported, reference, flag }) => ({ description, reported, reference, flag }));
    const { sourceIndex: _, ...point } = best;
    return { ...point, siblings };
  });
  return chosen.filter(
    (point) => !point.preceding || !chosen.some((other) => !other.preceding && isSameValue(point, other)),
  );
}

/** Gives a day's samples without a time the time of their twins, so that one result isn't drawn twice. */
function alignLabSampleDates(samples: Dated[]): Dated[] {
  const timed = samples.filter(({ date }) => date.length > 10);
  const onlyDateOf = (some: Dated[]) =>
    new Set(some.map(({ date }) => date)).size === 1 ? some[0]!.date : undefined;
  return samples.map((sample) => {
    if (sample.date.length > 10) return sample;
    const date = onlyDateOf(timed) ?? onlyDateOf(timed.filter((other) => isSameValue(sample, other)));
    return date ? { ...sample, date } : sample;
  });
}

const byPreference = (a: Dated, b: Dated) =>
  Number(a.preceding) - Number(b.preceding) ||
  a.sourceIndex - b.sourceIndex ||
  Number(!!a.excluded) - Number(!!b.excluded) ||
  a.rank - b.rank ||
  a.unitRank - b.unitRank;

const isSameValue = (a: LabTrendSample, b: LabTrendSample) =>
  a.value === null ? a.reported === b.reported : a.value === b.value && a.censored === b.censored;

/** The laboratory's alarm, else what its own bounds say. "< 5" under a limit of 5 is in range. */
export function rangeFlagOf({ flag, value, low, high, censored }: LabTrendSample): LabTrendSample['flag'] {
  if (flag || value === null) return flag;
  if (high !== null && value > high && censored !== 'lt') return 'high';
  return low !== null && value < low && censored !== 'gt' ? 'low' : null;
}
