/*
 * Draws a chart model as SVG in two sizes: compact for cards, and full with grid lines, bounds and
 * curve labels. The points of all series give the axes, and two linear scales then turn x and y
 * into pixels of the measured element; bands, ticks, lines and dots are all placed through them.
 * Moving the pointer picks the nearest point that has a row, and this one piece of state drives
 * both the enlarged dot and the floating tooltip. The legend is a component of its own, outside
 * the SVG.
 */
import { Text, Tooltip } from '@mantine/core';
import { useElementSize } from '@mantine/hooks';
import { type PointerEvent, useMemo, useState } from 'react';
import { ageAxis, spreadApart, timeAxis, valueAxis } from '#shared/charts/axes.ts';
import { numberLocale } from '../../data/numbers.ts';
import { colon } from '../../data/text.ts';
import classes from './chart.module.css';
import { ageLabel, type ChartModel, type Point } from './model.ts';

/** A compact chart with more points shows only the dots that are out of range. */
const MOST_COMPACT_DOTS = 12;
/**
 * In pixels, for the labels at the ends of the reference curves.
 */
const LABEL_HEIGHT = 12;

/** Plain SVG: a record shows a dozen of these at once, and a chart library takes a frame or two for each. */
export function Chart({
  model,
  height,
  compact = false,
}: {
  model: ChartModel;
  height: number | string;
  compact?: boolean;
}) {
  // Measuring the element lets the scales work in real pixels, so text is not stretched. The width
  // is 0 until the first measurement, and the SVG waits for it because the plot would otherwise
  // have a negative width.
  const { ref, width, height: room } = useElementSize();
  // Dots are compared with this by row, so points that share one row object grow together.
  const [hovered, setHovered] = useState<Point | null>(null);
  const { series } = model;
  // Each change of the hovered point renders the component again, while the axes depend on the
  // model and the size alone.
  const { points, xs, ys } = useMemo(() => axesOf(model, compact), [model, compact]);
  // The full chart leaves room for value labels on the left, bound and curve labels on the right
  // and ticks below. At 600 by 300 pixels it plots from 48 to 556 across and from 8 to 276 down.
  const [left, right, top, bottom] = compact ? [4, width - 4, 4, room - 15] : [48, width - 44, 8, room - 24];
  // An axis from 0 to 10 in a plot from 48 to 556 puts 5 at 48 + 0.5 × 508 = 302. Both scales
  // divide by the span of their axis, so it must not be zero.
  const toX = (x: number) => left + ((x - xs.from) / (xs.to - xs.from)) * (right - left);
  // SVG counts y downwards, so the height is taken off the bottom edge and high values come out on
  // top.
  const toY = (y: number) => bottom - ((y - ys.from) / (ys.to - ys.from)) * (bottom - top);
  const bands = bandsOf(points, xs.from, xs.to);
  // A series' position in this list becomes its `data-nth`. Reference curves are not in it and get
  // -1.
  const lines = series.filter(({ look }) => look !== 'reference');
  // Each reference curve is labelled at its last point. Empty curves are dropped first, which is
  // what makes the `!` hold. Falling values mean rising pixel heights, so the labels go from top
  // to bottom, and `labelHeights` is matched to them by index.
  const curveEnds = series
    .filter(({ look, points }) => look === 'reference' && points.length > 0)
    .map(({ label, points }) => ({ label, ...points.at(-1)! }))
    .sort((a, b) => b.y - a.y);
  const labelHeights = spreadApart(
    curveEnds.map(({ y }) => toY(y)),
    LABEL_HEIGHT,
  );

  // Only the horizontal distance counts, so the pointer need not touch a dot. The pointer is made
  // relative to the element because `toX` is too. `filter` returns a new array, so sorting it does
  // not disturb the memoised points, whose order `bandsOf` depends on. Without a point that has a
  // row, the result is null.
  function hover({ clientX, currentTarget }: PointerEvent) {
    const pointer = clientX - currentTarget.getBoundingClientRect().left;
    const distance = ({ x }: Point) => Math.abs(toX(x) - pointer);
    setHovered(points.filter(({ row }) => row).sort((a, b) => distance(a) - distance(b))[0] ?? null);
  }

  // Later SVG elements cover earlier ones, so bands come first and curve labels last. A band with
  // a null bound runs to the edge of the value axis and gets no line there. Bound labels are
  // written only for a band that ends at the axis end; the exact comparison works because
  // `bandsOf` passes that end through unchanged.
  const drawing = (
    <div
      ref={ref}
      className={classes.chart}
      style={{ height }}
      onPointerMove={hover}
      onPointerLeave={() => setHovered(null)}
    >
      {width > 0 && (
        <svg width={width} height={room} role="img" aria-label={model.title}>
          {bands.map(({ from, to, range: { low, high, lowText, highText } }) => (
            <g key={from}>
              <rect
                className={classes.band}
                x={toX(from)}
                width={toX(to) - toX(from)}
                y={toY(high ?? ys.to)}
                height={toY(low ?? ys.from) - toY(high ?? ys.to)}
              />
              {!compact &&
                (
                  [
                    [low, lowText],
                    [high, highText],
                  ] as const
                ).map(
                  ([bound, label], side) =>
                    bound !== null && (
                      <g key={side}>
                        <line
                          className={classes.bound}
                          x1={toX(from)}
                          x2={toX(to)}
                          y1={toY(bound)}
                          y2={toY(bound)}
                        />
                        {to === xs.to && (
                          <text x={right + 4} y={toY(bound) + 4}>
                            {label}
                          </text>
                        )}
                      </g>
                    ),
                )}
            </g>
          ))}
          {!compact &&
            ys.ticks.map(({ at, label }) => (
              <g key={at}>
                <line className={classes.grid} x1={left} x2={right} y1={toY(at)} y2={toY(at)} />
                <text x={left - 8} y={toY(at) + 4} textAnchor="end">
                  {label}
                </text>
              </g>
            ))}
          {xs.ticks.map(({ at, label }) => (
            <g key={at}>
              {!compact && <line className={classes.grid} x1={toX(at)} x2={toX(at)} y1={top} y2={bottom} />}
              <text
                x={toX(at)}
                y={room - 2}
                textAnchor={toX(at) < 16 ? 'start' : toX(at) > width - 16 ? 'end' : 'middle'}
              >
                {label}
              </text>
            </g>
          ))}
          {series.map((one) => {
            const isReference = one.look === 'reference';
            const showsAllDots = !compact || one.look === 'dots' || one.points.length <= MOST_COMPACT_DOTS;
            // A dense compact line also shows the hovered dot, so that the tooltip has a visible
            // target.
            const dots = isReference
              ? []
              : one.points.filter(
                  (point) => showsAllDots || point.row?.isAlert || point.row === hovered?.row,
                );
            // Reference curves are half a pixel thinner: 1.5 against 2 in a full chart, 1 against
            // 1.5 in a compact one.
            return (
              <g
                key={one.label}
                className={classes.series}
                data-look={one.look}
                data-nth={lines.indexOf(one)}
                strokeWidth={(compact ? 1.5 : 2) - Number(isReference) / 2}
              >
                {one.look !== 'dots' && (
                  <polyline points={one.points.map(({ x, y }) => `${toX(x)},${toY(y)}`).join(' ')} />
                )}
                {dots.map((point, index) => (
                  <Dot
                    key={index}
                    point={point}
                    x={toX(point.x)}
                    y={toY(point.y)}
                    radius={(compact ? 2 : 3.5) + (point.row === hovered?.row ? 1.5 : 0)}
                  />
                ))}
              </g>
            );
          })}
          {!compact &&
            curveEnds.map(({ label, x }, index) => (
              <text key={label} x={toX(x) + 8} y={labelHeights[index]! + 4}>
                {label}
              </text>
            ))}
        </svg>
      )}
    </div>
  );
  const row = hovered?.row;
  // Cells and `model.columns` share their index. The first cell already stands beside the title,
  // so it becomes false in the list, and empty cells stay empty strings; the last `map` leaves out
  // both.
  const tip = row && (
    <>
      <div>{row.date}</div>
      <Text inherit fw={700}>
        {model.title}: {row.cells[0]}
      </Text>
      {[
        ...(row.notes ?? []),
        ...row.cells.map((cell, index) => index > 0 && cell && `${model.columns[index]}${colon()} ${cell}`),
      ].map((note, index) => note && <div key={index}>{note}</div>)}
    </>
  );
  return (
    <Tooltip.Floating label={tip} disabled={!row} multiline zIndex={400}>
      {drawing}
    </Tooltip.Floating>
  );
}

