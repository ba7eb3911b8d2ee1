import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { readCsv } from '../readers/csv.ts';
import { fileNamesOf, findFolder } from '../readers/find-folder.ts';
import { readWorkbook } from '../readers/workbook.ts';
import { readXmlTable } from '../readers/xml-table.ts';
import type { FoundExport, SourceTable } from '../source.ts';
import { wordsOf } from '../table-layout.ts';
import {
  fileOf,
  lacksHeading,
  type MediproForm,
  mediproLayout,
  mediproTables,
  requiredTables,
} from './layout.ts';

/** Finds a MediPro export in a folder or below it. */
export async function recogniseMedipro(folder: string): Promise<FoundExport | null> {
  const found = await findFolder(folder, (path, entries) => {
    const files = fileNamesOf(entries);
    // One file may have the name by chance.
    const form = (['csv', 'xml', 'xlsx'] as const).find(
      (ending) =>
        files.has(`patient.${ending}`) &&
        mediproTables.filter((table) => files.has(`${fileOf(table, ending)}.${ending}`)).length > 1,
    );
    return form ? { path, form } : null;
  });
  return found && { ...found, missing: await listMissing(found.path, found.form) };
}

async function listMissing(folder: string, form: MediproForm): Promise<string[]> {
  const files = await listTables(folder, form);
  const missing: string[] = [];
  for (const table of requiredTables) {
    const file = files.get(fileOf(table, form)!);
    if (!file) {
      missing.push(table);
      continue;
    }
    const { columns, rows } = await openTable(file, table, form);
    await rows[Symbol.asyncIterator]().return?.();
    const names = new Set(columns.map((column) => column.toLowerCase()));
    for (const key of wordsOf(mediproLayout[table].keys))
      if (!names.has(key.toLowerCase())) missing.push(`${table}.${key}`);
  }
  return missing;
}

/** Every table of the export, under its file's name without the ending. */
export async function* readMediproTables({ path, form }: FoundExport): AsyncGenerator<SourceTable> {
  for (const [name, file] of await listTables(path, form as MediproForm))
    yield await openTable(file, name, form as MediproForm);
}

/** The table files by their names in lower case. */
async function listTables(folder: string, form: MediproForm): Promise<Map<string, string>> {
  const entries = await readdir(folder, { withFileTypes: true });
  const files = entries
    // Office programs lay a lock beside an open workbook.
    .filter((entry) => entry.isFile() && !/^(~\$|\.)/.test(entry.name))
    .filter(({ name }) => name.toLowerCase().endsWith(`.${form}`))
    .map(({ name }): [string, string] => [name.toLowerCase().slice(0, -form.length - 1), join(folder, name)]);
  // The first of two files whose names differ only in their case counts.
  return new Map(files.toReversed());
}

async function openTable(file: string, name: string, form: MediproForm): Promise<SourceTable> {
  if (form !== 'xml') {
    const read = await (form === 'csv' ? readCsv : readWorkbook)(file, name);
    return lacksHeading(read) ? withNumberedColumns(read) : read;
  }
  const table = mediproTables.find((known) => fileOf(known, form) === name);
  const zeros = wordsOf((table && mediproLayout[table].zeros) ?? (table ? '' : '*'));
  return readXmlTable(file, name, (text, column) =>
    decodeXmlValue(text, zeros.includes('*') || zeros.includes(column)),
  );
}

/** The first line, which was taken for the heading, is a row like the others. */
function withNumberedColumns(table: SourceTable): SourceTable {
  async function* rows() {
    yield table.columns;
    yield* table.rows;
  }
  return { ...table, columns: table.columns.map((_, index) => String(index + 1)), rows: rows() };
}

/** MediPro writes every cell into its XML, also when nothing was entered: then as a zero, or as an impossible date. */
function decodeXmlValue(text: string, keepsZero: boolean): string | null {
  if (/^(0|false|faux)$/i.test(text) || isTiny(text)) return keepsZero ? '0' : null;
  if (/^(true|vrai)$/i.test(text)) return '1';
  const [, day, time] = /^(\d{4}-\d\d-\d\d)(?:T(\d\d:\d\d:\d\d))?$/.exec(text) ?? [];
  return day && emptyDays.has(day) ? (time && time !== '00:00:00' ? time : null) : text;
}

/** What is left of a zero after a calculation. */
const isTiny = (text: string) => /E-\d+$/i.test(text) && Math.abs(Number(text)) < 1e-9;
const emptyDays = new Set(['0000-00-00', '0001-01-01', '1899-12-30']); // guess
