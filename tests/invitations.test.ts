import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { closeAllDatabases, ensureDoctorDatabase } from '#backend/db/doctor-databases.ts';
import { testMigrationContext } from '#backend/db/testing.ts';
import { writeCard } from '#backend/patients/cards/card.ts';
import { type StandIn, type StandInRequest, startStandIn } from '#stand-ins/harness.ts';
import { Backend, onlineBackend } from '#stand-ins/online/backend.ts';
import { inDatabase } from './agenda-practice.ts';
import { type Application, addDoctor, startApplication } from './application.ts';
import { goOnline } from './online-agenda.ts';

/**
 * The space in Anna's address keeps her out of the wave until it is corrected; the other two can
 * be invited at once.
 */
const cards = [
  { surname: 'Muster', name: 'Anna', matricule: '1985071412341', email: 'anna muster@exemple.lu' },
  { surname: 'Muster', name: 'Luc', matricule: '1986071412341', email: 'luc@exemple.lu' },
  { surname: 'Thill', name: 'Marc', matricule: '1987071412341', email: 'marc@exemple.lu' },
];

/** Only at the colleague's. */
const newcomer = { surname: 'Weis', name: 'Eva', matricule: '1988071412341', email: 'eva@exemple' };

const backend = new Backend();
let service: StandIn;
let app: Application;
let page: Page;
beforeAll(async () => {
  service = await startStandIn(onlineBackend(backend));
  vi.stubEnv('VUZO_ONLINE_BACKEND', service.address);
  app = await startApplication(async (data) => {
    // Anna is a patient of both doctors under one matricule, but without an address at the second.
    // The practice must count her as one person.
    const practice = [
      { name: 'Anna', surname: 'Weber', patients: cards },
      { name: 'Marc', surname: 'Thill', patients: [{ ...cards[0], email: '' }, newcomer] },
    ];
    // The order matters: index 1 becomes doctor 90000002 and goes online second, so the tests find
    // his key at backend.doctors[1].
    for (const [index, { name, surname, patients }] of practice.entries()) {
      const doctor = addDoctor(data, `9000000${index + 1}`, `Dr ${name} ${surname}`);
      const db = ensureDoctorDatabase(doctor, join(data, 'multi-corvan-tide', doctor), testMigrationContext);
      db.run`INSERT INTO doctors (title, name, surname, health_id, code_prestataire, email)
        VALUES ('Dr', ${name}, ${surname}, '', ${doctor}, 'cabinet@exemple.lu')`;
      // The order of the cards sets their ids. At the second doctor Anna gets 1 and Eva 2, the
      // patientId values used further down.
      for (const card of patients) writeCard(db, null, card);
      closeAllDatabases();
      await goOnline(data, backend, doctor);
    }
  });
  page = await app.openPage('/settings/invite-patients');
});
afterAll(async () => {
  // If the setup fails halfway, either may be undefined, and the question marks keep that first
  // error from being joined by another.
  await app?.stop();
  await service?.close();
});

/**
 * A button that is disabled for the moment is waited for, such as one that counts e-mails before
 * there are any to send.
 */
const press = (text: string) => page.locator(`button:enabled ::-p-text(${text})`).click();
const shows = (text: string) => page.waitForSelector(`::-p-text(${text})`);
const message = 'textarea::-p-aria(Texte)';

test('a corrected patient joins the wave, which is sent once, paused and resumed', async () => {
  await shows('L’adresse contient un espace');
  const field = await page.waitForSelector('tbody input');
  await field!.focus();
  await page.keyboard.press('End');
  for (const _ of 'muster@exemple.lu ') await page.keyboard.press('Backspace');
  await page.keyboard.type('@exemple.lu\n');
  await shows('Envoyer 3 e-mails');

  await page.locator(message).fill('Prenez rendez-vous en ligne.');
  // The first attempt fails at the service. The page must report it, keep the text and let the
  // same button send again.
  service.next('refuse');
  await press('Envoyer 3 e-mails');
  await page.waitForSelector('[role=alert]');
  expect(await page.$eval(message, (text) => (text as HTMLTextAreaElement).value)).toContain('en ligne');
  await press('Envoyer 3 e-mails');
  await shows('3 invités');

  await page.locator('[role=tab] ::-p-text(Campagnes)').click();
  await shows('En relecture');
  await page.locator('button[aria-label="Actualiser"]:enabled').click();
  await press('Mettre en pause');
  await shows('En pause');
  await press('Reprendre l’envoi');
  await shows('En cours d’envoi');
  // Two attempts were made, but the refused one must leave no campaign behind.
  expect(await page.$$('[data-campaign]')).toHaveLength(1);
});

