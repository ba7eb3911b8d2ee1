import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { expect, onTestFinished, test } from 'vitest';
import { writeTables } from '../sample/write-tables.ts';
import type { SourceTable } from '../source.ts';
import { readCsv } from './csv.ts';
import { readDump } from './dump.ts';
import { readWorkbook } from './workbook.ts';
import { readXmlTable } from './xml-table.ts';

function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-readers-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}
const fileOf = (name: string, content: string | Uint8Array) => {
  const file = join(temporaryFolder(), name);
  writeFileSync(file, content);
  return file;
};
async function contentOf({ columns, rows }: SourceTable) {
  const all = [];
  for await (const row of rows) all.push(row);
  return { columns, rows: all };
}
async function tablesIn(path: string) {
  const tables = [];
  for await (const table of readDump(path)) tables.push({ name: table.name, ...(await contentOf(table)) });
  return tables;
}
const xml = (path: string) => readXmlTable(path, 'table', (text) => text).then(contentOf);

test('text files hold quoted separators and line breaks, in UTF-8 or Windows-1252', async () => {
  const text = 'id;Nom\r\n1;"Faber; ""Léa""\r\nnée Weiß"\r\n\r\n2;Zoé';
  const expected = {
    columns: ['id', 'Nom'],
    rows: [
      ['1', 'Faber; "Léa"\r\nnée Weiß'],
      ['2', 'Zoé'],
    ],
  };
  for (const encoding of ['utf8', 'latin1'] as const)
    expect(await contentOf(await readCsv(fileOf('a.csv', Buffer.from(text, encoding)), 'a'))).toEqual(
      expected,
    );
  expect(await contentOf(await readCsv(fileOf('a.csv', `\ufeff${text}`), 'a'))).toEqual(expected);
});

/** What a table of three columns gives, with the lines whose quotation mark was taken as text. */
async function csvOf(lines: readonly (string | Uint8Array)[]) {
  const bytes = Buffer.concat(
    ['id;patient;texte', ...lines].flatMap((line) => [Buffer.from(line), Buffer.from('\r\n')]),
  );
  const table = await readCsv(fileOf('visites.csv', bytes), 'visites');
  return { ...(await contentOf(table)), strayQuotes: table.strayQuotes };
}
const visits = (count: number) =>
  Array.from(
    { length: count },
    (_, index) => `${index + 1};Müller;"Toux, ""sèche""\r\ndepuis;\n${index} jours"`,
  );

test('a stray quotation mark and a cut character spoil nothing but their own rows', async () => {
  for (const [stray, cells] of [
    ['11;"Angine" traitée;"Repos"', ['11', '"Angine" traitée', 'Repos']],
    ['11;Müller;"Hb basse', ['11', 'Müller', '"Hb basse']],
    ['11;"Hb basse;', ['11', '"Hb basse', '']],
    ['11;"Hb basse;"Toux, ""sèche""\r\ndepuis; hier"', ['11', '"Hb basse', 'Toux, "sèche"\r\ndepuis; hier']],
  ] as const) {
    const lines: (string | Uint8Array)[] = visits(1000);
    lines[10] = stray;
    lines[19] = Buffer.concat([Buffer.from('20;Müller;Ren'), Buffer.from('é').subarray(0, 1)]);
    const { rows, strayQuotes } = await csvOf(lines);
    expect(rows).toHaveLength(1000);
    expect(rows[10]).toEqual(cells);
    expect(rows.filter(([, patient]) => patient === 'Müller')).toHaveLength(
      cells[1] === 'Müller' ? 1000 : 999,
    );
    expect(strayQuotes).toEqual([32]);
  }
});

test('two stray quotation marks close together don’t hide the rows between them', async () => {
  const read = async (...lines: string[]) => {
    const table = await readCsv(fileOf('a.csv', ['a;b;c;d;e;f', ...lines].join('\n')), 'a');
    return { rows: (await contentOf(table)).rows.map(([id]) => id), lines: table.strayQuotes };
  };
  const [visit, open, inches] = ['1;2;3;Toux;5;6', '2;2;3;"Hb basse;5;6', '4;2;3;Taille 5";5;6'];
  expect(await read(visit, open, '3;2;3;Toux;5;6', inches)).toEqual({
    rows: ['1', '2', '3', '4'],
    lines: [3],
  });
  // A text of two lines stays one, also after a row that was cut.
  expect(await read(visit, 'cut', '2;2;3;4;5;"Toux\nsèche"')).toEqual({ rows: ['1', 'cut', '2'], lines: [] });
});

test('two stray quotation marks far apart don’t hide the rows between them', async () => {
  const lines = Array.from({ length: 1000 }, (_, index) => `${index + 1};Müller;Toux`);
  lines[10] = '11;Müller;"Hb basse';
  lines[499] = '500;Müller;5"';
  const { rows, strayQuotes } = await csvOf(lines);
  expect([rows.length, rows[10]![2], rows[499]![2]]).toEqual([1000, '"Hb basse', '5"']);
  expect(strayQuotes).toEqual([12]);
});

test.each([
  [
    'marks that aren’t doubled',
    '"Il dit "oui"\r\net part; vite\r\n"demain" ou après"',
    'Il dit "oui"\r\net part; vite\r\n"demain" ou après',
  ],
  ['rows of another table', '"a;b;c\r\nd;e;f\r\ng;h;i"', 'a;b;c\r\nd;e;f\r\ng;h;i'],
  [
    'a picture',
    `"Cher "confrère",\r\n${'89504e47\r\n'.repeat(300_000)}"`,
    `Cher "confrère",\r\n${'89504e47\r\n'.repeat(300_000)}`,
  ],
])('a letter with %s stays whole', async (_, written, text) => {
  const { rows, strayQuotes } = await csvOf(['1;2;a', `2;3;${written}`, '3;4;b']);
  expect(rows.map(([id]) => id)).toEqual(['1', '2', '3']);
  expect(rows[1]![2] === text).toBe(true);
  expect(strayQuotes).toEqual([]);
});

