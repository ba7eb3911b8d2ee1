/*
 * Draws one band of the periodontal chart: tooth outlines, guide lines at 3, 6 and 9 millimetres
 * and, over them, the gum margin with the pocket beneath it. Measured sites are first gathered
 * into unbroken stretches, and each stretch becomes one polygon and one line. Shapes are computed
 * with the roots pointing down, and the whole group is mirrored for bands whose roots point up.
 */
import { memo } from 'react';
import {
  type Band,
  bands,
  isChartable,
  isMeasured,
  type PerioChartData,
  sitesOf,
} from '#shared/perio/chart.ts';
import classes from './grid.module.css';

/* One site is 10 units wide. The junction of crown and root is at 0, and the root grows with y. */
const MM = 1.6;
/**
 * Units on either side of the junction; their sum, 28, is the height of the view box.
 */
const CROWN = 9;
const ROOT = 19;

/** The teeth of a band, with the gum's margin and the pockets' bottom. */
export function PerioBandDrawing({ band, chart, cell }: { band: Band; chart: PerioChartData; cell: number }) {
  const { teeth } = bands[band];
  const rootsUp = band === 'upperBuccal' || band === 'lowerOral';
  // Clamped to one unit inside the view: 5 mm gives 8, while 12 mm would give 19.2 and stops at
  // 18.
  const depth = (millimetres: number) => Math.max(1 - CROWN, Math.min(ROOT - 1, millimetres * MM));
  // An unmeasured site opens a new stretch, so no line bridges the gap. Several in a row leave
  // empty stretches, which the drawing skips.
  const stretches: { x: number; margin: number; bottom: number }[][] = [[]];
  for (const [index, fdi] of teeth.entries()) {
    for (const [column, key] of sitesOf(band, fdi).entries()) {
      const site = isChartable(chart.teeth[fdi]) ? chart.teeth[fdi].sites?.[key] : undefined;
      // A missing margin counts as 0, the junction. The pocket starts from the margin: 2 mm with a
      // depth of 4 puts them at 3.2 and 9.6.
      const gm = site?.gm ?? 0;
      if (isMeasured(site))
        stretches
          .at(-1)!
          .push({ x: index * 30 + column * 10 + 5, margin: depth(gm), bottom: depth(gm + (site?.ppd ?? 0)) });
      else stretches.push([]);
    }
  }
  return (
    <svg
      width={cell * 48}
      height={Math.min(cell * 2, 46)}
      viewBox={`0 ${rootsUp ? -ROOT : -CROWN} 480 ${CROWN + ROOT}`}
      preserveAspectRatio="none"
      aria-hidden="true"
    >
      <g transform={rootsUp ? 'scale(1 -1)' : undefined} strokeWidth={0.4}>
        <path
          className={classes.guide}
          d={`${[3, 6, 9].map((mm) => `M0 ${mm * MM}h480`).join('')}M240 ${-CROWN}v${CROWN + ROOT}`}
        />
        {teeth.map((fdi, index) => (
          <PerioToothShape key={fdi} fdi={fdi} x={index * 30 + 15} status={chart.teeth[fdi]?.status} />
        ))}
        <path className={classes.outline} d="M0 0h480" strokeDasharray="2 2" />
        {stretches.map((points) => {
          const margin = points.map(({ x, margin }) => `${x},${margin}`);
          // Reversed, so that the polygon goes out along the margin and comes back along the
          // bottom without crossing itself.
          const bottom = points.map(({ x, bottom }) => `${x},${bottom}`).reverse();
          return (
            points[0] && (
              <g key={points[0].x}>
                <polygon className={classes.pocket} points={[...margin, ...bottom].join(' ')} />
                <polyline
                  className={classes.margin}
                  points={margin.join(' ')}
                  vectorEffect="non-scaling-stroke"
                />
              </g>
            )
          );
        })}
      </g>
    </svg>
  );
}

/**
 * `neck` and `edge` are fractions of half the width, and `length` scales the root.
 */
const incisor = { width: 17, neck: 0.66, edge: 0.88, length: 1, roots: 1 };
const canine = { ...incisor, width: 19, length: 1.1 };
const premolar = { width: 20, neck: 0.84, edge: 0.8, length: 0.95, roots: 1 };
const molar = { width: 26, neck: 0.84, edge: 0.8, length: 0.85, roots: 2 };
const shapes = [incisor, incisor, canine, premolar, premolar, molar, molar, molar];

const PerioToothShape = memo(({ fdi, x, status }: { fdi: number; x: number; status?: string }) => {
  // The last digit of the number is the position from 1 to 8: 36 gives index 5, a molar.
  const shape = shapes[(fdi % 10) - 1]!;
  const [half, top, length] = [shape.width / 2, 1 - CROWN, (ROOT - 2) * shape.length];
  const [neck, edge] = [half * shape.neck, half * shape.edge];
  const crown = `M${-neck} 0Q${-half} ${top * 0.4} ${-edge} ${top}H${edge}Q${half} ${top * 0.4} ${neck} 0z`;
  const rootWidth = (2 * neck) / shape.roots;
  // A quadratic curve reaches half the height of its control point, so doubling `length` puts the
  // tip at `length`, 17 units for an incisor.
  const roots = Array.from(
    { length: shape.roots },
    (_, index) => `M${index * rootWidth - neck} 0q${rootWidth / 2} ${length * 2} ${rootWidth} 0`,
  );
  const screw = half * 0.42;
  const threads = [1, 2, 3, 4, 5].map((turn) => `M${-screw - 1} ${turn * 2.6}h${2 * screw + 2}`);
  const occlusal = shape.neck > 0.8 ? `M${-edge / 2} ${top + 2}h${edge}` : '';
  // Any other status, or none, finds no outline here and gets the natural tooth.
  const outline = {
    missing: 'M-4 -4l8 8M4 -4l-8 8',
    implant: `M${-edge} 0V${top}H${edge}V0zM${-screw} 0v15h${2 * screw}V0z${threads.join('')}`,
  }[status ?? ''];
  return (
    <path
      className={classes.outline}
      transform={`translate(${x})`}
      d={outline ?? crown + roots.join('') + occlusal}
    />
  );
});
