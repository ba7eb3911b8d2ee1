import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { closeAllDatabases, ensureDoctorDatabase } from '#backend/db/doctor-databases.ts';
import { testMigrationContext } from '#backend/db/testing.ts';
import { writeCard } from '#backend/patients/cards/card.ts';
import { addDoctor, startApplication } from './application.ts';

const marie = { title: 'Madame', surname: 'Weber', name: 'Marie', matricule: '1893120105732', phone: '4711' };

test('a record asks once whether a colleague’s "Marie Claire" is Marie, then shows what she noted', async () => {
  const application = await startApplication((data) => {
    for (const [code, card] of [
      [addDoctor(data), marie],
      [addDoctor(data, '90000002', 'Dr Marc Thill'), { ...marie, name: 'Marie Claire' }],
    ] as const) {
      const db = ensureDoctorDatabase(code, join(data, 'multi-corvan-tide', code), testMigrationContext);
      const id = writeCard(db, null, card);
      if (card !== marie)
        db.run`INSERT INTO fixed_data (patient_id, fixed_data_type_id, text) VALUES (${id}, 3, 'Latex')`;
    }
    closeAllDatabases();
  });
  onTestFinished(() => application.stop());
  const page = await application.openPage('/patients/patient-search');
  await page.locator('input[placeholder^="Nom, matricule"]').fill('weber');
  await page.locator('[role=option] ::-p-text(Marie)').click();
  await page.locator('button ::-p-text(Est-ce la même personne)').click();
  await page.waitForSelector('[role=dialog] ::-p-text(Marie Claire)');
  await page.locator('[role=dialog] button ::-p-text(Oui, la même)').click();
  await page.waitForSelector('button ::-p-text(Est-ce la même personne)', { hidden: true });
  await page.waitForFunction(() =>
    [...document.querySelectorAll('textarea')].some(({ value }) => value.includes('Latex')),
  );
  expect(await page.$('[role=dialog]')).toBeNull();
});
