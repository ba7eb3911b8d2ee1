/*
 * Turns rows into text or workbook files, one for each table, with the writer picked by the form,
 * which is also the file's extension. The columns are gathered from all rows first, so that rows
 * lacking some still line up. Each form has its own way of writing empty values, booleans and
 * days, kept in one small function per form. Days arrive here as texts like 05/03/2024 and are
 * recognised by that shape alone.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { zipSync } from 'fflate';
import { element, withDeclaration } from '#shared/xml/write.ts';

/** A row by column. A column that a row lacks is empty there. */
export type SampleRow = Record<string, string | number | boolean | null | undefined>;
export type SampleTables = Record<string, SampleRow[]>;

/** Writes each table as a file, as other programs export them. */
export function writeTables(folder: string, form: 'xlsx' | 'csv' | 'xml', tables: SampleTables): void {
  mkdirSync(folder, { recursive: true });
  for (const [name, rows] of Object.entries(tables))
    writeFileSync(join(folder, `${name}.${form}`), writers[form](columnsOf(rows), rows, name));
}

/**
 * In order of first appearance: rows with a, b and with a, c give a, b, c. Without rows there are
 * no columns, and so no heading either.
 */
export const columnsOf = (rows: readonly object[]): string[] => [...new Set(rows.flatMap(Object.keys))];

const writers = {
  // The first line holds the column names. The mark at the start tells spreadsheet programs that
  // the text is UTF-8.
  csv: (columns: readonly string[], rows: readonly SampleRow[]): string =>
    `\ufeff${[columns, ...rows.map((row) => columns.map((column) => row[column]))]
      .map((cells) => cells.map(csvCell).join(';'))
      .join('\r\n')}\r\n`,
  // The names of table and columns become element names, so they must be valid ones. Each row
  // lists all columns, the empty ones too.
  xml: (columns: readonly string[], rows: readonly SampleRow[], name: string): string =>
    withDeclaration(
      element(
        'export',
        rows.map((row) =>
          element(
            name,
            columns.map((column) => element(column, xmlValue(row[column]))),
          ),
        ),
      ),
    ),
  xlsx: (columns: readonly string[], rows: readonly SampleRow[]): Uint8Array => {
    // The column names are the first row. Cells carry no reference such as B2, so their position
    // alone decides the column.
    const sheet = [columns, ...rows.map((row) => columns.map((column) => row[column]))].map((cells) =>
      element('row', cells.map(workbookCell)),
    );
    const main = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';
    const office = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
    const packages = 'http://schemas.openxmlformats.org/package/2006';
    const type = 'application/vnd.openxmlformats-officedocument.spreadsheetml';
    // The least a workbook needs, with a single sheet. Its `r:id` must equal the Id that
    // `relationship` gives, and the targets must match the names of the parts.
    const parts = {
      '[Content_Types].xml': element(
        'Types',
        [
          element('Default', null, {
            Extension: 'rels',
            ContentType: 'application/vnd.openxmlformats-package.relationships+xml',
          }),
          element('Override', null, {
            PartName: '/xl/workbook.xml',
            ContentType: `${type}.sheet.main+xml`,
          }),
          element('Override', null, {
            PartName: '/xl/worksheets/sheet1.xml',
            ContentType: `${type}.worksheet+xml`,
          }),
        ],
        { xmlns: `${packages}/content-types` },
      ),
      '_rels/.rels': relationship(packages, `${office}/officeDocument`, 'xl/workbook.xml'),
      'xl/_rels/workbook.xml.rels': relationship(packages, `${office}/worksheet`, 'worksheets/sheet1.xml'),
      'xl/workbook.xml': element(
        'workbook',
        element('sheets', element('sheet', null, { name: 'Table', sheetId: '1', 'r:id': 'rId1' })),
        { xmlns: main, 'xmlns:r': office },
      ),
      'xl/worksheets/sheet1.xml': element('worksheet', element('sheetData', sheet), { xmlns: main }),
    };
    const bytes = new TextEncoder();
    return zipSync(
      Object.fromEntries(
        Object.entries(parts).map(([name, part]) => [name, bytes.encode(withDeclaration(part))]),
      ),
    );
  },
};

/**
 * Each part holds one link only, so a fixed Id cannot clash.
 */
const relationship = (packages: string, type: string, target: string) =>
  element('Relationships', element('Relationship', null, { Id: 'rId1', Type: type, Target: target }), {
    xmlns: `${packages}/relationships`,
  });

function csvCell(value: SampleRow[string]): string {
  const text = value === true ? 'Vrai' : value === false ? 'Faux' : String(value ?? '');
  // `Douleurs "en barre"` becomes `"Douleurs ""en barre"""`. Semicolons and line breaks need the
  // quotes too, or they would split the row.
  return /[;"\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}

/**
 * 05/03/2024 becomes 2024-03-05. Other values pass unchanged, and null becomes an empty text.
 */
const xmlValue = (value: SampleRow[string]) => {
  const [, day, month, year] = /^(\d\d)\/(\d\d)\/(\d{4})$/.exec(String(value)) ?? [];
  return day ? `${year}-${month}-${day}` : (value ?? '');
};

function workbookCell(value: SampleRow[string]) {
  // An empty cell is still written, or those after it would move one column to the left.
  if (value === null || value === undefined || value === '') return element('c');
  if (typeof value === 'number') return element('c', element('v', value));
  if (typeof value === 'boolean') return element('c', element('v', value ? 1 : 0), { t: 'b' });
  // 01/01/2024 becomes 45292. No date format goes with it, so a reader sees a plain number and has
  // to know that the column holds days.
  const [, day, month, year] = /^(\d\d)\/(\d\d)\/(\d{4})$/.exec(value) ?? [];
  // Office programs keep a date as the days since 30 December 1899.
  if (day)
    return element(
      'c',
      element('v', (Date.UTC(Number(year), Number(month) - 1, Number(day)) - Date.UTC(1899, 11, 30)) / 864e5),
    );
  // The text stands in the cell itself, which spares a part for shared strings. `preserve` keeps
  // its spaces and line breaks.
  return element('c', element('is', element('t', value, { 'xml:space': 'preserve' })), { t: 'inlineStr' });
}
