/*
 * Draws a bar chart as SVG at the size its container turns out to have, with a tooltip that
 * follows the pointer. Everything is computed in pixels from the measured width and height. Bars,
 * labels and the hovered index all rest on the same `step`, the width given to one bar with its
 * gap.
 */
import { Tooltip } from '@mantine/core';
import { useElementSize } from '@mantine/hooks';
import { type PointerEvent, useState } from 'react';
import { valueAxis } from '#shared/charts/axes.ts';
import { numberLocale } from '../../data/numbers.ts';
import { colon } from '../../data/text.ts';
import classes from './chart.module.css';

/** In pixels. */
const WIDEST_BAR = 56;
/**
 * Used both for the margin that holds the axis values and for the least distance between two
 * labels under the bars.
 */
const LABEL_WIDTH = 72;

/** Bars side by side, such as the amounts of some days. None is below 0. */
export function BarChart({
  title,
  bars,
  format,
  height,
}: {
  title: string;
  /**
   * The labels must differ, as they also serve as React keys.
   */
  bars: readonly { label: string; value: number }[];
  /** Writes a value, for the axis and the tooltip. */
  format(value: number): string;
  height: number | string;
}) {
  // The width is 0 until the container has been measured, and the SVG is drawn only after that.
  const { ref, width, height: room } = useElementSize();
  // -1 stands for no bar: `bars[-1]` is undefined, which disables the tooltip.
  const [hovered, setHovered] = useState(-1);
  const values = bars.map(({ value }) => value);
  // The 0 makes the axis include the baseline from which the bars rise.
  const axis = valueAxis([0, ...values], 5, numberLocale());
  const [left, right, top, bottom] = [LABEL_WIDTH, width, 8, room - 24];
  const step = (right - left) / bars.length;
  const barWidth = Math.min(WIDEST_BAR, step * 0.8);
  // SVG counts downwards, so 0 lies at `bottom` and `axis.to` at `top`. In a room of 200 with an
  // axis up to 100, the value 50 lies at 176 − 0.5 × 168 = 92.
  const toY = (value: number) => bottom - (value / axis.to) * (bottom - top);
  // The last bar, which is the present one, always has its label.
  const labelEvery = Math.ceil(LABEL_WIDTH / step);
  // Counts back from the last bar. With a width of 432 and 10 bars, `step` is 36 and `labelEvery`
  // is 2, so the bars 9, 7, 5, 3 and 1 have labels.
  const isLabelled = (index: number) => (bars.length - 1 - index) % labelEvery === 0;

  // The whole column of a bar reacts, not just its filled part, so that a low bar can be hovered
  // too. Over the left margin the index is negative and no tooltip shows.
  function hover({ clientX, currentTarget }: PointerEvent) {
    setHovered(Math.floor((clientX - currentTarget.getBoundingClientRect().left - left) / step));
  }

  const shown = bars[hovered];
  return (
    <Tooltip.Floating
      disabled={!shown}
      label={
        shown && (
          <>
            <div>{shown.label}</div>
            {title} <b>{format(shown.value)}</b>
          </>
        )
      }
    >
      <div
        ref={ref}
        className={classes.chart}
        style={{ height }}
        onPointerMove={hover}
        onPointerLeave={() => setHovered(-1)}
      >
        {width > 0 && (
          <svg
            width={width}
            height={room}
            role="img"
            aria-label={`${title}${colon()} ${bars.map(({ label, value }) => `${label} ${format(value)}`).join(', ')}`}
          >
            {axis.ticks
              .filter(({ at }) => at === 0 || values.some(Boolean))
              .map(({ at }) => (
                <g key={at}>
                  <line className={classes.grid} x1={left} x2={right} y1={toY(at)} y2={toY(at)} />
                  <text x={left - 8} y={toY(at) + 4} textAnchor="end">
                    {format(at)}
                  </text>
                </g>
              ))}
            {bars.map(({ label, value }, index) => {
              const middle = left + (index + 0.5) * step;
              return (
                <g key={label}>
                  <rect
                    className={classes.bar}
                    data-hovered={index === hovered || undefined}
                    x={middle - barWidth / 2}
                    width={barWidth}
                    y={toY(value)}
                    height={bottom - toY(value)}
                  />
                  {isLabelled(index) && (
                    <text x={middle} y={room - 6} textAnchor="middle">
                      {label}
                    </text>
                  )}
                </g>
              );
            })}
          </svg>
        )}
      </div>
    </Tooltip.Floating>
  );
}
