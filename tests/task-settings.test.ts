/*
 * Drives the board settings and the list of new documents in a browser, with two windows on one
 * application: one window acts, the other is left alone and must show the result by itself. Each
 * test starts its own application on seeded data and leaves it in the shared variable, from which
 * the hook stops it afterwards. Assertions on the second window poll or wait, because a change
 * reaches it some time after the action.
 */
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { DoctorCode } from '#backend/core/data/doctor-code.ts';
import { closeAllDatabases, openDoctorDatabase } from '#backend/db/doctor-databases.ts';
import { type Application, startApplication } from './application.ts';
import { addPractice } from './practice.ts';

let application: Application;
afterEach(() => application.stop());

test('a new board is named by keyboard, a removed one is asked about, and other windows follow', async () => {
  application = await startApplication(addPractice);
  const page = await application.openPage('/practice/tasks/settings');
  const other = await application.openPage('/practice/tasks/settings');
  // Reads the names from the window in which nobody clicks, so a match proves that the change
  // arrived there, and in this order.
  const boards = () =>
    other.$$eval('input[aria-label="Nom du tableau"]', (fields) => fields.map(({ value }) => value));

  await page.bringToFront();
  await page.locator('button ::-p-text(Nouveau tableau)').click();
  await page.waitForSelector('input[aria-label="Nom du tableau"]:focus');
  await page.keyboard.type('Labo');
  await page.keyboard.press('Enter');
  await expect.poll(boards).toEqual(['Résultats et courrier', 'Cabinet', 'Labo']);

  await page.locator('button[aria-label="Supprimer le tableau : Cabinet"]').click();
  await page.waitForSelector('[role=dialog] ::-p-text(aucune tâche ouverte)');
  await page.locator('[role=dialog] button ::-p-text(Supprimer)').click();
  await expect.poll(boards).toEqual(['Résultats et courrier', 'Labo']);
});

test('a practice that worked without the board opens it from its list of new documents', async () => {
  application = await startApplication((data) => {
    addPractice(data);
    const doctor = DoctorCode.from('90000001');
    // Three documents are seeded, but c.pdf counts as read, so the banner must say 2. Of the two
    // left, only a.pdf has a patient, which is why one card below is labelled with a name before
    // its title and the other with its title alone.
    openDoctorDatabase(doctor, join(data, 'multi-corvan-tide', doctor)).script(`
      INSERT OR REPLACE INTO settings (key, value) VALUES ('tasksPreexisting', '1');
      INSERT INTO files (name, type, title, source, patient_id) VALUES
        ('a.pdf', 'pdf', 'Radio du genou', 'regibox', 1), ('b.pdf', 'pdf', 'Lettre', 'regibox', NULL),
        ('c.pdf', 'pdf', 'Ancienne lettre', 'regibox', 1);
      INSERT INTO notifications (file_id, read_at) SELECT id, iif(name = 'c.pdf', '2026-01-01', NULL) FROM files`);
    closeAllDatabases();
  });
  const page = await application.openPage('/notifications');
  const other = await application.openPage('/notifications');
  const banner = '[role=alert] ::-p-text(2 documents y attendent)';
  await other.waitForSelector(banner);

  await page.bringToFront();
  await page.waitForSelector(banner);
  await page.locator('[role=alert] button ::-p-text(Ouvrir le tableau)').click();
  await page.waitForSelector('[role=dialog] ::-p-text(Les 2 documents à lire deviennent des tâches)');
  await page.locator('[role=dialog] button ::-p-text(Ouvrir le tableau)').click();
  // Sorted, so that the comparison doesn't depend on where the board places the cards.
  const cards = () => page.$$eval('[data-task]', (all) => all.map((card) => card.ariaLabel).sort());
  await expect.poll(cards).toEqual(['Lettre', 'Muller Élise, Radio du genou']);

  // The other window's list gives way to the board too.
  await other.waitForSelector('nav a[href="/tasks"]');
  await expect.poll(() => other.$(banner)).toBeNull();
});
