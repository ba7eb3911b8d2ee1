import { type Html, html } from './html.ts';
import { mmPerPoint, textWidthMm } from './text-width.ts';

export interface Box {
  /** Millimetres. A box without a height holds one line. */
  width: number;
  height?: number;
  /** Points: the size to begin with, and the smallest that is still read. */
  size: number;
  smallest: number;
  step?: number;
  /** From line to line, as a factor of the size. */
  pitch?: number;
}

/** The largest size at which a text fits its box; the smallest one, and `fits` false, when it is too long. */
export function fit(text: string, box: Box): { size: number; fits: boolean } {
  const { height, step = 0.5, pitch = 1 } = box;
  const usable = box.width * 0.97;
  const fitsAt = (size: number) =>
    height === undefined
      ? textWidthMm(text, size) <= usable
      : wrap(text, usable, size).length * size * pitch * mmPerPoint <= height;
  let size = box.size;
  while (size > box.smallest && !fitsAt(size)) size = Math.max(size - step, box.smallest);
  return { size, fits: fitsAt(size) };
}

/** A value in its field: on one line, smaller where it must be, never cut. */
export function fitted(value: string | null | undefined, box: Box): Html {
  const text = box.height === undefined ? (value ?? '').replace(/\s+/g, ' ').trim() : (value ?? '').trim();
  const { size } = fit(text, box);
  return size === box.size ? html`${text}` : html`<span style="font-size:${size}pt">${text}</span>`;
}

/** The lines into which a text falls at a width in millimetres. A word wider than a line is broken. */
export function wrap(text: string, width: number, size: number): string[] {
  return text.split(/\r\n?|\n/).flatMap((paragraph) => {
    const lines = [''];
    for (const word of paragraph.split(' ')) {
      const line = lines.at(-1);
      const longer = line ? `${line} ${word}` : word;
      if (textWidthMm(longer, size) <= width) lines[lines.length - 1] = longer;
      else lines.push(...pieces(word, width, size));
    }
    return lines[0] === '' && lines.length > 1 ? lines.slice(1) : lines;
  });
}

function pieces(word: string, width: number, size: number): string[] {
  const found = [''];
  for (const sign of word) {
    const longer = found.at(-1) + sign;
    if (found.at(-1) && textWidthMm(longer, size) > width) found.push(sign);
    else found[found.length - 1] = longer;
  }
  return found;
}
