/*
 * Puts an older copy of the database in place of the one a killed server was using, and checks
 * that a draft for a patient missing from the copy reaches nobody else. A workstation page stays
 * open across the crash and must still show the typed text. The steps depend on their order: the
 * copy is made before the patient is added, and the draft is stored before the server dies.
 */
import { renameSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { setMark } from '#backend/db/copies.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import { utcMoment } from '#shared/dates.ts';
import { served, startServer, startWorkstation } from './practice.ts';

test('after a crash and an older copy in its place, nobody gets what was typed for a patient whom it lacks', async () => {
  const port = await freePort();
  const server = await startServer(port);
  onTestFinished(server.stop);
  const workstation = await startWorkstation(port);
  onTestFinished(workstation.stop);
  const file = join(server.data, 'multi-corvan-tide', served.code, 'db.db');
  const copy = join(server.data, 'copy.db');
  const db = new Database(file);
  await db.connection.backup(copy);
  const yesterday = new Database(copy);
  // The mark dates the copy 72,000,000 ms back, which is 20 hours.
  setMark(yesterday, `${utcMoment(new Date(Date.now() - 72_000_000))} yesterday`);
  yesterday.close();
  const addPatient = (to: Database, surname: string, matricule: number) =>
    to.run`INSERT INTO patients (title, surname, name, matricule, address)
      VALUES ('Madame', ${surname}, 'Anna', ${matricule}, '')`.id;
  const lost = addPatient(db, 'Peiffer', 1990010112345);

  const page = await workstation.openPage('/patients/patient-search');
  await page.emulateFocusedPage(true);
  await page.keyboard.type('peiffer');
  await page.keyboard.press('Enter');
  await page.waitForSelector('textarea:focus');
  await page.keyboard.type('Demande un test');
  // Waits until the draft is in the database, so that the crash really loses something stored.
  await expect
    .poll(() => db.value`SELECT text FROM auto_savings WHERE patient_id = ${lost}`)
    .toBe('Demande un test');
  // Closed while the server still runs. SQLite folds the log into the file and removes it when the
  // last connection closes, and this test needs the log to remain.
  db.close();

  // What a power cut leaves: the log of the lost database stays beside the copy.
  process.kill(server.pid(), 'SIGKILL');
  await server.ended();
  // An empty log would make the test pass without the mismatch it is about.
  expect(statSync(`${file}-wal`).size).toBeGreaterThan(0);
  renameSync(copy, file);
  await server.start();
  await page.waitForSelector('::-p-text(Ce patient n’a plus de fiche.)');
  await page.waitForSelector('::-p-text(Demande un test)');

  const restored = new Database(file);
  expect(restored.value`PRAGMA integrity_check`).toBe('ok');
  // A reused identifier would hand the lost patient's draft to the next new patient, so the new
  // one has to be higher.
  expect(addPatient(restored, 'Schmit', 1991010112345)).toBeGreaterThan(lost);
  restored.close();
  const alerts = await server.openPage('/alerts');
  await alerts.waitForSelector('::-p-text(Les données datent du)');
  await alerts.waitForSelector('::-p-text(La prochaine facture aura le numéro 201)');
  await alerts.waitForSelector('::-p-text(allergies comprises)');
  await alerts.waitForSelector('::-p-text(Les actes et leurs prix sont des exemples)');
  await alerts.locator('::-p-text(C’est vérifié)').click();
  await alerts.waitForSelector('::-p-text(La prochaine facture)', { hidden: true });
});
