/*
 * Turns key presses into changes of a periodontal chart and moves a cursor through its sites. An
 * entry bundles the chart, the cursor and a pending prefix; pressKey takes one and returns the
 * next, so the caller has to keep the result and pass it in with the following key. Charts are
 * copied along the changed path and not mutated. Writes to a site go through withSite, which
 * refuses teeth that aren't chartable, while status changes go straight to withTooth.
 */
import {
  type Band,
  bands,
  type Finding,
  furcationEntryAt,
  isChartable,
  type PerioChartData,
  type PerioSite,
  type PerioTooth,
  type SiteKey,
  sitesOf,
} from './chart.ts';

export interface PerioCursor {
  band: Band;
  fdi: number;
  site: SiteKey;
  row: 'gm' | 'ppd';
}

export interface Entry {
  chart: PerioChartData;
  cursor: PerioCursor;
  /** "+" adds ten to the next digit; "-" negates it in the margin's row. */
  prefix: '+' | '-' | null;
}

/**
 * Flattens the bands into one list of places, so that moving is a step in an index. Tooth 18 opens
 * it with db, b, mb, as sitesOf reverses quadrant 1.
 */
const entryOrder = (Object.keys(bands) as Band[]).flatMap((band) =>
  bands[band].teeth.flatMap((fdi) => sitesOf(band, fdi).map((site) => ({ band, fdi, site }))),
);

/**
 * Falls back to the very first place if no tooth is chartable, so there is always a cursor.
 */
export const firstCursor = ({ teeth }: PerioChartData): PerioCursor => ({
  ...(entryOrder.find(({ fdi }) => isChartable(teeth[fdi])) ?? entryOrder[0]!),
  row: 'ppd',
});

/** Moving on after a value skips missing teeth. The arrow keys don't, so that their status can be changed back. */
function moved({ teeth }: PerioChartData, cursor: PerioCursor, step: 'next' | 1 | -1): PerioCursor {
  // The band needn't be compared: buccal and oral bands have different site keys, so tooth and
  // site identify a place.
  const at = entryOrder.findIndex(({ fdi, site }) => fdi === cursor.fdi && site === cursor.site);
  const place =
    step === 'next'
      ? entryOrder.slice(at + 1).find(({ fdi }) => isChartable(teeth[fdi]))
      : entryOrder[at + step];
  // Past either end `place` is undefined and the spread adds nothing, so the cursor stays where it
  // is. The row is kept in any case.
  return { ...cursor, ...place };
}

const withTooth = (chart: PerioChartData, fdi: number, change: PerioTooth): PerioChartData => ({
  ...chart,
  teeth: { ...chart.teeth, [fdi]: { ...chart.teeth[fdi], ...change } },
});

function withSite(chart: PerioChartData, fdi: number, site: SiteKey, change: PerioSite): PerioChartData {
  const tooth = chart.teeth[fdi];
  if (!isChartable(tooth)) return chart;
  // An undefined value in `change` overwrites the old one, which is how a value gets deleted. The
  // site's other fields survive.
  return withTooth(chart, fdi, { sites: { ...tooth.sites, [site]: { ...tooth.sites?.[site], ...change } } });
}

export const toggleFinding = (chart: PerioChartData, fdi: number, site: SiteKey, finding: Finding) =>
  withSite(chart, fdi, site, { [finding]: !chart.teeth[fdi]?.sites?.[site]?.[finding] });

/**
 * The mark for a loss to periodontitis belongs to a missing tooth, so it is dropped at each step.
 * Sites and grades stay in the chart and show again once the tooth is chartable.
 */
export function cycleStatus(chart: PerioChartData, fdi: number): PerioChartData {
  const { status = 'present' } = chart.teeth[fdi] ?? {};
  const next = status === 'present' ? 'missing' : status === 'missing' ? 'implant' : 'present';
  return withTooth(chart, fdi, { status: next, lostToPerio: undefined });
}

export function toggleLost(chart: PerioChartData, fdi: number): PerioChartData {
  const tooth = chart.teeth[fdi];
  return tooth?.status === 'missing' ? withTooth(chart, fdi, { lostToPerio: !tooth.lostToPerio }) : chart;
}

export const gradeOf = (tooth: PerioTooth | undefined, what: string): number | undefined =>
  (isChartable(tooth) ? (what === 'mobility' ? tooth.mobility : tooth.furcation?.[what]) : undefined) ??
  undefined;

/** `what` is "mobility" or a furcation entry. The first press takes over the earlier exam's grade. */
export function cycleGrade(
  chart: PerioChartData,
  fdi: number,
  what: string,
  previous?: PerioChartData,
): PerioChartData {
  const tooth = chart.teeth[fdi];
  if (!isChartable(tooth)) return chart;
  const grade = gradeOf(tooth, what);
  // With an earlier grade of 2, presses give 2, 3, blank and 2 again. Without one they give 0, 1,
  // 2, 3 and blank.
  const next =
    grade === undefined ? (gradeOf(previous?.teeth[fdi], what) ?? 0) : grade < 3 ? grade + 1 : undefined;
  return withTooth(
    chart,
    fdi,
    what === 'mobility' ? { mobility: next } : { furcation: { ...tooth.furcation, [what]: next } },
  );
}

