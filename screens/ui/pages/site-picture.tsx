/*
 * Draws a schematic web page as an inline SVG, 320 by 148 units, with the site's name above a rule
 * at 26 and the caller's children below it. Fields and choices are fragments in those same
 * coordinates, so they belong inside that picture, and a shared helper gives a marked one its
 * stronger outline.
 */
import type { ReactNode } from 'react';

const line = 'var(--mantine-color-default-border)';

/** What somebody looks for on another site, drawn simply: the real page changes now and then. */
export const SitePicture = ({
  site,
  about,
  children,
}: {
  site: string;
  about: string;
  children: ReactNode;
}) => (
  <svg
    role="img"
    aria-label={about}
    viewBox="0 0 320 148"
    width="320"
    style={{ display: 'block', fontSize: 13, fill: 'currentColor' }}
  >
    <rect x="0.5" y="0.5" width="319" height="147" rx="6" fill="none" stroke={line} />
    <path d="M0 26H320" stroke={line} />
    <text x="12" y="18" opacity="0.7">
      {site}
    </text>
    {children}
  </svg>
);

interface Mark {
  isMarked?: boolean;
}

export const SiteField = ({ y, label, isMarked }: Mark & { y: number; label: string }) => (
  <>
    <text x="24" y={y + 18}>
      {label}
    </text>
    <rect x="140" y={y} width="156" height="26" {...frame({ isMarked })} />
  </>
);

/**
 * The height is fixed, so choices stand side by side: at x 24 and 168, two of them end at 152 and
 * 296.
 */
export const SiteChoice = ({ x, label, isMarked }: Mark & { x: number; label: string }) => (
  <>
    <rect x={x} y="58" width="128" height="56" {...frame({ isMarked })} />
    <text x={x + 64} y="91" textAnchor="middle">
      {label}
    </text>
  </>
);

const frame = ({ isMarked }: Mark) => ({
  rx: 4,
  fill: 'none',
  stroke: isMarked ? 'var(--mantine-primary-color-filled)' : line,
  strokeWidth: isMarked ? 2 : 1,
});