test('each line is in UTF-8 or Windows-1252 if both stand in one file', async () => {
  const lines = [...visits(50), Buffer.from('51;René;« café »\xa0: Zoé', 'latin1'), '52;Zoë;'];
  const { rows } = await csvOf(lines);
  expect(rows.slice(49).map(([, patient]) => patient)).toEqual(['Müller', 'René', 'Zoë']);
});

test('a table file may be larger than the pieces in which it is read', async () => {
  const rows = Array.from({ length: 30_000 }, (_, id) => ({ id, text: `é;"${'x'.repeat(id % 90)}"\n${id}` }));
  const folder = temporaryFolder();
  for (const form of ['csv', 'xml', 'xlsx'] as const) {
    writeTables(folder, form, { text: rows });
    const file = join(folder, `text.${form}`);
    const read = form === 'csv' ? readCsv(file, '') : form === 'xlsx' ? readWorkbook(file, '') : null;
    const content = read ? await contentOf(await read) : await xml(file);
    expect(content.rows).toHaveLength(rows.length);
    expect(content.rows[29_999]).toEqual(['29999', rows[29_999]!.text]);
  }
});

test('a workbook’s numbers come as they were typed', async () => {
  const folder = temporaryFolder();
  writeTables(folder, 'xlsx', { a: [{ amount: 49.3, id: 1 }] });
  const file = join(folder, 'a.xlsx');
  const parts = unzipSync(readFileSync(file));
  const sheet = 'xl/worksheets/sheet1.xml';
  parts[sheet] = strToU8(strFromU8(parts[sheet]!).replace('>49.3<', '>49.299999999999997<'));
  writeFileSync(file, zipSync(parts));
  expect((await contentOf(await readWorkbook(file, 'a'))).rows).toEqual([['49.3', '1']]);
});

test('XML tables are no real XML', async () => {
  const rows =
    '<vaccin><id>1</id><vaccin>a < b &amp; c&#233;</vaccin><vide/></vaccin><vaccin><id>2</id><autre>x</autre></vaccin>';
  expect(await xml(fileOf('a.xml', `<?xml version="1.0"?>\n<export>${rows}</export>\n`))).toEqual({
    columns: ['id', 'vaccin', 'vide', 'autre'],
    rows: [
      ['1', 'a < b & cé', null, null],
      ['2', null, null, 'x'],
    ],
  });
  expect((await xml(fileOf('a.xml', '<export></export>'))).rows).toEqual([]);
});

test('what is damaged is refused with its reason', async () => {
  const folder = temporaryFolder();
  writeTables(folder, 'xlsx', { a: [{ id: 1 }] });
  truncateSync(join(folder, 'a.xlsx'), 500);
  const damaged: [() => Promise<unknown>, string][] = [
    [async () => contentOf(await readWorkbook(join(folder, 'a.xlsx'), 'a')), 'import_damaged'],
    [() => xml(fileOf('a.xml', '<export><a><id>1</id></a><a><id>2')), 'import_damaged'],
    [
      () => xml(fileOf('a.xml', '<!DOCTYPE a [<!ENTITY x "y">]><export><a><id>&x;</id></a></export>')),
      'import_doctype',
    ],
    [() => tablesIn(fileOf('a.sql', 'COPY public.a (id) FROM stdin;\n1\n2')), 'import_damaged'],
    [() => tablesIn(fileOf('a.dump', 'PGDMP\x01')), 'import_custom_dump'],
  ];
  for (const [read, code] of damaged) await expect(read()).rejects.toMatchObject({ code });
});

/** As pg_dump 15 writes them. */
const rows = String.raw`1	Faber	tab\there, \\n and \\\nbreak é \\. end	t	\\x0102
2	\N		f	\N
\.
`;
const copy = 'COPY gecamed.patient (id, "Sur Name", note, ok, b) FROM';
const table = {
  name: 'gecamed.patient',
  columns: ['id', 'Sur Name', 'note', 'ok', 'b'],
  rows: [
    ['1', 'Faber', 'tab\there, \\n and \\\nbreak é \\. end', 't', '\\x0102'],
    ['2', null, '', 'f', null],
  ],
};

test('a plain dump has its rows between its statements', async () => {
  const end = '--\n-- PostgreSQL database dump complete\n--\n';
  const file = fileOf(
    'a.sql',
    `SET x = 1;\n${copy} stdin;\n${rows}\nCOPY public.x (v) FROM stdin;\n\\.\n\n${end}`,
  );
  expect(await tablesIn(file)).toEqual([table, { name: 'x', columns: ['v'], rows: [] }]);
});

test('a tar dump has them in files of their own', async () => {
  const folder = temporaryFolder();
  writeFileSync(join(folder, '3345.dat'), `${rows}\n\n`);
  writeFileSync(join(folder, 'restore.sql'), `${copy} stdin;\n\\.\n${copy} '$$PATH$$/3345.dat';\n`);
  execFileSync('tar', ['--format=ustar', '-cf', 'a.tar', '3345.dat', 'restore.sql'], { cwd: folder });
  expect(await tablesIn(join(folder, 'a.tar'))).toEqual([table]);
});
