import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { expect, onTestFinished, test } from 'vitest';
import { writeJson } from '#backend/core/files/files.ts';
import { Backend, onlineBackend } from '#stand-ins/online/backend.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import { addAgenda, addAgendaPatient, addAppointment, inDatabase, weekDay } from './agenda-practice.ts';
import { type Application, addDoctor, startApplication } from './application.ts';

/**
 * The keys are used for lookups, and their order matters too: the first test numbers persons and
 * patients by it.
 */
const codes = { anna: '90000001', marc: '90000002' };
const retired = '90000003';

/** Starts a practice and the online agenda that its doctors can use. */
async function startPractice(prepare: (data: string) => void) {
  const backend = new Backend({
    doctors: [
      { id: 7, name: 'Dr Anna Weber', activationCode: 'ABC' },
      { id: 8, name: 'Dr Marc Schmit', activationCode: 'DEF' },
    ],
    signatureCode: '123456',
  });
  const standIn = await testStandIn('VUZO_ONLINE_BACKEND', onlineBackend(backend));
  const application: Application = await startApplication((data) => {
    addDoctor(data);
    writeJson(join(data, 'isServer.json'), { isServer: true });
    prepare(data);
  });
  // Registered for the test that is running, so the application stops even when that test fails.
  onTestFinished(() => application.stop());
  return { application, backend, standIn };
}

/** Gives a database its doctor, who has accepted the user agreement. */
function addDoctorRecord(data: string, code: string, name: string, surname: string): void {
  inDatabase(data, code, (db) => {
    db.run`INSERT INTO doctors (title, name, surname, health_id, code_prestataire)
      VALUES ('Dr', ${name}, ${surname}, '', ${code})`;
    // An update changes nothing where no such row exists, so the database must already hold its
    // agreement of this type.
    db.run`UPDATE user_agreement SET accepted_at = '2026-01-01' WHERE type = 'full'`;
  });
}

/** Signs the document of the open dialog. */
async function sign(page: Page, title: string): Promise<void> {
  // Two documents are signed one after the other in similar dialogs. Waiting for the title keeps
  // the steps from acting on the dialog before.
  await page.waitForSelector(`[role=dialog] ::-p-text(${title})`);
  await page.locator('[role=dialog] input[name=email]').fill('cabinet@weber.example');
  await page.locator('[role=dialog] button ::-p-text(Recevoir le code)').click();
  await page.waitForSelector('#signature-code:focus');
  // The line break is sent as Enter, which confirms the code.
  await page.keyboard.type('123456\n');
  await page.waitForSelector('[aria-label="Texte du document"]:focus');
  // Goes to the end of the text first; the next two locators then wait until the checkbox and the
  // button are enabled.
  await page.keyboard.press('End');
  await page.locator('[role=dialog] [type=checkbox]:enabled').click();
  await page.locator('[role=dialog] button:enabled ::-p-text(Signer)').click();
}

async function signBoth(page: Page): Promise<void> {
  await sign(page, 'Conditions du service');
  await sign(page, 'Accord de traitement des données');
}

async function enterAccess(page: Page, place: string, id: string, code: string): Promise<void> {
  for (const [field, text] of [
    ['inputmode=numeric', id],
    ['type=password', code],
  ]) {
    // `fill` empties a field unseen by the page, which may draw the refused code again before the new one is typed.
    await page.locator(`${place} input[${field}]`).click({ count: 3 });
    await page.keyboard.type(text!);
  }
  await page.keyboard.press('Enter');
}

