/*
 * Derives figures from charts without changing them: the indices of one exam, the kind of exam a
 * chart amounts to, and the differences between two exams. All three rest on the predicates of the
 * chart module, which separate chartable teeth, charted sites and measured sites. A value of 0 is
 * a recorded value here, while null and undefined mean that nothing was recorded. Averages and
 * maxima without values are therefore null and not 0.
 */
import {
  allTeeth,
  calOf,
  hasBpe,
  isChartable,
  isCharted,
  isInterdental,
  isMeasured,
  type PerioChartData,
  type PerioTooth,
  type SiteKey,
  siteKeys,
} from './chart.ts';

export type PerioIndices = ReturnType<typeof computePerioIndices>;

/**
 * The check for an empty list is needed because reduce without a start value throws on one.
 */
const mean = (values: number[]) => (values.length ? values.reduce((a, b) => a + b) / values.length : null);
/**
 * Math.max without arguments would return -Infinity.
 */
const greatest = (values: number[]) => (values.length ? Math.max(...values) : null);

export function computePerioIndices({ teeth }: PerioChartData) {
  const chartable = allTeeth.filter((fdi) => isChartable(teeth[fdi]));
  const teethWith = (test: (tooth: PerioTooth) => boolean) => chartable.filter((fdi) => test(teeth[fdi]!));
  // Gives six entries for a tooth even if none was charted, so the number of probeable sites
  // doesn't depend on what was entered.
  const sitesOfTooth = (tooth: PerioTooth) => siteKeys.map((key) => ({ key, ...tooth.sites?.[key] }));
  const sites = chartable.flatMap((fdi) => sitesOfTooth(teeth[fdi]!));
  // The empty array drops a missing depth from the result, while a depth of 0 stays.
  const depths = sites.flatMap(({ ppd }) => ppd ?? []);
  const missing = allTeeth.filter((fdi) => teeth[fdi]?.status === 'missing');
  const [chartedSiteCount, measuredSiteCount] = [
    sites.filter(isCharted).length,
    sites.filter(isMeasured).length,
  ];
  const [bopCount, plaqueCount, supCount] = (['bop', 'plaque', 'sup'] as const).map(
    (finding) => sites.filter((site) => site[finding]).length,
  ) as [number, number, number];
  // The share is of charted sites, but null until at least one site was measured: bleeding alone
  // would always give 100. Three bleeding sites among eight charted ones are 37.5, rounded to 38.
  // A measured site is also a charted one, so the divisor can't be 0.
  const percent = (count: number) =>
    measuredSiteCount ? Math.round((count * 100) / chartedSiteCount) : null;
  const atLeast = (depth: number) => depths.filter((each) => each >= depth).length;
  const implantCount = teethWith(({ status }) => status === 'implant').length;
  return {
    probeableSiteCount: sites.length,
    probeableTeethCount: chartable.length,
    chartedSiteCount,
    measuredSiteCount,
    recordedPpdCount: depths.length,
    bopCount,
    plaqueCount,
    supCount,
    bopPercent: percent(bopCount),
    plaquePercent: percent(plaqueCount),
    sitesPpd4Plus: atLeast(4),
    sitesPpd5Plus: atLeast(5),
    sitesPpd6Plus: atLeast(6),
    meanPpd: mean(depths),
    meanCal: mean(sites.flatMap((site) => calOf(site) ?? [])),
    maxPpd: greatest(depths),
    maxInterdentalCal: greatest(
      sites.filter(({ key }) => isInterdental(key)).flatMap((site) => calOf(site) ?? []),
    ),
    missingTeethCount: missing.length,
    lostToPerioCount: missing.filter((fdi) => teeth[fdi]!.lostToPerio).length,
    presentTeethCount: 32 - missing.length - implantCount,
    implantCount,
    dentitionRecorded: chartedSiteCount + missing.length + implantCount > 0,
    teethPpd6Plus: teethWith((tooth) => sitesOfTooth(tooth).some(({ ppd }) => (ppd ?? 0) >= 6)),
    furcationTeeth: teethWith(({ furcation = {} }) =>
      Object.values(furcation).some((grade) => (grade ?? 0) >= 2),
    ),
    mobileTeeth: teethWith(({ mobility }) => (mobility ?? 0) >= 2),
    unchartedTeeth: teethWith((tooth) => !sitesOfTooth(tooth).some(isCharted)),
  };
}

