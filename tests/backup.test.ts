import { createHash } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { isOn } from '#backend/backup/settings.ts';
import { Database, sql } from '#backend/core/database.ts';
import { writeJson } from '#backend/core/files/files.ts';
import { UNKNOWN_SINCE } from '#backend/db/take-over.ts';
import { onlineBackend } from '#stand-ins/online/backend.ts';
import { remoteBackup } from '#stand-ins/remote-backup.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import { startApplication } from './application.ts';

const DOCTOR = '99000001';
const databaseIn = (data: string) =>
  new Database(join(data, 'multi-corvan-tide', DOCTOR, 'db.db'), { timeout: 20_000 });
const digest = (content: string | Buffer) => createHash('sha256').update(content).digest('hex');

/** A digest of every table and every document. The phrase is sealed anew on each computer. */
/** A restored database has an install id and numbers of its own, and remembers the earlier ones. */
const notRestored = [
  ...['ticks', 'backupSeed', 'exchange_install', 'exchange_former_installs'],
  ...['sqlite_sequence', UNKNOWN_SINCE],
];

function contentsOf(data: string) {
  const db = databaseIn(data);
  const tables = db.all<{ name: string }>`SELECT name FROM sqlite_master WHERE type = 'table'`.filter(
    ({ name }) => !notRestored.includes(name),
  );
  const rowsOf = (table: string) =>
    db.all<{ key?: string; name?: string }>`SELECT * FROM ${sql.named(table)}`.filter(
      ({ key, name }) => !notRestored.includes(key ?? name ?? ''),
    );
  const rows = tables.map(({ name }) => [name, digest(JSON.stringify(rowsOf(name)))]);
  db.close();
  const documents = readdirSync(join(data, 'files', DOCTOR, 'documents'), {
    recursive: true,
    withFileTypes: true,
  })
    .filter((entry) => entry.isFile())
    .map(({ name, parentPath }) => [name, digest(readFileSync(join(parentPath, name)))]);
  return Object.fromEntries([...rows, ...documents]);
}

test('the demo is backed up while it is written to, and comes back whole from the service and from a drive', async () => {
  const drive = mkdtempSync(join(tmpdir(), 'vuzo-drive-'));
  onTestFinished(() => rmSync(drive, { recursive: true }));
  vi.stubEnv('E2E_REMOVABLE_DRIVES', JSON.stringify([drive]));
  await testStandIn('VUZO_BACKUP_SERVICE', remoteBackup());
  await testStandIn('VUZO_ONLINE_BACKEND', onlineBackend());

  const practice = await startApplication(undefined, ['--demo']);
  const { phrase, before } = await backUp().finally(practice.stop);
  async function backUp() {
    const page = await practice.openPage('/settings/backup-v2', 'Dr Kestra Dolvan');
    const go = (path: string) => page.goto(new URL(path, page.url()).href);
    const click = (label: string) => page.locator(`::-p-text(${label})`).click();
    const turnOn = async (label: string, count: number) => {
      await click(label);
      await page.waitForFunction(
        (count) => document.querySelectorAll('[role=switch]:checked').length === count,
        {},
        count,
      );
    };

    // The text may still be arriving when its frame is there.
    await page.waitForFunction(() => {
      document.querySelector('[aria-label="Texte du document"]')?.scrollTo(0, 100_000);
      return document.querySelector('[type=checkbox]:enabled');
    });
    await page.locator('[type=checkbox]:enabled').click();
    // The agreement must have been open for thirty seconds.
    await page.evaluate(() => {
      const now = Date.now;
      Date.now = () => now() + 30_000;
    });
    await page.locator('button:enabled ::-p-text(Accepter le DPA)').click();
    await turnOn('la base de données à distance', 1);
    await turnOn('les documents à distance', 2);
    await click('Afficher la phrase');
    const phrase = await page
      .locator('[data-recovery-phrase]')
      .map((text) => text.textContent!)
      .wait();
    await go('/settings/local-backups');
    await page.waitForSelector('[role=switch]:checked');
    await turnOn('sur les clés et disques USB', 3);
    const db = databaseIn(practice.data);
    // Leaving the page would cancel the save.
    await expect.poll(() => isOn(db, 'isFlashDriveBackupsEnabled'), { timeout: 60_000 }).toBe(true);

    await go('/settings/backups');
    db.script('CREATE TABLE ticks (at)');
    const writing = setInterval(() => db.run`INSERT INTO ticks VALUES (randomblob(2000))`, 5);
    await page.locator('button:enabled ::-p-text(Sauvegarder maintenant)').click();
    await page.waitForSelector('::-p-text(La sauvegarde est faite)').finally(() => clearInterval(writing));
    db.close();
    return { phrase, before: contentsOf(practice.data) };
  }

  for (const place of ['Sauvegarde à distance', drive]) {
    const fresh = await startApplication((data) => {
      writeJson(join(data, 'lang.json'), { lang: 'fr' });
      writeJson(join(data, 'isClient.json'), { isClient: false });
      writeJson(join(data, 'isMulti.json'), { isMulti: true });
    });
    onTestFinished(fresh.stop);
    const page = await fresh.open();
    await page.locator('::-p-text(Restaurer une sauvegarde)').click();
    await page.locator('[name=doctorCode]').fill(DOCTOR);
    await page.locator('[name=doctorName]').fill('Dr Démo');
    await page.locator('[name=seed]').fill(phrase);
    await page.keyboard.press('Enter');
    await page.locator(`::-p-xpath(//tr[contains(., "${place}")]//button)`).click();
    await page.locator('[role=dialog] button ::-p-text(Restaurer)').click();
    await page.waitForSelector('::-p-text(vérifiée et prête)');
    await page.close();
    await fresh.kill();
    await fresh.start();
    await expect.poll(() => contentsOf(fresh.data), { interval: 500 }).toEqual(before);
  }
}, 600_000);
