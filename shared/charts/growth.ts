/**
 * Defines the growth charts with their reference datasets, and reads imported percentile sheets
 * into rows by month. A sheet passes through header matching, then an index of its lines by age,
 * then a lookup for each month from 0 to `MAX_MONTH`. Problems with the sheet are returned as
 * values, so callers must tell a `SheetProblem` from an array of rows. Merging relies on table
 * order, with later tables winning.
 */
export const percentileKeys = ['p3', 'p25', 'p50', 'p75', 'p97'] as const;
export type GrowthPercentileRow = { month: number } & Record<(typeof percentileKeys)[number], number | null>;

/** The measure of each growth chart, and the `type` of its reference tables. */
export const growthCharts = {
  headCircumference: { measure: 'head', type: 'head-circumference' },
  height: { measure: 'tai', type: 'length' },
  weight: { measure: 'poi', type: 'weight' },
  bmi: { measure: 'imc', type: 'bmi' },
} as const;
export type GrowthChartKey = keyof typeof growthCharts;

export const datasetKeyOf = (type: string, sex: string): string => `${type}-for-age-${sex}`;
/**
 * Each type is paired with both sexes, giving keys such as `length-for-age-boys`.
 */
export const growthDatasets = Object.values(growthCharts).flatMap(({ type }) =>
  ['boys', 'girls'].map((sex) => ({ key: datasetKeyOf(type, sex), type, sex })),
);

const DAYS_PER_MONTH = 30.4375;
export const MAX_MONTH = 240;
/**
 * Written as headers look once reduced to lower-case letters and digits. Earlier names take
 * priority wherever their columns stand, and a plain `age` column is read as days.
 */
const monthColumns = ['month', 'months', 'agemonth', 'agemonths', 'ageinmonths', 'agemos'];
const dayColumns = ['age', 'agedays', 'ageindays', 'day', 'days', 'dayoflife'];

export type SheetProblem =
  { problem: 'noData' | 'noAgeValues' } | { problem: 'missingColumn'; column: string };

function numberOf(cell: unknown): number | null {
  // A blank string stays a string and becomes null; `Number` would turn it into 0.
  const value = typeof cell === 'string' && cell.trim() ? Number(cell.replace(',', '.')) : cell;
  return typeof value === 'number' && Number.isFinite(value) ? value : null;
}

/** Reads a sheet of percentiles by month or by day into one row per month. */
export function readPercentileSheet([header = [], ...lines]: readonly (readonly unknown[])[]):
  | GrowthPercentileRow[]
  | SheetProblem {
  if (!lines.length) return { problem: 'noData' };
  const names = header.map((cell) =>
    typeof cell === 'string' ? cell.toLowerCase().replace(/[^a-z\d]/g, '') : '',
  );
  const columnOf = (candidates: string[]) =>
    candidates.map((name) => names.indexOf(name)).find((index) => index >= 0);
  const monthColumn = columnOf(monthColumns);
  // A month column wins even if the sheet also has a day column.
  const ageColumn = monthColumn ?? columnOf(dayColumns);
  if (ageColumn === undefined) return { problem: 'missingColumn', column: 'MONTH/AGE' };
  const absent = percentileKeys.find((key) => !names.includes(key));
  if (absent) return { problem: 'missingColumn', column: absent.toUpperCase() };

  const byAge = new Map<number, readonly unknown[]>();
  for (const line of lines) {
    const age = numberOf(line[ageColumn]);
    if (age === null) continue;
    // By month, ages are rounded and the first line for a month is kept. By day, the exact age is
    // the key and a later duplicate replaces the earlier line.
    const month = Math.max(0, Math.round(age));
    if (monthColumn === undefined) byAge.set(age, line);
    else if (!byAge.has(month)) byAge.set(month, line);
  }
  if (!byAge.size) return { problem: 'noAgeValues' };

  const lastDay = [...byAge.keys()].reduce((a, b) => Math.max(a, b));
  function lineOf(month: number) {
    if (monthColumn !== undefined) return byAge.get(month);
    // Without this stop, the search below would reuse the last line for a month past the end of
    // the sheet.
    if (month > Math.max(0, lastDay / DAYS_PER_MONTH)) return undefined;
    const day = Math.round(month * DAYS_PER_MONTH);
    // Searches outwards from the target day, earlier day first, so month 1 (day 30) takes day 29
    // before day 31. A gap wider than the search leaves the month out.
    for (let distance = 0; distance <= 31; distance++) {
      const line = byAge.get(day - distance) ?? byAge.get(day + distance);
      if (line) return line;
    }
    return undefined;
  }
  return Array.from({ length: MAX_MONTH + 1 }, (_, month) => month).flatMap((month) => {
    const line = lineOf(month);
    // An unreadable cell becomes null without losing the rest of its row.
    const percentiles = percentileKeys.map((key) => [key, numberOf(line?.[names.indexOf(key)])]);
    return line ? { month, ...Object.fromEntries(percentiles) } : [];
  });
}

/** An imported month replaces the stored one; the other months stay. */
export const mergePercentiles = (...tables: (readonly GrowthPercentileRow[])[]): GrowthPercentileRow[] =>
  [...new Map(tables.flat().map((row) => [row.month, row])).values()].sort((a, b) => a.month - b.month);
