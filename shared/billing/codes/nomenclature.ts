import Papa from 'papaparse';
import { parseDateInput } from '../../dates.ts';
import { fold } from '../../text.ts';

/** One act of the official nomenclature. */
export interface NomenclatureAct {
  code: string;
  libelle: string;
  /** In index units, "11,95"; empty for an act that has an amount instead. */
  coefficient: string;
  montant: string;
  /** The number of its nomenclature: 90 for doctors, 92 for dentists. */
  nomenclature: string;
  partie: string;
  chapitre: string;
  section: string;
  sous_section: string;
  /** The letters that may follow the code, and those that raise its price. */
  suffixes: string;
  majorations: string;
  /** "CAC", "CAT" … between blanks. */
  marques: string;
  /** In the printed nomenclature. */
  page: string;
  /** Not empty: label and price are examples. */
  exemple: string;
  /** Not empty: the row is no act but a remark, and this says how it is checked. */
  regle: string;
  /** For the rule "exige". */
  codes_exiges: string;
}

/** What a remark's column `regle` may say: to be read by the user, or a rule that the template check applies. */
const remarkKinds = {
  a_lire: 'text',
  sans_assistance: 'assistance-none',
  non_cumul: 'non-cumul',
  exige: 'requires',
} as const;

/** A remark of the nomenclature about its codes, or without codes about all acts of its place. */
export interface NomenclatureRemark {
  kind: (typeof remarkKinds)[keyof typeof remarkKinds];
  codes: string[];
  /** One of these must stand beside the codes. */
  requires: string[];
  row: NomenclatureAct;
}

/** The list of acts that a practice bills by, and since when it holds. */
export interface Nomenclature {
  version: string;
  validFrom: string;
  /** Where the printed nomenclature can be read. */
  pdfUrl: string;
  acts: NomenclatureAct[];
  remarks: NomenclatureRemark[];
}

/** An invalid cell. Rows are numbered as in a spreadsheet. */
export interface NomenclatureProblem {
  row: number;
  column: string;
  value: string;
  rule: NomenclatureRule;
}

/** The constraint that a cell must meet. */
export type NomenclatureRule =
  | 'column'
  | 'code'
  | 'codeOnce'
  | 'label'
  | 'number'
  | 'price'
  | 'nomenclature'
  | 'letters'
  | 'page'
  | 'remark'
  | 'codes'
  | 'utf8'
  | 'version'
  | 'date';

/**
 * Parses a list of acts saved from a spreadsheet; resources/nomenclature/README.md describes the columns. A list with
 * problems must not be used.
 */
export function parseNomenclatureFile(text: string): {
  nomenclature: Nomenclature;
  problems: NomenclatureProblem[];
} {
  const delimiter = /^\W*code"?([;,\t])/im.exec(text)?.[1] ?? ';';
  const rows = Papa.parse<string[]>(text, { delimiter }).data.map((row) => row.map((cell) => cell.trim()));
  const headerAt = Math.max(
    rows.findIndex(([first]) => nameOf(first) === 'code'),
    0,
  );
  const names = rows[headerAt]?.map(nameOf) ?? [];
  const head = Object.fromEntries(rows.slice(0, headerAt).map(([name, value = '']) => [nameOf(name), value]));
  const listed = rows.flatMap((cells, row) =>
    row > headerAt && cells.some(Boolean) ? [{ row: row + 1, act: readAct(names, cells) }] : [],
  );
  const acts = listed.filter(({ act }) => !act.regle);
  const remarks = listed.filter(({ act }) => act.regle);
  const missing = Object.entries(columns).filter(([name, { required }]) => required && !names.includes(name));
  return {
    nomenclature: {
      version: head.version ?? '',
      validFrom: parseDateInput(head.valable_depuis ?? '') ?? '',
      pdfUrl: head.pdf ?? '',
      acts: acts.map(({ act }) => act),
      remarks: remarks.map(({ act }) => readRemark(act)),
    },
    problems: [
      ...headProblems(text, head),
      ...missing.map(([column]) => ({ row: headerAt + 1, column, value: '', rule: 'column' as const })),
      ...(missing.length ? [] : [...actProblems(acts), ...remarks.flatMap(remarkProblems)]),
      // A list without acts would leave the practice without prices.
      ...(missing.length || acts.length
        ? []
        : [{ row: headerAt + 2, column: 'code', value: '', rule: 'code' as const }]),
    ],
  };
}

