import { useCallback, useState } from 'react';
import { blankCodeLine, type CnsCodeLine, isFilled } from '#shared/billing/act-line.ts';
import { parseFastText } from '#shared/billing/fast-text.ts';
import { changeLine, type Pricing } from '#shared/billing/pricing.ts';

type Lines = readonly CnsCodeLine[];
export type ChangeLines = (change: (lines: Lines) => Lines) => void;

/** The editor's lines. The last one is always blank, for the next act. */
export function useActLines(initial: Lines = []): [Lines, ChangeLines] {
  const [lines, setLines] = useState(() => withOpenLine(initial));
  const change = useCallback<ChangeLines>((next) => setLines((before) => withOpenLine(next(before))), []);
  return [lines, change];
}

function withOpenLine(lines: Lines): Lines {
  const open = lines.findLastIndex(isFilled) + 1;
  return [...lines.slice(0, open), lines[open] ?? blankCodeLine()];
}

/** True for more than a bare code, such as "C1*E" or "C1+C43". */
export const isFastText = (typed: string): boolean => /[*+]/.test(typed);

/** Parses a fast text into acts, priced for their day. */
export const linesOfFastText = (typed: string, day: string, pricing: Pricing): CnsCodeLine[] =>
  parseFastText(typed, pricing).map((line) => changeLine(line, { dateOfService: day }, pricing));
