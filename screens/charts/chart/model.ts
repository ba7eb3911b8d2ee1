import i18next from 'i18next';
import { formatNumber } from '../../data/numbers.ts';

/** What a card, its large chart and its table show. */
export interface ChartModel {
  key: string;
  title: string;
  unit: string;
  /** Points lie at a time in milliseconds, or at an age in years. */
  xAxis: 'time' | 'age';
  series: Series[];
  /** An upper limit of the scale, such as 100 %. */
  maxValue?: number;
  /** Such as "21 résultats". */
  count: string;
  /** The headings after "Date". */
  columns: string[];
  /** Oldest first, plotted or not. The card shows the last one. */
  rows: ChartRow[];
}

export interface Series {
  label: string;
  /** A reference curve is thin and has no dots. */
  look: 'line' | 'dots' | 'reference';
  points: Point[];
}

export interface Point {
  x: number;
  y: number;
  /** The tooltip of a point that has one. */
  row?: ChartRow;
  /** The value is only a limit, such as "< 5". */
  isHollow?: boolean;
  /** Consecutive points with the same `text` share one band. */
  range?: {
    text: string | null;
    low: number | null;
    high: number | null;
    lowText: string | null;
    highText: string | null;
  };
}

export interface ChartRow {
  x: number;
  date: string;
  /** The value comes first. */
  cells: string[];
  isAlert?: boolean;
  isUnplotted?: boolean;
  notes?: string[];
}

export function ageLabel(age: number): string {
  const { t } = i18next;
  if (age < 2) return t('growthCharts.months', '{{n}} mois', { n: Math.round(age * 12) });
  return t('growthCharts.years', '{{n}} ans', { n: formatNumber(age, age < 5 ? 1 : 0) });
}
