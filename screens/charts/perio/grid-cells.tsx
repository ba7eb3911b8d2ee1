/*
 * Draws one tooth of the periodontal grid in two shapes: a band cell with rows for furcations,
 * findings, margin, depth and attachment level, and an arch cell with mobility and tooth number.
 * The components keep no state. Values, hints and comparison results come in as props, and a click
 * goes out through Actions, either as a function that turns one chart into the next or as a new
 * cursor place. A tooth that isChartable refuses keeps its rows, so the columns stay aligned, but
 * it gets no grades or findings and its value cells ignore clicks.
 */
import type { TFunction } from 'i18next';
import { memo } from 'react';
import { useTranslation } from 'react-i18next';
import {
  type Band,
  bands,
  calOf,
  endsAtMidline,
  furcationEntries,
  furcationEntryAt,
  isChartable,
  type PerioChartData,
  type PerioTooth,
  type SiteKey,
  sitesOf,
} from '#shared/perio/chart.ts';
import {
  cycleGrade,
  cycleStatus,
  gradeOf,
  type PerioCursor,
  toggleFinding,
  toggleLost,
  valueAt,
} from '#shared/perio/editing.ts';
import type { PerioSiteChange } from '#shared/perio/indices.ts';
import classes from './grid.module.css';

/** What a click can do. It is stable, so that a key redraws only the teeth that it touches. */
export interface Actions {
  /**
   * Takes a function instead of a finished chart, so that a change is applied to the chart current
   * at the moment of the click. A memoised cell can then hold the same Actions object for long
   * without writing back old data.
   */
  edit(change: (chart: PerioChartData, previous?: PerioChartData) => PerioChartData): void;
  place(cursor: PerioCursor): void;
}

interface ToothProps {
  fdi: number;
  tooth: PerioTooth | undefined;
  /** The earlier exam's values, offered in empty cells. */
  hints: PerioTooth | undefined;
  actions: Actions;
}

/** The grid as a whole takes the keys, so its cells are no tab stops. */
const cell = { type: 'button', tabIndex: -1 } as const;
/**
 * For data attributes that count by their presence, such as the one found with '[data-cursor]'.
 * React writes a data attribute that is false as the text "false", so it would still be present;
 * undefined leaves it out.
 */
const flag = (value: unknown) => (value ? '' : undefined);

/**
 * memo compares props shallowly. The parent therefore gives cursor and prefix to the tooth under
 * the cursor and null to the others, so that a cursor move changes these props just for the tooth
 * it leaves and the one it reaches.
 */
export const BandTooth = memo(function BandTooth({
  band,
  cursor,
  prefix,
  changes,
  ...props
}: ToothProps & {
  band: Band;
  cursor: PerioCursor | null;
  prefix: string | null;
  changes?: readonly PerioSiteChange[];
}) {
  const { t } = useTranslation();
  const { fdi, tooth, hints, actions } = props;
  const sites = sitesOf(band, fdi);
  const canChart = isChartable(tooth);
  const changeAt = (site: SiteKey) => changes?.find((change) => change.fdi === fdi && change.site === site);
  // The 'b' entry belongs to the buccal band and the other entries to the opposite one. An entry
  // takes the position of the first site that starts with its letter, so the grades run in the
  // same direction as the sites below them, whichever way sitesOf orders this tooth.
  const entries = furcationEntries(fdi)
    .filter((entry) => (entry === 'b') === bands[band].isBuccal)
    .sort((a, b) => sites.findIndex((site) => site[0] === a) - sites.findIndex((site) => site[0] === b));

  const valueRow = (row: PerioCursor['row']) => (
    <div className={classes.row}>
      {sites.map((site) => {
        // Zero and undefined differ here: a recorded 0 is shown as 0, while undefined leaves room
        // for the hint. For the depth colour, 3 gets none, 4 and 5 are moderate, and 6 or more is
        // deep.
        const value = valueAt(tooth, site, row);
        // The earlier exam's value is offered just where nothing is recorded yet, and not on a
        // tooth that can't be charted.
        const hint = canChart && value === undefined ? valueAt(hints, site, row) : undefined;
        const isCursor = cursor?.site === site && cursor.row === row;
        // A prefix typed before its digit is shown in place of the value: '+' appears as "1_",
        // waiting for the units, and the other prefix as a minus sign. Without a prefix this is
        // falsy and the value or hint is drawn.
        const pending = isCursor && prefix && (prefix === '+' ? '1_' : '−');
        const change = row === 'ppd' ? changeAt(site) : undefined;
        return (
          <button
            key={site}
            {...cell}
            className={classes.value}
            aria-label={`${fdi} ${site} ${row} ${value ?? ''}`}
            data-cursor={flag(isCursor)}
            data-hint={flag(hint !== undefined)}
            data-depth={row === 'ppd' && value && value >= 4 ? (value >= 6 ? 'deep' : 'moderate') : undefined}
            data-marked={flag(value && value < 0)}
            data-change={change?.ppdDirection}
            title={change && changeText(change, t)}
            onClick={() => canChart && actions.place({ band, fdi, site, row })}
          >
            {pending || (value ?? hint)}
          </button>
        );
      })}
    </div>
  );

  return (
    <div className={classes.tooth} data-midline={flag(endsAtMidline(fdi))} data-missing={flag(!canChart)}>
      <div className={classes.row}>
        {canChart &&
          entries.map((entry) => (
            <Grade
              key={entry}
              {...props}
              what={entry}
              isCursor={!!cursor && furcationEntryAt(fdi, cursor.site) === entry}
            />
          ))}
      </div>
      <div className={classes.row}>
        {canChart &&
          sites.map((site) => {
            // A site without a record falls back to an empty object, so its three findings read as
            // undefined and the button is drawn without marks.
            const { bop, plaque, sup } = tooth.sites?.[site] ?? {};
            return (
              <button
                key={site}
                {...cell}
                className={classes.findings}
                aria-label={`${fdi} ${site} ${[bop && 'BOP', plaque && 'PI', sup && 'SUP'].filter(Boolean).join(' ')}`}
                data-bop={flag(bop)}
                data-plaque={flag(plaque)}
                data-sup={flag(sup)}
                data-added={flag(changeAt(site)?.bopAdded)}
                onClick={({ shiftKey }) =>
                  actions.edit((chart) => toggleFinding(chart, fdi, site, shiftKey ? 'plaque' : 'bop'))
                }
                onContextMenu={(event) => {
                  // Keeps the browser's context menu closed, since the right click toggles
                  // suppuration here.
                  event.preventDefault();
                  actions.edit((chart) => toggleFinding(chart, fdi, site, 'sup'));
                }}
              />
            );
          })}
      </div>
      {valueRow('gm')}
      {valueRow('ppd')}
      <div className={classes.row}>
        {sites.map((site) => {
          // Attachment level is calculated by calOf from the site and never typed, so this row
          // uses spans without click handlers. Its change mark follows calDirection, while the
          // depth row uses ppdDirection.
          const change = changeAt(site);
          return (
            <span
              key={site}
              className={classes.value}
              data-derived
              data-change={change?.calDirection}
              title={change && changeText(change, t)}
            >
              {canChart && calOf(tooth.sites?.[site])}
            </span>
          );
        })}
      </div>
    </div>
  );
});

