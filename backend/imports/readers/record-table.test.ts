import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { inflateSync } from 'node:zlib';
import { DBFFile } from 'dbffile';
import { expect, onTestFinished, test } from 'vitest';
import { ParadoxCipher } from './paradox-cipher.ts';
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

// Written once by pxlib, an independent program for these files.
const paradoxTable =
  'eNrtlj9IAlEcx793nnn+gQp0zq1alCCiReSy6zzQd6FXzh5dJSnJZeESXi4NUkRbm1vQGEGrNLc0FLQ3RETUGET2PNPAuc33eXze' +
  '3x9fHrzlKYDI8y4A3G8bwNfp2mgbdOA5pCYbkXkqAp3KidHBcoR44D1Mj50CbG7MbPnRpPMngeOu+vFcgBdcvCC4xRHRywWFkBgI' +
  'Vmnu/lQjUqceUo+op9QzapN6Tr2gXlKjlVI5WskbRXNndi66XqhG1gwMG0RKy1jQMgTZpJbRkdKIAimtrRAdOVlVkjqkhK6uypB0' +
  'JJISUeRFEE2Xs/SdebggwI0ReCDCSx9aIllVJXoKDAaDwRgKjpH+KhZNq7uyfa+27bG58XJrurvTIk1nPKh7H1s3tx/3dy/AsmWW' +
  'Cs+WGd6LjwEx5wORM41eCmx/7Lr2Wft+O4k/tB3s3kln0otJbO9alf5N3E6/lP+LYTAYDAaD8f/8ANMfYoo=';
const paradoxMemos =
  'eNrt0DEKAkEMheGMWtgINvZpBfEAVh5hryCYlQgyMpNZrD3tHsPdO2gj//fgEVI+SZLkXReyF9nOOYusBQAAAAAA/JNlYoMv2K2S' +
  'bOajK/bwsZgOXj1MTxq5vQ7a+zhMXwvtL+G3Znq1Z/OqUfLU99xKPbIjAAAAAOBHPpLYGUo=';
/** The same records and memos in the table with a password: the first bytes of the block, and those around the long text. */
const protectedRecords =
  'SMFTcv6NE9or4ud0VMLzOYN6sdSjFBf/w2B0wWiPxn+vtEbLHYvL1q5OnILRd+u8wPyl91Q1mpuPfjzkS2kW3oMTyyG4P//j+fUv' +
  '5rUtvk3NBv5icz/SUEO6PnCJprXU/y/dMAINHB/8YzPqPqgCg+mJuQRJF+r/stXM7p0ToEEU5BBQLr7Yiaj8Lc7Luh3webpZ6psj' +
  'O1c5ETm7lUSiYgnQt7ICKMZTYj8U9VUToSVPauwVRXUXjpkT2pc0FHU0BhWOfnf8kPH+ulWhpQCPjWEJ4GNPuwItVtkjw8g91eJC' +
  'FmCY2Gyn7j0XUhq4aPokhtQhwSIOKrIVgFD9iospJw==';
const protectedMemos =
  'PZlVmrBv+8iLelJzkCZGrykzivDylylXqcBvBK+lsEXshltwd7yXQ0vD1fQnpvTQPZg03I883lvTfzFZRHukveGJcEJqxhY3NLVH' +
  'Hqe2rAeQdW5lw6jProfcHEKeg+qOrD18QbHmlPnTcJhHt4fzMIxg3QG8LR4bqDINpgBRCqU2GsZhozI1TjtQMS/vPX714dUcNFJm' +
  'Bt0ImnlMM0ArPFD1uE8oYbUu55rKwjnlhCtsZvysh8DJigaFDAiRavaXtmJ/e8KNPqyPt9mK/Hx2WZeXDzj/QKUShdLg6DzPIQ4v' +
  'eL8zGAq1zfJz5DdyO74DXVBSe6+WPldjnlGWwX+fnw==';
const unpacked = (text: string) => inflateSync(Buffer.from(text, 'base64'));

test('a Paradox table gives each type of cell, and long texts from its memo file', async () => {
  const folder = temporaryFolder();
  const path = join(folder, 'PATIENTS.DB');
  writeFileSync(path, unpacked(paradoxTable));
  writeFileSync(join(folder, 'Patients.mb'), unpacked(paradoxMemos));
  const text = 'Première visite : toux, fièvre et fatigue depuis trois jours.';
  const changed = '2017-12-26 19:33:20';
  expect(await rowsOf(path)).toEqual([
    ['Müller', '1961-01-29', 7, 70000, 12.5, 61.25, true, '09:30:00', changed, text],
    ['Weber', '2018-01-01', -7, -70000, -12.5, 0, false, '00:00:00', changed, 'Court'],
    ['Faber', null, null, null, null, null, null, null, null, null],
  ]);
  writeFileSync(path, unpacked(paradoxTable).subarray(0, -100));
  await expect(rowsOf(path)).rejects.toMatchObject({ code: 'import_damaged' });
});

test('the bytes of a Paradox table with a password are restored', () => {
  const cipher = new ParadoxCipher(0x250ae09a);
  const records = cipher.readBlock(Buffer.from(protectedRecords, 'base64'), 1);
  expect(records).toEqual(unpacked(paradoxTable).subarray(2048, 2304));
  expect(cipher.readMemos(Buffer.from(protectedMemos, 'base64')).toString('latin1')).toContain(
    'toux, fièvre',
  );
});