/**
 * Returns what kind of exam a chart holds, or null if nothing was recorded. The missing teeth and implants that carried
 * over from the previous exam don't count.
 */
export function examTypeOf(chart: PerioChartData, previous?: PerioChartData): 'full' | 'bpe' | null {
  // A grade of 0 counts as a finding, because somebody entered it.
  const hasFindings = Object.values(chart.teeth).some(
    ({ sites = {}, furcation = {}, mobility }) =>
      Object.values(sites).some(isCharted) ||
      [mobility, ...Object.values(furcation)].some((grade) => grade != null),
  );
  // Findings come first, so a chart with both findings and a screening is a full one.
  if (hasFindings) return 'full';
  if (hasBpe(chart)) return 'bpe';
  // The defaults make a tooth without an entry equal to one that is present and not lost.
  const stateOf = ({ status = 'present', lostToPerio = false }: PerioTooth = {}) =>
    `${status} ${lostToPerio}`;
  // Without a previous exam the comparison is with a full set of present teeth, so a single
  // missing tooth makes the exam full.
  return allTeeth.some((fdi) => stateOf(chart.teeth[fdi]) !== stateOf(previous?.teeth[fdi])) ? 'full' : null;
}

export type Direction = 'same' | 'increase' | 'decrease';

/**
 * A delta is later minus earlier, and null unless both exams have the value.
 */
export interface PerioSiteChange {
  fdi: number;
  site: SiteKey;
  ppdDelta: number | null;
  calDelta: number | null;
  direction: Direction;
  ppdDirection: Direction;
  calDirection: Direction;
  bopAdded: boolean;
  bopCleared: boolean;
}

/** Changes below the threshold, in millimetres, are within the error of probing. */
export function comparePerioExams(earlier: PerioChartData, later: PerioChartData, threshold = 2) {
  const difference = (before?: number | null, after?: number | null) =>
    before != null && after != null ? after - before : null;
  // A delta equal to the threshold counts: from 4 to 6 is an increase, from 4 to 5 is "same".
  const directionOf = (delta: number | null): Direction =>
    delta === null || Math.abs(delta) < threshold ? 'same' : delta > 0 ? 'increase' : 'decrease';
  const wasChartable = allTeeth.filter((fdi) => isChartable(earlier.teeth[fdi]));
  const deltas = wasChartable
    .filter((fdi) => isChartable(later.teeth[fdi]))
    .flatMap((fdi) =>
      siteKeys.map((site): PerioSiteChange => {
        // Both filters above have run, so the tooth exists in both charts; its site may still be
        // absent.
        const [before, after] = [earlier, later].map(({ teeth }) => teeth[fdi]!.sites?.[site]);
        const [ppdDelta, calDelta] = [
          difference(before?.ppd, after?.ppd),
          difference(calOf(before), calOf(after)),
        ];
        // Attachment decides the direction, and depth stands in only where it is unknown. If the
        // depth goes from 4 to 6 and the margin from 1 to -1, attachment stays at 5: the direction
        // is "same", yet the depth's own direction keeps the site in the list. Bleeding is cleared
        // only if the later site was charted at all.
        return {
          fdi,
          site,
          ppdDelta,
          calDelta,
          direction: directionOf(calDelta ?? ppdDelta),
          ppdDirection: directionOf(ppdDelta),
          calDirection: directionOf(calDelta),
          bopAdded: !!after?.bop && !before?.bop,
          bopCleared: !!before?.bop && !after?.bop && isCharted(after),
        };
      }),
    )
    .filter(
      (change) =>
        change.direction !== 'same' || change.ppdDirection !== 'same' || change.bopAdded || change.bopCleared,
    );
  // Sites listed only for their depth or bleeding have the direction "same" and enter neither the
  // increased nor the decreased count.
  const count = (test: (change: PerioSiteChange) => boolean) => deltas.filter(test).length;
  // Teeth already missing in the earlier exam aren't reported again.
  return {
    deltas,
    increasedCount: count(({ direction }) => direction === 'increase'),
    decreasedCount: count(({ direction }) => direction === 'decrease'),
    bopAddedCount: count(({ bopAdded }) => bopAdded),
    bopClearedCount: count(({ bopCleared }) => bopCleared),
    teethNowMissing: wasChartable.filter((fdi) => later.teeth[fdi]?.status === 'missing'),
  };
}