export const valueAt = (
  tooth: PerioTooth | undefined,
  site: SiteKey,
  row: PerioCursor['row'],
): number | undefined => (isChartable(tooth) ? tooth.sites?.[site]?.[row] : undefined) ?? undefined;

type Key = {
  key: string;
  code?: string;
  ctrlKey?: boolean;
  metaKey?: boolean;
  altKey?: boolean;
  shiftKey?: boolean;
};

/** Returns the entry after a key, or null for a key that the chart leaves to the window. */
export function pressKey(
  entry: Entry,
  // A keyboard event has none of these as its own property, so that a rest of the parameter would lack them.
  { key, code = '', ctrlKey, metaKey, altKey, shiftKey }: Key,
  previous?: PerioChartData,
): Entry | null {
  const { chart, cursor, prefix } = entry;
  const { fdi, site, row } = cursor;
  const canChart = isChartable(chart.teeth[fdi]);
  const value = valueAt(chart.teeth[fdi], site, row);
  const write = (typed: number | undefined) => withSite(chart, fdi, site, { [row]: typed });
  // Drops the prefix unless the change sets one, so a prefix lasts for one key.
  const then = (change: Partial<Entry>): Entry => ({ ...entry, prefix: null, ...change });
  const hasControl = ctrlKey || metaKey;

  // Some layouts type other characters on the digit keys. The Swiss one has "+" on Shift and 1, which stays a prefix.
  const isPrefixKey = (key === '+' || key === '-') && shiftKey;
  // The character wins over the key's position. Only one-character keys fall back to the position,
  // or "End" on a numeric pad without Num Lock would count as 1.
  const digit =
    /^\d$/.exec(key)?.[0] ??
    (key.length === 1 && !isPrefixKey ? /^(?:Digit|Numpad)(\d)$/.exec(code)?.[1] : undefined);
  if (digit) {
    // The key is consumed, but nothing is written and the cursor stays.
    if (!canChart) return entry;
    // Ctrl and "+" don't add up: either makes 12 of a 2, and so do both together.
    const size = Number(digit) + (hasControl || prefix === '+' ? 10 : 0);
    // Requiring a size above 0 keeps -0 out of the chart.
    const isNegative = row === 'gm' && size > 0 && (altKey || prefix === '-');
    return then({ chart: write(isNegative ? -size : size), cursor: moved(chart, cursor, 'next') });
  }
  // Must come after the digits, since Ctrl with a digit is a value. Other shortcuts belong to the
  // window.
  if (hasControl) return null;

  switch (key.toLowerCase()) {
    case 'backspace':
    case 'delete':
      return then({ chart: write(undefined) });
    case '-':
      if (row !== 'gm') return then({});
      // On an empty margin "-" waits for a digit; on a filled one it flips the sign in place.
      // Subtracting from 0 turns 0 into 0, not -0.
      return value === undefined
        ? then({ prefix: prefix === '-' ? null : '-' })
        : then({ chart: write(0 - value) });
    case '+':
      return then({ prefix: canChart && prefix !== '+' ? '+' : null });
    case 'm':
      return then({ chart: cycleGrade(chart, fdi, 'mobility', previous) });
    case 'f': {
      const furcation = furcationEntryAt(fdi, site);
      return then({ chart: furcation ? cycleGrade(chart, fdi, furcation, previous) : chart });
    }
    case 'b':
      return then({ chart: toggleFinding(chart, fdi, site, 'bop') });
    case 'p':
      return then({ chart: toggleFinding(chart, fdi, site, 'plaque') });
    case 's':
      return then({ chart: toggleFinding(chart, fdi, site, 'sup') });
    case 'g':
    case 'r':
      return then({ cursor: { ...cursor, row: 'gm' } });
    case 'd':
      return then({ cursor: { ...cursor, row: 'ppd' } });
    case 'arrowup':
    case 'arrowdown':
      return then({ cursor: { ...cursor, row: row === 'gm' ? 'ppd' : 'gm' } });
    case 'x': {
      if (shiftKey) return then({ chart: toggleLost(chart, fdi) });
      const changed = cycleStatus(chart, fdi);
      // Only a tooth that has just become missing moves the cursor on; a change to implant or
      // present leaves it there for charting.
      return then({
        chart: changed,
        cursor: isChartable(changed.teeth[fdi]) ? cursor : moved(changed, cursor, 'next'),
      });
    }
    case 'arrowright':
    case 'tab':
      return then({ cursor: moved(chart, cursor, shiftKey ? -1 : 1) });
    case 'arrowleft':
      return then({ cursor: moved(chart, cursor, -1) });
    case 'enter': {
      // Enter copies the earlier exam's value only into an empty field, so it can't overwrite what
      // was typed today.
      const earlier = value === undefined ? valueAt(previous?.teeth[fdi], site, row) : undefined;
      return then({
        chart: earlier === undefined ? chart : write(earlier),
        cursor: moved(chart, cursor, 'next'),
      });
    }
    default:
      // Shift and Alt are part of typing a digit, so they keep the prefix.
      return prefix && !['Shift', 'Alt'].includes(key) ? then({}) : null;
  }
}
