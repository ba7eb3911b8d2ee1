import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { testAccount } from '#backend/online/testing.ts';
import { type StandIn, startStandIn } from '#stand-ins/harness.ts';
import { Backend, onlineBackend } from '#stand-ins/online/backend.ts';
import { writeNote } from '#stand-ins/online/documents.ts';
import { inDatabase } from './agenda-practice.ts';
import { type Application, startApplication } from './application.ts';
import { goOnline } from './online-agenda.ts';
import { addPractice } from './practice.ts';

const backend = new Backend({ accounts: [testAccount({ id: 501 })] });
let application: Application;
let service: StandIn;
beforeAll(async () => {
  service = await startStandIn(onlineBackend(backend));
  vi.stubEnv('VUZO_ONLINE_BACKEND', service.address);
  application = await startApplication(async (data) => {
    addPractice(data);
    // The practice has to exist by now, because this opens its database. The registered doctor it
    // returns is needed to address the note.
    const doctor = await goOnline(data, backend);
    writeNote(backend, backend.accounts[0]!, doctor, 'La toux dure depuis lundi.');
    inDatabase(data, '90000001', (db) => {
      // Ties the card to the account 501 created above. The note and the prescription both belong
      // to that account.
      db.run`UPDATE patients SET backend_patient_id = 501 WHERE surname = 'Muller'`;
    });
  });
});
afterAll(async () => {
  await application.stop();
  await service.close();
});

test('the doctor reads the patient’s note, and a prescription reaches the app although the service was away', async () => {
  const page = await application.openPage('/patients/patient-search');
  // Accepts the browser's question about leaving the page, which would otherwise block it.
  page.on('dialog', (leave) => leave.accept());
  await page.keyboard.type('muller\n');
  await page.waitForSelector('textarea:focus');
  await page.waitForSelector('[aria-label="Ajouter un médicament"]');
  await page.waitForSelector('::-p-text(La toux dure depuis lundi.)');

  await page.keyboard.press('F8');
  await page.waitForSelector('[aria-label="Ajouter un médicament"]:focus');
  await page.keyboard.type('amlo');
  // Enter takes the selected suggestion, so the right one has to be selected first.
  await page.waitForSelector('[data-combobox-selected]::-p-text(Amlodipine 5)');
  await page.keyboard.press('Enter');
  await page.waitForSelector('[aria-label=Posologie]:focus');
  await page.keyboard.type('1 le matin');
  // Armed just before saving, so that the refusal is meant for the prescription and not for an
  // earlier request.
  service.next('refuse');
  await page.locator('button ::-p-text(Imprimer)').click();
  await page.locator('[role=dialog] button ::-p-text(Enregistrer sans imprimer)').click();
  await page.waitForSelector('[role=dialog]', { hidden: true });

  // The first attempt is refused, and the next one follows by itself.
  await page.waitForSelector('ol ::-p-text(dans l’application du patient)');
  const [sent] = backend.documents;
  // The content is parsed from its text form, and only the listed parts are compared, so further
  // fields don't matter.
  expect(JSON.parse(String(sent!.content))).toMatchObject({
    type: 'medication',
    details: [{ medication_name: expect.stringContaining('Amlodipine'), instructions: '1 le matin' }],
  });
});