/** The colleague sends a wave of his own, which the page hasn't read yet. */
async function inviteElsewhere(): Promise<void> {
  const wave = { channel: 'email', language: 'fr', messageTemplate: 'Bonjour', requestKey: 'elsewhere' };
  const sender = { emailSubject: 'Rendez-vous', emailReplyTo: 'cabinet@exemple.lu' };
  // Posted straight to the service with the colleague's key, so the application isn't told.
  // Patient 1 of his is Anna, whom the first doctor has invited already.
  const answer = await fetch(`${service.address}/patient-invites`, {
    method: 'POST',
    headers: { 'x-doctor-secret-pubkey': backend.doctors[1]!.secretPublicKey! },
    body: JSON.stringify({ ...wave, ...sender, invites: [{ patientId: 1, email: 'anna@exemple.lu' }] }),
  });
  expect(answer.status).toBe(200);
}

test('the practice invites each person once, whoever’s patient it is', async () => {
  await page.goto(new URL('/practice/invite-patients', page.url()).href);
  // Only Eva is left: Anna's second card, without an address, doesn't count as a person who was
  // never invited.
  await shows('3 invités · 1 jamais invité');
  // Her card is corrected elsewhere while this is typed, which stays.
  inDatabase(app.data, '90000002', (db) => db.run`UPDATE patients SET email = 'eva@' WHERE surname = 'Weis'`);
  await page.locator('tbody input').fill('eva@exemple.lu');
  // This Enter meets the card that has changed to "eva@" and shows that value instead of
  // overwriting it. The second Enter saves what was typed.
  await page.keyboard.press('Enter');
  await shows('Sur la fiche');
  await page.keyboard.press('Enter');
  await shows('Enregistré chez Dr Marc Thill');
  await page.locator('input[placeholder="Nom du cabinet"]').fill('Cabinet du Parc');
  await page.locator(message).fill('Nous vous attendons.');
  // Placed after the page has counted and before it sends, so its count is out of date. The first
  // press reports the other wave, and it takes a second one to invite Eva. The total is 4, not 5,
  // because Anna was invited twice.
  await inviteElsewhere();
  await press('Envoyer 1 e-mail');
  await shows('parties entre-temps');
  await press('Envoyer 1 e-mail');
  await shows('4 invités');
  const [{ headers, body }] = service.requests.filter(({ url }) => url.pathname.endsWith('/practice')) as [
    StandInRequest,
  ];
  // Eva is the colleague's patient, so his key must be the one that goes along, although the page
  // is open for the first doctor.
  expect(headers['x-practice-doctor-secret-pubkeys']).toBe(backend.doctors[1]!.secretPublicKey);
  expect(JSON.parse(String(body))).toMatchObject({
    senderName: 'Cabinet du Parc',
    invites: [{ patientId: 2, doctor: 1, email: 'eva@exemple.lu' }],
  });
});

test('the reminders keep a stored secret out of the window, and what is typed through a look at another tab', async () => {
  await page.goto(new URL('/settings/calendar-notification-settings', page.url()).href);
  // Nothing has been saved yet, and the doctor can choose already.
  await page.locator('label ::-p-text(Smstools)').click();
  await shows('Client secret');
  await page.locator('input[type=password]').fill('geheim');
  await page.locator('form input:not([type=password], [type=radio])').fill('AC1');
  await press('Enregistrer');
  // The placeholder tells that a secret is stored, in place of the secret itself.
  await page.waitForSelector('input[placeholder="Enregistré"]');
  expect(await page.content()).not.toContain('geheim');

  // The label names the present state, so a click on Désactivés turns the reminders on. Refused,
  // the switch must fall back to Désactivés.
  service.next('refuse');
  await page.locator('label ::-p-text(Désactivés)').click();
  await page.waitForSelector('[role=alert]');
  await shows('Désactivés');

  await page.locator('label ::-p-text(Désactivés)').click();
  const text = 'textarea::-p-aria(Texte ajouté aux rappels – Français)';
  await page.locator(text).fill('À bientôt');
  await page.locator('[role=tab]::-p-text(E-mails envoyés)').click();
  await page.locator('[role=tab]::-p-text(SMS)').click();
  await page.locator('label ::-p-text(Activés)').click();
  // Turning the reminders off hides the field, and turning them on again must bring it back with
  // its text.
  await page.waitForSelector(text, { hidden: true });
  await page.locator('label ::-p-text(Désactivés)').click();
  await page.waitForSelector(text, { visible: true });
  // Nothing has pressed Enregistrer since the text was typed, so it was kept by the page through
  // the other tab and the switch.
  expect(await page.$eval(text, (field) => (field as HTMLTextAreaElement).value)).toBe('À bientôt');
});
