/**
 * Reads numbers and reference ranges as laboratories write them, and returns null for text that
 * doesn't fit. A leading limit sign becomes 'lt' for an upper limit and 'gt' for a lower one,
 * without telling "<" from "<=". The range parser tries the whole text as one number first, then
 * splits it in two.
 */
export type Censored = 'lt' | 'gt' | null;

const marker = /^(?:(<=?|≤|inf(?:[ée]rieure?)?\.?(?: à)?)|>=?|≥|sup(?:[ée]rieure?)?\.?(?: à)?)\s*/i;
const clean = (text: string) => text.replace(/[\u00a0\u202f]/g, ' ').trim();

/** Reads "12,5 *", "1 234,5" or "< 0,5". A single separator is always the decimal one. */
export function parseLabNumber(text: string): { value: number; censored: Censored } | null {
  const limit = marker.exec(clean(text));
  const digits = clean(text)
    .slice(limit?.[0].length ?? 0)
    .replace(/\s*(\*+|[!↑↓]|\b[hl])$/i, '')
    .replace(/(?<=\d)[ '’](?=\d{3}(?!\d))/g, '');
  if (!/^(\d+([.,]\d+)*|[.,]\d+)$/.test(digits)) return null;
  const separators = digits.match(/[.,]/g) ?? [];
  // Two or more equal separators are all thousands: "1.234.567" gives 1234567. Otherwise the last
  // one is the decimal: "1.234,5" gives 1234.5.
  const isGrouped = separators.length > 1 && new Set(separators).size === 1;
  const decimal = isGrouped ? undefined : separators.at(-1);
  const value = Number(digits.replace(/[.,]/g, (separator) => (separator === decimal ? '.' : '')));
  return Number.isFinite(value) ? { value, censored: limit && (limit[1] ? 'lt' : 'gt') } : null;
}

export interface LabRange {
  low: number | null;
  high: number | null;
  lowText: string | null;
  highText: string | null;
}
export const noRange: LabRange = { low: null, high: null, lowText: null, highText: null };

/** Reads "(3,5 - 5,0)", "VN: 10 à 20" or "< 5". */
export function parseLabReferenceRange(given: string): LabRange | null {
  const text = clean(given)
    .replace(/^[([]\s*|\s*[)\]]$/g, '')
    .replace(/^\p{L}{1,3}\s*:\s*/u, '');
  const whole = parseLabNumber(text);
  if (whole) {
    const bound = text.replace(marker, '');
    if (whole.censored === 'lt') return { ...noRange, high: whole.value, highText: bound };
    // A plain number without a limit sign is no range, so this returns null.
    return whole.censored && { ...noRange, low: whole.value, lowText: bound };
  }
  const [, lowText = '', highText = ''] =
    /^(.*?)\s*[-–—]\s*(.*)$/.exec(text) ?? /^(.*?) +(?:à|a|bis|to) +(.*)$/i.exec(text) ?? [];
  const [low, high] = [parseLabNumber(lowText), parseLabNumber(highText)];
  // Both ends must be plain numbers in ascending order; equal ends are allowed.
  if (!low || !high || low.censored || high.censored || low.value > high.value) return null;
  return { low: low.value, high: high.value, lowText, highText };
}