/** "Sous-section" and "sous section" name the same column. */
const nameOf = (cell = '') => fold(cell).replace(/\W+/g, '_').replace(/^_|_$/g, '');

interface Column {
  rule: NomenclatureRule;
  admits: RegExp;
  /** Without this column the file is refused. */
  required?: boolean;
}

const free: Column = { rule: 'label', admits: /^/ };
const amount: Column = { rule: 'number', admits: /^(\d+([.,]\d+)?)?$/ };
const letters: Column = { rule: 'letters', admits: /^[A-Z]*$/ };

const columns: Record<keyof NomenclatureAct, Column> = {
  code: { rule: 'code', admits: /^[^\s+*]{1,10}$/, required: true },
  libelle: { rule: 'label', admits: /./, required: true },
  coefficient: { ...amount, required: true },
  montant: amount,
  nomenclature: { rule: 'nomenclature', admits: /^[1-9]\d*$/, required: true },
  partie: free,
  chapitre: free,
  section: free,
  sous_section: free,
  suffixes: letters,
  majorations: letters,
  marques: free,
  page: { rule: 'page', admits: /^\d*$/ },
  exemple: free,
  regle: free,
  codes_exiges: free,
};

function readAct(names: string[], cells: string[]): NomenclatureAct {
  const act = Object.keys(columns).map((name) => [name, cells[names.indexOf(name)] ?? '']);
  return Object.fromEntries(act) as NomenclatureAct;
}

function readRemark(row: NomenclatureAct): NomenclatureRemark {
  const codesOf = (list: string) =>
    list
      .toUpperCase()
      .split(/[\s,]+/)
      .filter(Boolean);
  const kind = remarkKinds[nameOf(row.regle) as keyof typeof remarkKinds];
  return { kind, codes: codesOf(row.code), requires: codesOf(row.codes_exiges), row };
}

function remarkProblems({ row, act }: { row: number; act: NomenclatureAct }): NomenclatureProblem[] {
  const { kind, codes, requires } = readRemark(act);
  // Only a text may concern a whole chapter.
  const fewest = { text: act.chapitre ? 0 : 1, 'assistance-none': 1, 'non-cumul': 2, requires: 1 }[kind] ?? 0;
  const checks: [holds: boolean, column: keyof NomenclatureAct, rule: NomenclatureRule][] = [
    [!!kind, 'regle', 'remark'],
    [!!act.libelle, 'libelle', 'label'],
    [codes.length >= fewest, 'code', 'codes'],
    [kind !== 'requires' || requires.length > 0, 'codes_exiges', 'codes'],
    [columns.page.admits.test(act.page), 'page', 'page'],
  ];
  return checks.flatMap(([holds, column, rule]) =>
    holds ? [] : [{ row, column, value: act[column], rule }],
  );
}

function headProblems(text: string, head: Record<string, string>): NomenclatureProblem[] {
  const { version = '', valable_depuis = '' } = head;
  const checks: [holds: boolean, column: string, value: string, rule: NomenclatureRule][] = [
    [!text.includes('\uFFFD'), 'fichier', '', 'utf8'],
    [!!version, 'version', '', 'version'],
    [!!parseDateInput(valable_depuis), 'valable_depuis', valable_depuis, 'date'],
  ];
  return checks.flatMap(([holds, column, value, rule]) => (holds ? [] : [{ row: 1, column, value, rule }]));
}

function actProblems(acts: { row: number; act: NomenclatureAct }[]): NomenclatureProblem[] {
  const codes = new Set<string>();
  return acts.flatMap(({ row, act }) => {
    const found: NomenclatureProblem[] = (Object.keys(columns) as (keyof NomenclatureAct)[])
      .filter((column) => !columns[column].admits.test(act[column]))
      .map((column) => ({ row, column, value: act[column], rule: columns[column].rule }));
    if (!act.coefficient && !act.montant) {
      found.push({ row, column: 'coefficient', value: '', rule: 'price' });
    }
    const code = act.code.toUpperCase();
    if (codes.has(code)) found.push({ row, column: 'code', value: act.code, rule: 'codeOnce' });
    codes.add(code);
    return found;
  });
}
