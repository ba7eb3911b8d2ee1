import { afterEach, expect, test } from 'vitest';
import { type Application, startApplication } from './application.ts';
import { addPractice } from './practice.ts';

let application: Application;
afterEach(() => application.stop());

test('a new board is named by keyboard, a removed one is asked about, and other windows follow', async () => {
  application = await startApplication(addPractice);
  const page = await application.openPage('/practice/tasks/settings');
  const other = await application.openPage('/practice/tasks/settings');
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
