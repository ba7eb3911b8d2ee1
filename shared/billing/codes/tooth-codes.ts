import type { CnsCodeLine } from '../act-line.ts';

/** What an estimate does to which tooth: "12 (D1), 11M (D1+D2)". Acts on the whole mouth are left out. */
export function summarizeToothCodes(lines: readonly Pick<CnsCodeLine, 'code' | 'dent' | 'face'>[]): string {
  const codesByTooth: Record<string, Set<string>> = {};
  for (const { code, dent, face } of lines) {
    if (!code || !dent) continue;
    codesByTooth[dent + face] ??= new Set();
    codesByTooth[dent + face]!.add(code);
  }
  // Plain tooth numbers come first and in order, as an object lists its keys.
  return Object.entries(codesByTooth)
    .map(([tooth, codes]) => `${tooth} (${[...codes].join('+')})`)
    .join(', ');
}
