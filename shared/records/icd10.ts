import { fold } from '../text.ts';

export interface Icd10Option {
  code: string;
  label: string;
  /** The code without its dot, in lower case. */
  compact: string;
  /** The label without diacritics, in lower case. */
  search: string;
}

/** A line of an ICD-10 text. The first line of each code is its code line; all others are free lines. */
export interface Icd10Line {
  code: string | null;
  line: string;
  index: number;
  isFree: boolean;
}

/** Reads a token as a code in its usual form: "j069" gives "J06.9". */
export function readIcd10Code(token: string): string | null {
  const [, category, detail, mark] =
    /^([A-Z]\d[\dA-Z])(?:\.?([\dA-Z]{1,4}))?([*+†!]?)$/.exec(token.toUpperCase()) ?? [];
  return category ? `${category}${detail ? `.${detail}` : ''}${mark}` : null;
}

/** The codes of a query that consists of codes only. "vitamine B12" is a search, not the code B12. */
export function typedIcd10Codes(query: string): string[] {
  const codes = query
    .split(/[\s,;]+/)
    .filter(Boolean)
    .map(readIcd10Code);
  return codes.every((code) => code !== null) ? [...new Set(codes)] : [];
}

/** The codes of a list with commas or semicolons. What is no code is left out. */
export const listedIcd10Codes = (list: string): string[] => [
  ...new Set(list.split(/[,;]/).flatMap((item) => typedIcd10Codes(item))),
];

export function icd10Options(list: readonly { code: string; label: string }[]): Icd10Option[] {
  return list.flatMap(({ code: written, label }) => {
    const code = readIcd10Code(written);
    return code ? { code, label, compact: code.replace('.', '').toLowerCase(), search: fold(label) } : [];
  });
}

export function parseIcd10Text(text: string): Icd10Line[] {
  const seen = new Set<string>();
  return text.split(/\r?\n/).flatMap((line, index) => {
    if (!line.trim()) return [];
    const code = readIcd10Code(line.trim().split(/\s/, 1)[0]!);
    const isFree = code === null || seen.has(code);
    if (code) seen.add(code);
    return { code, line, index, isFree };
  });
}

/** Returns the codes that start with the query, then those whose label holds every word of it. */
export function searchIcd10Codes(
  options: readonly Icd10Option[],
  query: string,
  present: readonly string[],
  limit = 30,
): Icd10Option[] {
  const folded = fold(query.trim());
  const compact = folded.replace(/[\s.]/g, '');
  if (!compact) return [];
  const words = folded.split(/\s+/).map((word) => ({ word, asCode: word.replaceAll('.', '') }));
  const byCode: Icd10Option[] = [];
  const byWords: Icd10Option[] = [];
  const hasEveryWord = (option: Icd10Option) =>
    words.every(
      ({ word, asCode }) =>
        option.search.includes(word) || (asCode.length > 1 && option.compact.startsWith(asCode)),
    );
  for (const option of options) {
    if (present.includes(option.code)) continue;
    if (option.compact.startsWith(compact)) {
      if (byCode.push(option) === limit) break;
    } else if (byWords.length < limit && hasEveryWord(option)) byWords.push(option);
  }
  return [...byCode, ...byWords].slice(0, limit);
}

/** Rewrites a text for a new list of codes. Lines that were written stay as they are, and free text comes last. */
export function rebuildIcd10Text(
  text: string,
  codes: readonly string[],
  labelOf: (code: string) => string | undefined,
): string {
  const lines = parseIcd10Text(text);
  const coded = [...new Set(codes)].flatMap((code) => {
    const written = lines.filter((line) => line.code === code).map(({ line }) => line);
    return written.length > 0 ? written : `${code} ${labelOf(code) ?? ''}`.trim();
  });
  const free = lines.filter(({ code, isFree }) => isFree && !(code && codes.includes(code)));
  return [...coded, ...free.map(({ line }) => line)].join('\n');
}
