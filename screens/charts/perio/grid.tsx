/*
 * Lays out the whole periodontal grid and is the single place where its keys are handled. The
 * chart itself belongs to the parent; the grid keeps just the cursor and a half-typed prefix. A
 * key goes through pressKey, which returns the next cursor, prefix and chart, and a changed chart
 * is passed up through onChange. Clicks in the cells take the other path, through one stable
 * Actions object that reads the latest props from a ref.
 */
import { useElementSize } from '@mantine/hooks';
import { type CSSProperties, type KeyboardEvent, useEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type Band, bands, type PerioChartData } from '#shared/perio/chart.ts';
import { type Entry, firstCursor, pressKey } from '#shared/perio/editing.ts';
import type { PerioSiteChange } from '#shared/perio/indices.ts';
import { PerioBandDrawing } from './band-drawing.tsx';
import classes from './grid.module.css';
import { type Actions, ArchTooth, BandTooth } from './grid-cells.tsx';
import { perioLabels } from './labels.ts';

const LABEL_WIDTH = 44;

interface Props {
  exam: PerioChartData;
  /** Without it the grid is read-only. */
  onChange?(chart: PerioChartData): void;
  previous?: PerioChartData;
  deltas?: readonly PerioSiteChange[];
  /** Tab moves within the grid, so Escape leaves it. */
  onLeave(): void;
}

export function PerioChartGrid({ exam, onChange, previous, deltas, onLeave }: Props) {
  const { t } = useTranslation();
  const labels = perioLabels(t);
  const { ref, width } = useElementSize<HTMLDivElement>();
  const grid = useRef<HTMLDivElement>(null);
  // Shares the width left beside the labels among 48 columns and keeps the result between 14 and
  // 34 pixels. A width of 1000 gives floor(954 / 48) = 19. Before the first measurement the width
  // is 0, the quotient is negative and the lower bound of 14 applies.
  const cell = Math.min(34, Math.max(14, Math.floor((width - LABEL_WIDTH - 2) / 48)));
  const [{ cursor, prefix }, setPlace] = useState<Omit<Entry, 'chart'>>({
    cursor: firstCursor(exam),
    prefix: null,
  });
  const isEditable = onChange !== undefined;
  // Refreshed on each render, so that the Actions object below can stay the same for the life of
  // the grid and still see the current exam and handler. Listing the props as dependencies instead
  // would make a new object with each edit and defeat the memo of the teeth.
  const latest = useRef({ exam, previous, onChange });
  latest.current = { exam, previous, onChange };
  const actions = useMemo(
    (): Actions => ({
      // In a read-only grid onChange is undefined, and optional chaining then skips the call and
      // also the evaluation of the change.
      edit: (change) => latest.current.onChange?.(change(latest.current.exam, latest.current.previous)),
      // A click on a cell drops a half-typed prefix, so it can't combine with a digit meant for
      // the new place.
      place: (cursor) => setPlace({ cursor, prefix: null }),
    }),
    [],
  );

  // Takes the focus as soon as the grid can be edited, so typing works without a first click.
  useEffect(() => {
    if (isEditable) grid.current?.focus({ preventScroll: true });
  }, [isEditable]);
  // Runs after the cells are drawn, when the cursor mark is already at its new place. 'nearest'
  // leaves the page still if the cell is in view.
  useEffect(() => {
    grid.current?.querySelector('[data-cursor]')?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }, [cursor]);

  function onKeyDown(event: KeyboardEvent) {
    if (!onChange) return;
    // Leaves before pressKey sees the key. The data-mantine-stop-propagation attribute on the grid
    // keeps a surrounding Mantine modal from closing on the same Escape.
    if (event.key === 'Escape') return onLeave();
    const next = pressKey({ chart: exam, cursor, prefix }, event.nativeEvent, previous);
    // A key that pressKey doesn't handle keeps its default action and bubbles on to the handlers
    // around the grid.
    if (!next) return;
    event.preventDefault();
    event.stopPropagation();
    setPlace(next);
    // Compared by identity: a key that merely moves the cursor returns the same chart and doesn't
    // count as an edit.
    if (next.chart !== exam) onChange(next.chart);
  }

  const toothProps = (fdi: number) => ({
    fdi,
    tooth: exam.teeth[fdi],
    hints: isEditable ? previous?.teeth[fdi] : undefined,
    actions,
  });
  const rowLabels = (...rows: [short: string, long: string][]) => (
    <div className={classes.labels}>
      {rows.map(([short, long]) => (
        <span key={short} title={long}>
          {short}
        </span>
      ))}
    </div>
  );
  const findings = `${labels.bop} (b) · ${labels.plaque} (p) · ${labels.sup} (s)`;
  // data-reversed is true or undefined, because false would still be written as an attribute.
  const bandBlock = (band: Band, isReversed: boolean) => (
    <div className={classes.band} data-reversed={isReversed || undefined}>
      <div className={classes.bandName}>{labels[band]}</div>
      <div className={classes.teeth}>
        {rowLabels(
          ['Furc.', labels.furcation],
          ['BOP', findings],
          ['GM', labels.gm],
          ['PPD', labels.ppd],
          ['CAL', labels.cal],
        )}
        {bands[band].teeth.map((fdi) => {
          const isHere = isEditable && cursor.band === band && cursor.fdi === fdi;
          return (
            <BandTooth
              key={fdi}
              {...toothProps(fdi)}
              band={band}
              changes={deltas}
              cursor={isHere ? cursor : null}
              prefix={isHere ? prefix : null}
            />
          );
        })}
      </div>
      <PerioBandDrawing band={band} chart={exam} cell={cell} />
    </div>
  );
  // Puts the arch row between its two bands, with the second band always reversed. The arch row
  // itself is reversed in the lower jaw, where the first band is 'lowerOral'.
  const arch = (first: Band, second: Band) => (
    <>
      {bandBlock(first, false)}
      <div className={classes.band} data-reversed={first === 'lowerOral' || undefined}>
        <div className={classes.teeth}>
          {rowLabels(['Mob.', labels.mobility], ['\u00a0', ''])}
          {bands[first].teeth.map((fdi) => (
            <ArchTooth key={fdi} {...toothProps(fdi)} />
          ))}
        </div>
      </div>
      {bandBlock(second, true)}
    </>
  );

  return (
    <div ref={ref}>
      <div
        ref={grid}
        className={classes.grid}
        style={{ '--cell': `${cell}px`, '--labels': `${LABEL_WIDTH}px` } as CSSProperties}
        role="application"
        aria-label={labels.title}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the grid takes the keys for all its cells.
        tabIndex={0}
        data-autofocus
        data-mantine-stop-propagation={isEditable || undefined}
        onKeyDown={onKeyDown}
        onMouseDown={(event) => {
          // Stops the browser from focusing the pressed button, and the next line focuses the grid
          // instead. Click handlers still run, and the keys keep arriving here.
          event.preventDefault();
          event.currentTarget.focus({ preventScroll: true });
        }}
      >
        {arch('upperBuccal', 'upperOral')}
        <hr />
        {arch('lowerOral', 'lowerBuccal')}
      </div>
    </div>
  );
}