test('a practice moves its agenda online: each doctor activates and signs, then all appointments follow', async () => {
  const { application, backend, standIn } = await startPractice((data) => {
    addDoctor(data, codes.marc, 'Dr Marc Schmit');
    addDoctor(data, retired, 'Dr Luc Thill');
    addDoctorRecord(data, retired, 'Luc', 'Thill');
    addAgenda(data, retired, { 13: 'Dr Luc Thill' });
    inDatabase(data, retired, (db) => {
      addAgendaPatient(db, 103, 'Muller', 'Élise');
      // Belongs to the doctor who is left out, so it must not be counted among the transferred
      // appointments.
      addAppointment(db, { id: 1, person: 13, patient: 103, length: 15, day: '2020-01-06', minute: 480 });
    });
    for (const [index, code] of Object.values(codes).entries()) {
      const person = 11 + index;
      addDoctorRecord(data, code, index ? 'Marc' : 'Anna', index ? 'Schmit' : 'Weber');
      addAgenda(data, code, { [person]: index ? 'Dr Marc Schmit' : 'Dr Anna Weber' });
      inDatabase(data, code, (db) => {
        addAgendaPatient(db, 100 + index, 'Muller', 'Élise');
        // The slots go round the seven days, and each round starts 10 minutes later. Slot 249 is
        // round 35 on day 4, at 480 + 350 = 830, or 13:50. At 15 minutes long, neighbours overlap
        // by 5. Ids start at 11000 and 12000, so those of the two doctors don't collide.
        for (let slot = 0; slot < 250; slot++)
          addAppointment(db, {
            ...{ id: 1000 * person + slot, person, patient: 100 + index, length: 15 },
            ...{ day: weekDay(slot % 7), minute: 480 + 10 * Math.floor(slot / 7) },
          });
      });
    }
  });
  const page = await application.openPage('/settings/calendar-go-online');
  const anna = `[data-doctor="${codes.anna}"]`;
  await page.waitForSelector(anna);
  // Clears the choice of the retired doctor, who needs no activation then; the page warns that his
  // appointments won't be visible any more.
  await page.locator(`[data-doctor="${retired}"] [type=checkbox]`).click();
  await page.waitForSelector(`[data-doctor="${retired}"] ::-p-text(ne seront plus visibles)`);
  // A refused code comes first, so the right one is then typed over a field that was already used.
  await enterAccess(page, anna, '7', 'wrong');
  await page.waitForSelector('::-p-text(n’est pas juste)');
  for (const [doctor, id, code] of [
    [codes.anna, '7', 'ABC'],
    [codes.marc, '8', 'DEF'],
  ] as const) {
    const card = `[data-doctor="${doctor}"]`;
    await enterAccess(page, card, id, code);
    await page.locator(`${card} button ::-p-text(Lire et signer)`).click();
    await signBoth(page);
    await page.waitForSelector(`${card} ::-p-text(Prêt)`);
  }

  // The line drops once: what was sent isn't sent again.
  const transfer = () => page.locator('button:enabled ::-p-text(Transférer en ligne)').click();
  // Set just before the click, so that the break hits the transfer and not an earlier request.
  standIn.next('cut');
  await transfer();
  await page.waitForSelector('::-p-text(Transfert interrompu)');
  await transfer();
  await page.waitForSelector('::-p-text(L’agenda est en ligne)');
  // Two doctors with 250 each. Sending the first part again after the break would give more, and
  // taking the retired doctor along would give 501.
  expect(backend.agenda.appointments).toHaveLength(500);
  await page.locator('nav a[href="/calendar"]').click();
  await page.waitForSelector('main ::-p-text(Muller Élise)');
});

test('a new practice chooses the online agenda and signs its documents there', async () => {
  const { application, backend } = await startPractice((data) =>
    addDoctorRecord(data, codes.anna, 'Anna', 'Weber'),
  );
  // Begins at the calendar itself, which offers the choice because this practice has no agenda
  // yet.
  const page = await application.openPage('/calendar');
  await page.locator('button ::-p-text(Choisir l’agenda en ligne)').click();
  await enterAccess(page, 'main', '7', 'ABC');
  await signBoth(page);
  // Polled, because the key reaches the service some time after the last click.
  await expect.poll(() => backend.doctors[0]!.secretPublicKey).toBeTruthy();
});