/** A value out of range is a diamond, so that it stands out without its colour. */
function Dot({ point, x, y, radius }: { point: Point; x: number; y: number; radius: number }) {
  // React would write a false flag as data-alert="false", which still matches a selector for the
  // attribute's presence. With undefined the attribute is left out.
  const props = {
    className: classes.dot,
    'data-alert': point.row?.isAlert || undefined,
    'data-hollow': point.isHollow || undefined,
  };
  // The factor gives the diamond about the area of the circle it replaces: a radius of 3.5 makes
  // half a diagonal 4.55, so roughly 41 square pixels against 38.
  const half = radius * 1.3;
  return point.row?.isAlert ? (
    <path {...props} d={`M${x} ${y - half}l${half} ${half}l${-half} ${half}l${-half} ${-half}z`} />
  ) : (
    <circle {...props} cx={x} cy={y} r={radius} />
  );
}

/**
 * With fewer than two lines this returns false, which React renders as nothing. Dots and reference
 * curves do not count.
 */
export function Legend({ model }: { model: ChartModel }) {
  const lines = model.series.filter(({ look }) => look === 'line');
  return (
    lines.length > 1 &&
    lines.map(({ label }, nth) => (
      <Text key={label} span size="sm">
        <svg width={28} height={8} aria-hidden="true">
          <line className={classes.series} data-nth={nth} strokeWidth={2} x2={24} y1={4} y2={4} />
        </svg>
        {label}
      </Text>
    ))
  );
}

