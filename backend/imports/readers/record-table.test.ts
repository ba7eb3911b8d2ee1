import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DBFFile } from 'dbffile';
import { expect, onTestFinished, test } from 'vitest';
import { openRecordTable, type RecordTableOptions } from './record-table.ts';

function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-tables-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

async function rowsOf(path: string, options?: RecordTableOptions) {
  const rows = [];
  for await (const { isDeleted, cells } of (await openRecordTable(path, options)).rows())
    rows.push(isDeleted ? 'deleted' : cells);
  return rows;
}

async function writeDbf(): Promise<string> {
  const path = join(temporaryFolder(), 'CLIENTS.DBF');
  const table = await DBFFile.create(
    path,
    [
      { name: 'NAME', type: 'C', size: 12 },
      { name: 'AMOUNT', type: 'N', size: 8, decimalPlaces: 2 },
      { name: 'BORN', type: 'D', size: 8 },
      { name: 'ACTIVE', type: 'L', size: 1 },
    ],
    { encoding: 'cp850' },
  );
  const born = new Date('1961-02-28');
  await table.appendRecords([
    { NAME: 'Müller', AMOUNT: 12.5, BORN: born, ACTIVE: true },
    { NAME: 'Weiß', AMOUNT: 7, BORN: born, ACTIVE: false },
    { NAME: 'Wagner', AMOUNT: null, BORN: null, ACTIVE: null },
  ]);
  return path;
}

test('a dBase table gives what stands in it, in the code page of the user’s choice', async () => {
  const path = await writeDbf();
  // What other programs write: a comma, a day that doesn't exist, and the mark of a deleted record.
  const bytes = readFileSync(path)
    .toString('latin1')
    .replace('  12.5', '  12,5')
    .replace('19610228', '19610231');
  writeFileSync(path, bytes.replace(' Wagner', '*Wagner'), 'latin1');
  expect(await rowsOf(path)).toEqual([
    ['Müller', '12,5', '19610231', true],
    ['Weiß', 7, '1961-02-28', false],
    'deleted',
  ]);
  expect((await rowsOf(path, { codePage: 1252 }))[1]).toEqual(['Weiá', 7, '1961-02-28', false]);
});

test('a table that is cut off, and one without its memo file, are refused', async () => {
  const path = await writeDbf();
  const bytes = readFileSync(path);
  writeFileSync(path, bytes.subarray(0, -20));
  await expect(rowsOf(path)).rejects.toMatchObject({ code: 'import_damaged' });
  // The same table, whose names are the numbers of long texts.
  bytes[0] = 0x83;
  bytes.write('M', 32 + 11);
  writeFileSync(path, bytes.toString('latin1').replace(/M.ller/, '1     '), 'latin1');
  await expect(rowsOf(path)).rejects.toMatchObject({ code: 'import_memo_missing' });
});
