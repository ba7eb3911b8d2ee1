import { type Html, html } from './html.ts';
import { mmPerPoint, textWidthMm } from './text-width.ts';

/** In points: the starting size, and the smallest legible one. */
export interface Sizes {
  size: number;
  smallest: number;
  step?: number;
}

export interface Box extends Sizes {
  /** Millimetres. A box without a height holds one line. */
  width: number;
  height?: number;
  /** From line to line, as a factor of the size. */
  pitch?: number;
}

/** The share of its box that a text may fill, since printers and fonts differ a little. */
export const usable = 0.97;

/** The largest size at which a text fits its box; the smallest one, and `fits` false, when it is too long. */
export function fit(
  text: string,
  { width, height, pitch = 1, ...sizes }: Box,
): { size: number; fits: boolean } {
  return shrink(sizes, (size) =>
    height === undefined
      ? textWidthMm(text, size) <= width * usable
      : wrap(text, width * usable, size).length * size * pitch * mmPerPoint <= height,
  );
}

/** Fits a text into its box. One that is too long even at the smallest size ends in "…". */
export function clipped(text: string, box: Box & { height: number }) {
  const { size, fits } = fit(text, box);
  if (fits) return { text, size, fits };
  const room = Math.floor(box.height / (size * (box.pitch ?? 1) * mmPerPoint));
  const kept = wrap(text, box.width * usable, size).slice(0, room);
  return { text: `${kept.join('\n').slice(0, -2)}…`, size, fits };
}

export function shrink({ size, smallest, step = 0.5 }: Sizes, fitsAt: (size: number) => boolean) {
  let tried = size;
  while (tried > smallest && !fitsAt(tried)) tried = Math.max(tried - step, smallest);
  return { size: tried, fits: fitsAt(tried) };
}

/** A value in its field: smaller where it must be, never cut. */
export function fitted(value: string | null | undefined, box: Box): Html {
  const text = (value ?? '').replace(/\s+/g, ' ').trim();
  const { size } = fit(text, box);
  if (size === box.size) return html`${text}`;
  return html`<span style="display:block;font-size:${size}pt">${text}</span>`;
}

/** The lines into which a text falls at a width in millimetres, as a browser breaks them. */
export function wrap(text: string, width: number, size: number): string[] {
  const fits = (line: string) => textWidthMm(line.trimEnd(), size) <= width;
  return text.split(/\r\n?|\n/).flatMap((paragraph) => {
    const lines: string[] = [];
    let line = '';
    const add = (piece: string) => {
      if (line && !fits(line + piece)) {
        lines.push(line.trimEnd());
        line = '';
      }
      line += piece;
    };
    for (const word of paragraph.split(/(?<= )|(?<=-)(?=\p{L})/u)) {
      add(word);
      if (fits(word)) continue;
      line = '';
      for (const sign of word) add(sign);
    }
    return [...lines, line.trimEnd()];
  });
}
