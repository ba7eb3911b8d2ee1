/**
 * Turns chart values, times or ages into the range an axis covers and its labelled ticks, and
 * moves crowded positions apart. Value and age ticks are multiples of a chosen step, while time
 * ticks fall on the starts of local calendar years, months or days. The axis functions need at
 * least one entry, since `Math.min` of nothing is Infinity.
 */
export interface Axis {
  from: number;
  to: number;
  ticks: { at: number; label: string }[];
}

const DAY = 86_400_000;
export const YEAR_MS = 365.25 * DAY;
/**
 * Removes binary noise before a floor or ceil: 0.6 / 0.2 gives 2.9999999999999996, which would
 * floor to 2 instead of 3.
 */
const exact = (value: number, digits = 12) => Number(value.toPrecision(digits));

/** The first of 1, 2, 2.5, 5 and 10 times a power of ten that is at least this large. */
function niceStep(least: number): number {
  // `least` must be above 0 for the logarithm. With 0.31 the power is 0.1 and the step 0.5.
  const power = 10 ** Math.floor(Math.log10(least));
  return exact([1, 2, 2.5, 5, 10].find((factor) => factor * power >= least)! * power, 6);
}

function multiplesOf(step: number, from: number, to: number): number[] {
  const first = Math.ceil(exact(from / step));
  return Array.from({ length: Math.floor(exact(to / step)) - first + 1 }, (_, index) =>
    exact((first + index) * step),
  );
}

/** An axis with round ends around the values. It goes neither below 0 nor needlessly above `maxValue`. */
export function valueAxis(
  values: readonly number[],
  tickCount: number,
  locale: string,
  maxValue?: number,
): Axis {
  const [lowest, highest] = [Math.min(...values), Math.max(...values)];
  const margin = highest > lowest ? (highest - lowest) * 0.08 : Math.max(Math.abs(highest) * 0.1, 0.5);
  const low = Math.max(0, lowest - margin);
  // The cap counts only while no value exceeds it, and the 0.01 keeps the range positive for
  // `niceStep`. Rounding to the step comes afterwards, so the end can still pass `maxValue`.
  const high = Math.max(
    low + 0.01,
    Math.min(highest + margin, maxValue && highest <= maxValue ? maxValue : Infinity),
  );
  const step = niceStep((high - low) / (tickCount - 1));
  const [from, to] = [
    exact(Math.floor(exact(low / step)) * step),
    exact(Math.ceil(exact(high / step)) * step),
  ];
  const decimals = String(step).split('.')[1]?.length ?? 0;
  const { format } = new Intl.NumberFormat(locale, {
    minimumFractionDigits: decimals,
    maximumFractionDigits: decimals,
  });
  return { from, to, ticks: multiplesOf(step, from, to).map((at) => ({ at, label: format(at) })) };
}

/** Takes times in milliseconds. */
export function timeAxis(times: readonly number[], tickCount: number): Axis {
  const [first, last] = [Math.min(...times), Math.max(...times)];
  const margin = last > first ? Math.max((last - first) * 0.03, DAY / 2) : 15 * DAY;
  const [from, to] = [first - margin, last + margin];
  const start = new Date(from);
  const [year, month, day] = [start.getFullYear(), start.getMonth(), start.getDate()];
  const two = (value: number) => String(value % 100).padStart(2, '0');
  // Ordered coarse to fine, because the first scale whose `least` fits the span is taken; the 0
  // lets the last one match any span. `Date` carries overflow, so month index 11 + 2 is February
  // of the next year.
  const scales = [
    {
      least: 2 * YEAR_MS,
      unit: YEAR_MS,
      nth: (n: number) => new Date(year + n, 0),
      label: (at: Date) => String(at.getFullYear()),
    },
    {
      least: 45 * DAY,
      unit: 30.44 * DAY,
      nth: (n: number) => new Date(year, month + n),
      label: (at: Date) => `${two(at.getMonth() + 1)}/${two(at.getFullYear())}`,
    },
    {
      least: 0,
      unit: DAY,
      nth: (n: number) => new Date(year, month, day + n),
      label: (at: Date) => `${two(at.getDate())}/${two(at.getMonth() + 1)}`,
    },
  ];
  const { unit, nth, label } = scales.find(({ least }) => to - from >= least)!;
  const every = Math.max(1, Math.ceil((to - from) / unit / tickCount));
  const ticks: Axis['ticks'] = [];
  // n = 0 would be the start of the unit that holds `from`, which can lie before the axis.
  for (let n = 1; nth(n).getTime() <= to; n += every)
    ticks.push({ at: nth(n).getTime(), label: label(nth(n)) });
  return { from, to, ticks };
}

/** Takes ages in years. */
export function ageAxis(ages: readonly number[], tickCount: number, label: (age: number) => string): Axis {
  const [youngest, oldest] = [Math.min(...ages), Math.max(...ages)];
  const margin = oldest > youngest ? 0 : Math.max(oldest * 0.1, 0.5);
  const [from, to] = [Math.max(0, youngest - margin), oldest + margin];
  const least = (to - from) / tickCount;
  // Parts of a year are used only when the axis ends below 5 years; otherwise the step is in whole
  // years.
  const step = [1 / 12, 0.25, 0.5].find((each) => each >= least && to < 5) ?? Math.ceil(least);
  return { from, to, ticks: multiplesOf(step, from, to).map((at) => ({ at, label: label(at) })) };
}

/** Moves ascending positions away from the middle one until they are at least `gap` apart. */
export function spreadApart(positions: readonly number[], gap: number): number[] {
  const spread = [...positions];
  const middle = Math.floor(spread.length / 2);
  // Each position is compared with its already moved neighbour, so shifts carry outwards: 10, 11,
  // 12 with gap 5 become 6, 11, 16.
  for (let at = middle + 1; at < spread.length; at++)
    spread[at] = Math.max(spread[at]!, spread[at - 1]! + gap);
  for (let at = middle - 1; at >= 0; at--) spread[at] = Math.min(spread[at]!, spread[at + 1]! - gap);
  return spread;
}
