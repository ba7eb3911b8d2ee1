import { groupsOf } from '../group-by.ts';
import { isObject, parseJson } from '../json.ts';
import { type Cents, cents } from '../money.ts';
import { blankCodeLine, type CnsCodeLine, totalOf } from './act-line.ts';
import { type CnsCodeTable, findCnsCode, isCoveredByCns } from './codes/cns-codes.ts';
import { indexesAtDate } from './codes/cns-indexes.ts';
import { suffixMultipliers, suffixSlots } from './codes/suffixes.ts';
import { readInvoiceData } from './invoices/invoice-data.ts';
import { type Pricing, priceCnsCode, withUnitTarif } from './pricing.ts';

/**
 * Lines priced as of today from one short text, "C1*E+C43": codes joined by "+", each with its suffixes behind "*".
 * A letter that is no suffix, and a fifth one, is left out.
 */
export function parseFastText(text: string, pricing: Pricing): CnsCodeLine[] {
  const indexValues = indexesAtDate(pricing.indexes);
  return text.split('+').flatMap((entry) => {
    const [code = '', ...letters] = entry.toUpperCase().split('*');
    if (!code.trim()) return [];
    const suffixes = [...letters.join('')].filter((letter) => Object.hasOwn(suffixMultipliers, letter));
    const blank = blankCodeLine('1');
    const line = priceCnsCode(pricing.codes, code.trim(), indexValues, blank, suffixSlots(suffixes));
    return line.tarif ? withUnitTarif(line, cents(line.tarif), pricing, 'template') : line;
  });
}

/** The text that `parseFastText` reads. */
export function fastTextOf(lines: readonly { code: string; suffixes: string | readonly string[] }[]): string {
  return lines
    .filter(({ code }) => code)
    .map(({ code, suffixes }) => [code, ...suffixes].filter(Boolean).join('*'))
    .join('+');
}

/** One code of a template, with its suffix letters as typed: "EN". */
export interface TemplateCode {
  code: string;
  suffixes: string;
}

/** Reads the `codes` text of a code template; the letters stand under `prefixes` there. */
export function readTemplateCodes(codes: string | null | undefined): TemplateCode[] {
  const stored = parseJson(codes);
  const list = isObject(stored) ? stored.codes : stored;
  if (!Array.isArray(list)) return [];
  return list.filter(isObject).map(({ code, prefixes, suffixes }) => ({
    code: String(code ?? '')
      .trim()
      .toUpperCase(),
    suffixes: [prefixes ?? suffixes ?? ''].flat().join('').toUpperCase(),
  }));
}

/**
 * Returns the fast texts of the most frequent invoices, most frequent first, up to the doctor's limit. The acts of each
 * day are a text of their own, which counts once per invoice: a physiotherapist bills a whole series of sessions at once.
 */
export function topFastTexts(invoices: readonly { data: string }[], limitSetting: unknown): string[] {
  const counts = new Map<string, number>();
  for (const { data } of invoices) {
    const days = groupsOf(readInvoiceData(data)?.lines ?? [], ({ dateOfService }) => dateOfService);
    for (const text of new Set(days.map(fastTextOf))) {
      if (text) counts.set(text, (counts.get(text) ?? 0) + 1);
    }
  }
  const wanted = Number.parseFloat(String(limitSetting));
  const limit = wanted >= 0 ? Math.min(Math.floor(wanted), 50) : 5;
  return [...counts.keys()].sort((a, b) => counts.get(b)! - counts.get(a)!).slice(0, limit);
}

/** Act lines as the payment steps take them. */
export interface FastInvoiceCodes {
  codesCNS: CnsCodeLine[];
  /** Acts that the CNS doesn't cover: the patient pays them in full. */
  codesNotCNS: CnsCodeLine[];
  totalAmountCents: Cents;
}

/** Divides lines by whether the CNS covers their codes; rows without a code are left out. */
export function divideLines(lines: readonly CnsCodeLine[], codes: CnsCodeTable): FastInvoiceCodes {
  const coded = lines
    .filter((line) => line.code.trim())
    .map((line) => ({ ...line, code: findCnsCode(codes, line.code)?.code ?? line.code.toUpperCase() }));
  return {
    codesCNS: coded.filter((line) => isCoveredByCns(codes, line.code)),
    codesNotCNS: coded.filter((line) => !isCoveredByCns(codes, line.code)),
    totalAmountCents: totalOf(coded),
  };
}