/**
 * The bounds of a range join the values, so that the value axis takes the bands into account. A
 * missing bound falls back on the point's own y and adds nothing new: a value of 5 with only a
 * high of 8 gives 5, 5 and 8.
 */
function axesOf({ series, xAxis, maxValue }: ChartModel, compact: boolean) {
  const points = series.flatMap((one) => one.points);
  const places = points.map(({ x }) => x);
  const values = points.flatMap(({ y, range }) => [y, range?.low ?? y, range?.high ?? y]);
  const xTicks = compact ? 3 : 8;
  return {
    points,
    xs: xAxis === 'age' ? ageAxis(places, xTicks, ageLabel) : timeAxis(places, xTicks),
    ys: valueAxis(values, compact ? 4 : 7, numberLocale(), maxValue),
  };
}

/** A band reaches halfway to the neighbouring points that have another reference. */
function bandsOf(points: readonly Point[], start: number, end: number) {
  // Expects points in ascending x. Points at 10, 20 and 40 with the texts A, A and B on an axis
  // from 0 to 50 give A from 0 to 30 and B from 30 to 50.
  const bands: { from: number; to: number; range: NonNullable<Point['range']> }[] = [];
  for (const [index, { x, range }] of points.entries()) {
    if (!range) continue;
    const [before, after] = [points[index - 1], points[index + 1]];
    const to = after ? (x + after.x) / 2 : end;
    // Equal texts mean that the point before had a range and so left a band to extend. Two null
    // texts are equal too, but a missing range gives undefined and matches neither null nor a
    // string.
    if (before?.range?.text === range.text) bands.at(-1)!.to = to;
    else bands.push({ from: before ? (before.x + x) / 2 : start, to, range });
  }
  return bands;
}
