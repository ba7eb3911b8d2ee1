import { shrink, usable } from '../fit.ts';
import { textWidthMm } from '../text-width.ts';

/**
 * Spreads a text over ruled lines of these widths, at the largest size from 10 to 7 pt at which it fits. Paragraphs
 * run on only if they must. What doesn't fit at 7 pt is left out, and `fits` is false.
 */
export function fitTextToLines(
  text: string,
  widths: readonly number[],
): { size: number; lines: string[]; fits: boolean } {
  const paragraphs = text
    .split(/[\r\n]+/)
    .map((paragraph) => paragraph.replace(/\s+/g, ' ').trim().replace(spaceBeforeUnit, '\u00a0'))
    .filter(Boolean);
  const runOn = paragraphs
    .map((paragraph, at) =>
      at === paragraphs.length - 1 || /[.,;:!?…]$/.test(paragraph) ? paragraph : `${paragraph}\u00a0;`,
    )
    .join(' ');
  const linesAt = (size: number) => {
    const apart = wrapTextToLines(paragraphs, widths, size);
    return apart.length <= widths.length ? apart : wrapTextToLines([runOn], widths, size);
  };
  const { size, fits } = shrink({ size: 10, smallest: 7 }, (tried) => linesAt(tried).length <= widths.length);
  return { size, fits, lines: linesAt(size).slice(0, widths.length) };
}

/** A dose must not be split from its unit. */
const spaceBeforeUnit = /(?<=\d) (?=(mg|µg|mcg|ng|g|kg|ml|mL|l|UI|cp|gtt|%)(?![A-Za-zÀ-ÿ]))/g;

function wrapTextToLines(paragraphs: readonly string[], widths: readonly number[], size: number): string[] {
  const lines: string[] = [];
  const fits = (line: string) =>
    textWidthMm(line, size) <= usable * (widths[lines.length] ?? widths.at(-1) ?? 0);
  for (const paragraph of paragraphs) {
    let line = '';
    for (const word of paragraph.split(' ')) {
      if (line && fits(`${line} ${word}`)) {
        line += ` ${word}`;
        continue;
      }
      if (line) lines.push(line);
      line = '';
      for (const sign of word) {
        if (line && !fits(line + sign)) {
          lines.push(line);
          line = '';
        }
        line += sign;
      }
    }
    if (line) lines.push(line);
  }
  return lines;
}