/** A tooth's mobility and number, between its two bands. */
export const ArchTooth = memo(function ArchTooth(props: ToothProps) {
  const { t } = useTranslation();
  const { fdi, tooth, actions } = props;
  return (
    <div className={classes.tooth} data-midline={flag(endsAtMidline(fdi))}>
      <div className={classes.row}>{isChartable(tooth) && <Grade {...props} what="mobility" />}</div>
      <button
        {...cell}
        className={classes.number}
        data-missing={flag(tooth?.status === 'missing')}
        title={t(
          'perioChart.toothStatusHint',
          'Clic : présente, absente, implant. Maj+clic : perdue par parodontite.',
        )}
        onClick={({ shiftKey }) => actions.edit((chart) => (shiftKey ? toggleLost : cycleStatus)(chart, fdi))}
      >
        {fdi}
        {tooth?.status === 'implant' && 'i'}
        {tooth?.lostToPerio && 'ᴾ'}
      </button>
    </div>
  );
});

/**
 * Serves furcation entries and mobility alike; "what" names the grade to read and cycle. The click
 * also hands the earlier exam to cycleGrade.
 */
function Grade({
  fdi,
  tooth,
  hints,
  actions,
  what,
  isCursor,
}: ToothProps & { what: string; isCursor?: boolean }) {
  // A grade of 0 is a recorded value and is shown as such. With no grade the cell shows the
  // earlier exam's grade, or a dot if that is absent too, and both are styled as hints. Grades
  // from 2 up are marked.
  const grade = gradeOf(tooth, what);
  return (
    <button
      {...cell}
      className={classes.value}
      title={what === 'mobility' ? undefined : what.toUpperCase()}
      data-hint={flag(grade === undefined)}
      data-marked={flag(grade && grade >= 2)}
      style={isCursor ? { outline: '1px dotted', outlineOffset: -1 } : undefined}
      onClick={() => actions.edit((chart, previous) => cycleGrade(chart, fdi, what, previous))}
    >
      {grade ?? gradeOf(hints, what) ?? '·'}
    </button>
  );
}

/**
 * Builds the tooltip of a changed site. For tooth 16 with a ppdDelta of 2, a null calDelta and new
 * bleeding, the parts are 16, "PPD +2 mm" and the bleeding text, joined by dots.
 */
function changeText(
  { fdi, ppdDelta, calDelta, bopAdded, bopCleared }: PerioSiteChange,
  t: TFunction,
): string {
  // A delta of null or 0 comes back unchanged and falsy, and the filter below drops it. The sign
  // is written by hand, so Math.abs must remove the number's own.
  const signed = (label: string, delta: number | null) =>
    delta && `${label} ${delta > 0 ? '+' : '−'}${Math.abs(delta)} mm`;
  return [
    fdi,
    signed('PPD', ppdDelta),
    signed('CAL', calDelta),
    bopAdded && t('perioChart.compare.bopAddedSite', 'saignement apparu'),
    bopCleared && t('perioChart.compare.bopClearedSite', 'saignement disparu'),
  ]
    .filter(Boolean)
    .join(' · ');
}
