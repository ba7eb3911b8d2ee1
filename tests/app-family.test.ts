/*
 * Plays one day in the calendar of a doctor whose agenda is online, with three app accounts: a
 * mother, her daughter and a stranger. The accounts are live objects in the test's own process, so
 * a test step changes one by assignment and then looks at what the page shows. Cards are linked,
 * searched for, refused and created in turn, and each step builds on the links made before it.
 * Both sides are checked: the `cards` of an account for the service, and the `patients` table for
 * the application.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { testAccount } from '#backend/online/testing.ts';
import { addAppointment, addTempPatient, changeAppointment } from '#stand-ins/online/agenda.ts';
import { type AgendaRow, Backend } from '#stand-ins/online/backend.ts';
import { requestBooking } from '#stand-ins/online/waiting.ts';
import { inDatabase } from './agenda-practice.ts';
import { type Application, startApplication } from './application.ts';
import { goOnline, startOnlineServices } from './online-agenda.ts';
import { addPractice } from './practice.ts';

/**
 * No id is given here, so the default of `testAccount` applies. Léa's family entry below names her
 * parent as 501, and the two must agree.
 */
const elise = testAccount({
  ...{ firstName: 'Élise', lastName: 'Muller', matricule: '1985031512345', phone: '621 000 001' },
  family: [{ patientId: 502, relationshipType: 'child' }],
});
/**
 * Without a matricule she can't be matched by it as the two adults are, so her card has to be
 * searched for or created.
 */
const lea = testAccount({
  ...{ id: 502, firstName: 'Léa', lastName: 'Muller', matricule: undefined, birthDate: '2016-04-09' },
  family: [{ patientId: 501, relationshipType: 'parent' }],
});
const jos = testAccount({ id: 503, firstName: 'Jos', lastName: 'Thill', matricule: '1962110754321' });
const backend = new Backend({ accounts: [elise, lea, jos] });
let services: Awaited<ReturnType<typeof startOnlineServices>>;
let application: Application;
beforeAll(async () => {
  services = await startOnlineServices(backend);
  application = await startApplication(async (data) => {
    addPractice(data);
    await goOnline(data, backend);
  });
});
// The question marks matter if `beforeAll` failed halfway: what did start is still closed. The
// application goes first, since it talks to the services.
afterAll(async () => {
  await application?.stop();
  await services?.close();
});

test('a patient of the app gets her card, her daughter’s too, and what she changes in the app reaches it', async () => {
  const [doctor, person] = [backend.doctors[0]!, backend.agenda.persons[0]!];
  // Noon today, so that the visits are on the day the calendar opens at. With 1,800,000 ms added,
  // they last from 12:00 to 12:30.
  const start = new Date().setHours(12, 0, 0, 0);
  const times = {
    start_at: new Date(start).toISOString(),
    end_at: new Date(start + 1_800_000).toISOString(),
  };
  const [visit, other] = [elise, jos].map(({ id }) =>
    addAppointment(backend, doctor, { ...times, person_ids: [person.id], patient_id: id }),
  ) as [AgendaRow, AgendaRow];
  // She telephoned for another appointment, which the agenda knows without the app.
  const caller = addTempPatient(backend, doctor, {
    surname: 'Muller',
    name: 'Élise',
    external_patient_id: 1,
  });
  const phoned = addAppointment(backend, doctor, {
    ...times,
    ...{ person_ids: [person.id], patient_temp_id: caller.id },
  });
  const page = await application.openPage('/calendar');
  const entry = `[data-queue-entry="${visit.id}"]`;
  const member = `${entry} [data-family-member="502"]`;
  await page.waitForSelector(member);
  await page.locator(`${entry} button::-p-text(même matricule)`).click();
  // Only the visit from the app was linked. The telephoned one shows the daughter too, because it
  // leads to the same card.
  await page.waitForSelector(`[data-queue-entry="${phoned.id}"] [data-family-member="502"]`);

  // A stranger's card keeps its account until the user has agreed.
  await page.locator(`[data-queue-entry="${other.id}"] button::-p-text(même matricule)`).click();
  await page.waitForSelector(`[data-queue-entry="${other.id}"] button::-p-text(Ouvrir le dossier)`);
  // Thill's card already belongs to the account of Jos, so choosing it for Léa brings a warning.
  // After the cancel his link must be as before: the 2 is the id of his row in `patients`, which
  // the queries below use as well.
  await page.locator(`${member} button::-p-text(Chercher une fiche)`).click();
  await page.locator(`${member} input`).fill('Thill');
  await page.locator('[role=option]::-p-text(Thill)').click();
  await page.waitForSelector('[role=dialog] ::-p-text(Cette fiche est liée à un autre compte)');
  await page.locator('[role=dialog] button::-p-text(Annuler)').click();
  await page.waitForSelector('[role=dialog]', { hidden: true });
  expect(jos.cards).toEqual({ 1: 2 });

  // Only the service ties him to his card, which sends him nothing until somebody links them here too.
  const accountOfJos = () =>
    inDatabase(
      application.data,
      '90000001',
      (db) => db.value`SELECT backend_patient_id FROM patients WHERE id = 2`,
    );
  inDatabase(
    application.data,
    '90000001',
    (db) => db.run`UPDATE patients SET backend_patient_id = NULL WHERE id = 2`,
  );
  await page.reload();
  await page.locator(`[data-queue-entry="${other.id}"] button::-p-text(Lier à sa fiche)`).click();
  // The click returns before the link is written, hence the poll.
  await expect.poll(accountOfJos).toBe(jos.id);
  await page.waitForSelector('::-p-text(Son application ne reçoit pas)', { hidden: true });

  await page.locator(`${member} button::-p-text(Créer la fiche)`).click();
  await page.waitForSelector(`${member} button::-p-text(Ouvrir le dossier)`);
  // Élise was linked to a card that existed, number 1. Léa's is new, so its number isn't fixed
  // here.
  expect([elise.cards, lea.cards]).toEqual([{ 1: 1 }, { 1: expect.any(Number) }]);

  elise.phone = '691 222 333';
  // The change is empty and alters no field of the visit. After it, the new phone number must
  // appear without a reload.
  changeAppointment(backend, visit, {});
  await page.waitForSelector(`${entry} [data-app-data] ::-p-text(691 222 333)`);
  await page.locator(`${entry} [data-app-data] button`).click();
  await page.waitForSelector(`${entry} [data-app-data]`, { hidden: true });
  // What changed is her daughter's, or the account of another child leads to that card.
  lea.firstName = 'Marie';
  await page.reload();
  await page.waitForSelector(`${entry} [data-app-data] b::-p-text(Muller Marie)`);
  await page.locator(`${entry} [data-app-data] button`).click();
  await page.waitForSelector('[role=dialog] ::-p-text(deviendra)');
  // This only looks at the announced change of name and leaves it undone.
  await page.locator('[role=dialog] button::-p-text(Annuler)').click();
  await page.waitForSelector('[role=dialog]', { hidden: true });

  // 7,200,000 ms after noon is 14:00, clear of the visits above.
  const startAt = new Date(start + 7_200_000);
  const request = requestBooking(backend, doctor, elise, { person, startAt });
  await page.locator('[data-waiting-count="1"]').click();
  const relative = `[data-waiting-request="${request.id}"] [data-family-member="502"]`;
  // The request knows the daughter's card that was created from the calendar entry above.
  await page.waitForSelector(`${relative} ::-p-text(a une fiche)`);
});
