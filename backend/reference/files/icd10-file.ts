import { readIcd10Code } from '#shared/records/icd10.ts';
import type { Icd10Code, ListProblem } from '#shared/reference/entries.ts';
import { decodeLatin, numberedLines, type Parsed } from './parsed.ts';

/** Where the official downloads hold a code and its label: the ATIH's in French, the BfArM's in German. */
const layouts = {
  fr: { separator: '|', codeAt: 0, labelAt: 5 },
  de: { separator: ';', codeAt: 6, labelAt: 8 },
};

export function parseIcd10File(bytes: Uint8Array, language: keyof typeof layouts): Parsed<Icd10Code> {
  const { separator, codeAt, labelAt } = layouts[language];
  const problems: ListProblem[] = [];
  const labels = new Map<string, string>();
  for (const { line, row } of numberedLines(decodeLatin(bytes, 'latin1'))) {
    const fields = line.split(separator);
    const written = fields[codeAt]?.trim() ?? '';
    const label = fields[labelAt]?.trim() ?? '';
    const code = readIcd10Code(written);
    // The French list extends some codes with a "+", as in "B24+0". Such a code is for hospital statistics only.
    if (!code && /^[A-Z]\d\d\d?\+{1,2}\d{1,2}$/.test(written)) continue;
    if (!code) problems.push({ row, column: `${codeAt + 1}`, value: written.slice(0, 40), rule: 'icd10' });
    else if (!label) problems.push({ row, column: `${labelAt + 1}`, value: '', rule: 'filled' });
    else labels.set(code, label);
  }
  return { entries: [...labels].map(([code, label]) => ({ code, label })), problems };
}
