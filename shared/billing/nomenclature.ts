import Papa from 'papaparse';
import { parseDateInput } from '../dates.ts';
import { removeDiacritics } from '../text.ts';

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
}

/** The list of acts that a practice bills by, and since when it holds. */
export interface Nomenclature {
  version: string;
  validFrom: string;
  /** Where the printed nomenclature can be read. */
  pdfUrl: string;
  acts: NomenclatureAct[];
}

/** A cell that can't be right. The row is counted as spreadsheets count it. */
export interface NomenclatureProblem {
  row: number;
  column: string;
  value: string;
  /** What belongs there. */
  rule: string;
}

/**
 * Reads a list of acts saved from a spreadsheet; resources/nomenclature/README.md tells its columns. A list with
 * problems isn't fit for use.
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
  const acts = rows.flatMap((cells, row) =>
    row > headerAt && cells.some(Boolean) ? [{ row: row + 1, act: readAct(names, cells) }] : [],
  );
  const missing = Object.entries(columns).filter(([name, { required }]) => required && !names.includes(name));
  return {
    nomenclature: {
      version: head.version ?? '',
      validFrom: parseDateInput(head.valable_depuis ?? '') ?? '',
      pdfUrl: head.pdf ?? '',
      acts: acts.map(({ act }) => act),
    },
    problems: [
      ...headProblems(text, head),
      ...missing.map(([column]) => ({ row: headerAt + 1, column, value: '', rule: 'une colonne de ce nom' })),
      ...(missing.length ? [] : actProblems(acts)),
    ],
  };
}

/** "Sous-section" and "sous section" name the same column. */
const nameOf = (cell = '') => removeDiacritics(cell).toLowerCase().replace(/\W+/g, '_').replace(/^_|_$/g, '');

interface Column {
  rule: string;
  admits: RegExp;
  /** Without this column the file is refused. */
  required?: boolean;
}

const free: Column = { rule: '', admits: /^/ };
const amount: Column = { rule: 'un nombre, comme 11,95', admits: /^(\d+([.,]\d+)?)?$/ };
const letters: Column = { rule: 'des lettres, comme EN', admits: /^[A-Z]*$/ };

const columns: Record<keyof NomenclatureAct, Column> = {
  code: { rule: '1 à 10 caractères, sans espace, « + » ni « * »', admits: /^[^\s+*]{1,10}$/, required: true },
  libelle: { rule: 'le libellé de l’acte', admits: /./, required: true },
  coefficient: { ...amount, required: true },
  montant: amount,
  nomenclature: { rule: 'le numéro de la nomenclature, comme 90', admits: /^[1-9]\d*$/, required: true },
  partie: free,
  chapitre: free,
  section: free,
  sous_section: free,
  suffixes: letters,
  majorations: letters,
  marques: free,
  page: { rule: 'un numéro de page', admits: /^\d*$/ },
  exemple: free,
};

function readAct(names: string[], cells: string[]): NomenclatureAct {
  const act = Object.keys(columns).map((name) => [name, cells[names.indexOf(name)] ?? '']);
  return Object.fromEntries(act) as NomenclatureAct;
}

function headProblems(text: string, head: Record<string, string>): NomenclatureProblem[] {
  const { version = '', valable_depuis = '' } = head;
  const checks: [holds: boolean, column: string, value: string, rule: string][] = [
    [!text.includes('\uFFFD'), 'fichier', '', 'un fichier enregistré en UTF-8'],
    [!!version, 'version', '', 'la version de la liste, en tête du fichier'],
    [
      !!parseDateInput(valable_depuis),
      'valable_depuis',
      valable_depuis,
      'une date comme 01/09/2026, en tête du fichier',
    ],
  ];
  return checks.flatMap(([holds, column, value, rule]) => (holds ? [] : [{ row: 1, column, value, rule }]));
}

function actProblems(acts: { row: number; act: NomenclatureAct }[]): NomenclatureProblem[] {
  const rowByCode = new Map<string, number>();
  return acts.flatMap(({ row, act }) => {
    const found = (Object.keys(columns) as (keyof NomenclatureAct)[])
      .filter((column) => !columns[column].admits.test(act[column]))
      .map((column) => ({ row, column: column as string, value: act[column], rule: columns[column].rule }));
    if (!act.coefficient && !act.montant) {
      found.push({ row, column: 'coefficient', value: '', rule: 'un coefficient ou un montant' });
    }
    const code = act.code.toUpperCase();
    const other = rowByCode.get(code);
    if (other)
      found.push({ row, column: 'code', value: act.code, rule: `un autre code qu’à la ligne ${other}` });
    else rowByCode.set(code, row);
    return found;
  });
}
