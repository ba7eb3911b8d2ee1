import { createHash } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { expect, onTestFinished, test } from 'vitest';
import { Database, sql } from '#backend/core/database.ts';
import { fakePrograms } from '#desktop/native/fake-programs.ts';
import { addDoctor, startApplication } from './application.ts';

const DOCTOR = '99000001';
const NAME = 'Dr Kestra Dolvan';
const password = 'un long mot de passe';

/** The number of a doctor's live rows by table, and the digests of his documents, filed or not. */
function contentsOf(data: string) {
  const db = new Database(join(data, 'multi-corvan-tide', DOCTOR, 'db.db'), { readonly: true });
  const tables = ['patients', 'consultation_data', 'texts', 'medications_list', 'invoices', 'patient_memos'];
  const rows = tables.map((table) => [
    table,
    db.value`SELECT count(*) FROM ${sql.named(table)} WHERE deleted_at IS NULL`,
  ]);
  const documents = db.all<{ uuid: Buffer; type: string }>`
    SELECT uuid, type FROM files
    WHERE patient_id IS NOT NULL OR id IN (SELECT file_id FROM notifications)`.map(({ uuid, type }) => {
    const name = `${uuid.toString('hex')}.${type}`;
    const bytes = readFileSync(join(data, 'files', DOCTOR, 'documents', name.slice(0, 2), name));
    return [name, createHash('sha256').update(bytes).digest('hex')];
  });
  db.close();
  return Object.fromEntries([...rows, ...documents]);
}

const shows = (page: Page, words: string) =>
  page.waitForFunction((words) => document.querySelector('main')!.textContent.includes(words), {}, words);

test('a doctor takes the records to a second computer, and back, by keyboard', async () => {
  const { PATH } = process.env;
  const programs = fakePrograms();
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-exchange-'));
  process.env.PATH = [programs.folder, PATH].join(delimiter);
  onTestFinished(() => {
    process.env.PATH = PATH;
    programs.remove();
    rmSync(folder, { recursive: true });
  });
  programs.put('zenity', `console.log(${JSON.stringify(join(folder, 'dossiers.vnx'))})`);

  const first = await startApplication(undefined, ['--demo']);
  onTestFinished(first.stop);
  const page = await first.openPage('/misc/data-exchange', NAME);
  await page.locator('input[name=password]').fill(password);
  await page.keyboard.press('Tab');
  await page.locator('input[name=repeated]').fill('un autre mot de passe');
  await page.keyboard.press('Enter');
  await shows(page, 'Les mots de passe ne sont pas les mêmes.');
  await page.locator('input[name=repeated]').fill(password);
  await page.keyboard.press('Enter');
  await shows(page, 'dossiers.vnx est prêt');

  const second = await startApplication((data) => {
    addDoctor(data, DOCTOR, NAME);
    const db = new Database(join(data, 'multi-corvan-tide', DOCTOR, 'db.db'));
    db.run`INSERT INTO doctors (title, name, surname, health_id, code_prestataire)
      VALUES ('Dr', 'Kestra', 'Dolvan', '', ${DOCTOR})`;
    db.close();
  });
  onTestFinished(second.stop);
  const there = await second.openPage('/misc/data-exchange', NAME);
  await importFile(there);
  await shows(there, 'Import terminé');
  expect(contentsOf(second.data)).toEqual(contentsOf(first.data));

  // The same file again brings nothing, neither there nor here.
  await importFile(page);
  await shows(page, 'Ce fichier vient de cette base de données');
  expect(await page.$$eval('tbody tr', (rows) => rows.map((row) => row.children[1]!.textContent))).toEqual(
    expect.not.arrayContaining([expect.stringMatching(/[1-9]/)]),
  );
});

/** Opens the chosen file, and takes it in unless it comes from here. */
async function importFile(page: Page): Promise<void> {
  await page.locator('label ::-p-text(Importer)').click();
  await page.locator('input[name=password]').fill(password);
  await page.keyboard.press('Enter');
  await shows(page, 'Ce qui changerait');
  if (!(await page.$('::-p-text(Ce fichier vient de cette base de données)')))
    await page.keyboard.press('Enter');
}
