/*
 * Turns the uploaded bytes into products by decoding them, splitting them with Papa Parse and
 * checking each row against named patterns. A wrong encoding or a missing column ends the reading
 * at once, whereas faults in rows are collected so that one pass reports them together. Entries
 * are built even for faulty rows and may then hold NaN, so a caller must look at the problems
 * first.
 */
import Papa from 'papaparse';
import type { ListProblem } from '#shared/reference/entries.ts';
import { fold } from '#shared/text.ts';
import { decodeUtf8, fileProblem, type Parsed } from './parsed.ts';

/** A medicinal product, or one of its packages. */
export interface Product {
  esanteId: number;
  name: string;
  /** 0 if it has no virtual medicinal product. */
  vmpId: number;
  substance: string;
  form: string;
  route: string;
  pack: { cnsId: number; text: string; quantity: number | null; price: number; coverage: number } | null;
}

const patterns = {
  filled: /\S/,
  whole: /^[1-9]\d{0,14}$/,
  amount: /^\d{1,7}([.,]\d{1,2})?$/,
  percent: /^(100|\d{1,2})$/,
};

/** Reads the list of medicines; resources/reference/README.md describes its columns. */
export function parseDrugFile(bytes: Uint8Array): Parsed<Product> {
  const text = decodeUtf8(bytes);
  if (text === null) return fileProblem('utf8');
  // The first of the three characters found anywhere in the text decides. A file of one column has
  // none and falls back to the semicolon.
  const delimiter = /[;,\t]/.exec(text)?.[0] ?? ';';
  const [header = [], ...rows] = Papa.parse<string[]>(text, { delimiter }).data;
  const names = header.map((name) => fold(name.trim()));
  const problems: ListProblem[] = ['esante_id', 'nom']
    .filter((column) => !names.includes(column))
    .map((column) => ({ row: 1, column, value: '', rule: 'column' }));
  if (problems.length) return { entries: [], problems };

  const seen = new Set<string>();
  const entries = rows.flatMap((cells, index): Product | [] => {
    if (!cells.some((cell) => cell.trim())) return [];
    // The header is row 1 and blank rows keep their number: the third row after the header has
    // index 2 and is reported as row 4.
    const row = index + 2;
    const cell = (column: string) => cells[names.indexOf(column)]?.trim() ?? '';
    const required = (column: string, rule: keyof typeof patterns) => {
      const value = cell(column);
      if (!patterns[rule].test(value)) problems.push({ row, column, value, rule });
      return value;
    };
    const optionalNumber = (column: string) => (cell(column) ? Number(required(column, 'whole')) : null);

    const esanteId = Number(required('esante_id', 'whole'));
    const cnsId = optionalNumber('cns_id');
    // Packages of one product share its esante_id, so a row with a cns_id must be unique by that
    // instead. Rows 1/11 and 1/12 both pass, but two rows with esante_id 1 and no package don't.
    const keyColumn = cnsId === null ? 'esante_id' : 'cns_id';
    const key = `${keyColumn} ${cell(keyColumn)}`;
    if (seen.has(key)) problems.push({ row, column: keyColumn, value: cell(keyColumn), rule: 'once' });
    seen.add(key);
    // Prices become whole cents: "12,5" is read as 12.5 and stored as 1250.
    return {
      esanteId,
      name: required('nom', 'filled'),
      vmpId: optionalNumber('vmp_id') ?? 0,
      substance: cell('substance'),
      form: cell('forme'),
      route: cell('voie'),
      pack:
        cnsId === null
          ? null
          : {
              cnsId,
              text: cell('conditionnement'),
              quantity: optionalNumber('quantite'),
              price: Math.round(Number(required('prix', 'amount').replace(',', '.')) * 100),
              coverage: Number(required('taux', 'percent')),
            },
    };
  });
  return { entries, problems };
}
