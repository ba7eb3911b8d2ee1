import type { NomenclatureData } from './types.ts';

/** The nomenclature that every check reads, given once by the host. */
let loaded: Required<NomenclatureData>;
let knownLines: number[];
initNomenclature({ codes: {} });

export function initNomenclature(data: NomenclatureData): void {
  const { codes, remarques = [], remLineToPage = {}, pdfUrl = '', version = '' } = data;
  loaded = { codes, remarques, remLineToPage, pdfUrl, version };
  knownLines = Object.keys(remLineToPage)
    .map(Number)
    .sort((a, b) => a - b);
}

export function getNomenclature() {
  const { codes, version, pdfUrl } = loaded;
  return { codes, version, pdfUrl };
}

export function isNomenclatureLoaded(): boolean {
  return Object.keys(loaded.codes).length > 0;
}

export function isKnownCode(code: string): boolean {
  return Object.hasOwn(loaded.codes, code);
}

export function textualRemarks() {
  return loaded.remarques;
}

/** The page known for exactly this line of the nomenclature text. */
export function knownPageOfLine(line: number): number | null {
  return loaded.remLineToPage[line] || null;
}

/** The page of a line of the nomenclature text, estimated between the nearest lines whose pages are known. */
export function pdfPageFromLine(line: number): number | null {
  if (!Number.isFinite(line)) return null;
  const known = knownPageOfLine(line);
  if (known) return known;
  if (knownLines.length < 2) return null;
  const before = knownLines.findLastIndex((candidate) => candidate <= line);
  const start = Math.min(Math.max(before, 0), knownLines.length - 2);
  const [from, to] = [knownLines[start]!, knownLines[start + 1]!];
  const [first, last] = [loaded.remLineToPage[from]!, loaded.remLineToPage[to]!];
  const page = Math.round(first + ((line - from) * (last - first)) / (to - from));
  return line <= knownLines[0]! ? Math.max(page, 1) : page;
}
