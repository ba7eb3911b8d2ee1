import type { CnsCodeLine } from '../billing/act-line.ts';
import { type CnsCodeTable, findCnsCode } from '../billing/codes/cns-codes.ts';
import { cents, euros } from '../money.ts';

/** The label of an act on one line: its own, else the nomenclature's. */
export function cnsActLabel(line: Pick<CnsCodeLine, 'code' | 'desc'>, codes: CnsCodeTable): string {
  if (!line.code.trim()) return '';
  return (line.desc || findCnsCode(codes, line.code)?.desc || '').replace(/\s+/g, ' ').trim();
}

/** An amount of euros with two decimals and a comma. A text that starts with no number stays as it is. */
export function formatTariffText(value: string | number | null | undefined): string {
  const text = String(value ?? '');
  const number = /^[+-]?(\d+\.?\d*|\.\d+)/.exec(text.replace(',', '.').replace(/\s/g, ''))?.[0];
  return number ? euros(cents(Number(number))) : text;
}

/**
 * Cuts a label to a width, estimating 5.5 units per letter at 11 points. Don't refine the estimate: a reprinted fee
 * note must read as it did the first time.
 */
export function truncateToWidth(text: string, width = 390, size = 11): string {
  if (textWidthUnits(text, size) <= width) return text;
  let kept = '';
  for (const sign of text) {
    if (textWidthUnits(`${kept}${sign}…`, size) > width) break;
    kept += sign;
  }
  return `${kept.trimEnd()}…`;
}

function textWidthUnits(text: string, size: number): number {
  let tenths = 0;
  for (const sign of text) tenths += narrow.has(sign) ? 6 : wide.has(sign) ? 14 : sign === ' ' ? 8 : 10;
  return (tenths * (size === 11 ? 55 : 45)) / 100;
}

const narrow = new Set(`iIl1|!.,;:'"()[]{}fjt`);
const wide = new Set('mwMWQODABCGHKNRSUVXYZ%@#$&0');
