/*
 * Checks what two users of one practice get to see: an admin who is denied nothing, and a user who
 * is denied every permission in `allPermissions`. `beforeAll` writes both users and a port entry
 * into the data folder, and the tests then share that one application. Each sign-in goes through
 * `openAndSignIn` on a page opened for it, so the two users don't share a page.
 */
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { DoctorCode } from '#backend/core/data/doctor-code.ts';
import { writeJson } from '#backend/core/files/files.ts';
import { closeAllDatabases, openDoctorDatabase } from '#backend/db/doctor-databases.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import { makeVerifier, newMethod } from '#backend/users/passwords.ts';
import { allPermissions } from '#shared/permissions.ts';
import { type Application, startApplication } from './application.ts';
import { addPractice } from './practice.ts';

const doctor = DoctorCode.from('90000001');
let application: Application;
let port: number;

beforeAll(async () => {
  port = await freePort();
  const method = newMethod();
  // The callback below isn't async, so the verifiers are made before it. Both come from the same
  // method, and the passwords differ: `anna` for the admin, `lea` for the denied user.
  const [admin, denied] = [await makeVerifier('anna', method), await makeVerifier('lea', method)];
  application = await startApplication((data) => {
    addPractice(data);
    // The entry is keyed by its own port, the free one found above, which the first test expects
    // to read on the page once the switch is on.
    writeJson(join(data, 'multiPorts.json'), {
      [port]: { port, codePrestataire: doctor, serverToken: 's3cret' },
    });
    openDoctorDatabase(doctor, join(data, 'multi-corvan-tide', doctor)).run`
      INSERT INTO users (password, is_admin, denied_permissions)
      VALUES (${admin}, 1, '[]'), (${denied}, 0, ${JSON.stringify(allPermissions)})`;
    closeAllDatabases();
  });
});
afterAll(() => application.stop());

const see = (page: Page, text: string) => page.waitForSelector(`::-p-text(${text})`, { visible: true });
/**
 * Resolves the path against the address that the page already has, so a page has to be open first,
 * and waits until the network is quiet.
 */
const go = (page: Page, path: string) =>
  page.goto(new URL(path, page.url()).href, { waitUntil: 'networkidle0' });

/**
 * No user name is entered: the password alone decides which of the two users signs in, whichever
 * button led to the question.
 */
async function openAndSignIn(button: string, password: string): Promise<Page> {
  const page = await application.open();
  await page.locator(`button ::-p-text(${button})`).click();
  await page.locator('input[type=password]').fill(password);
  await page.keyboard.press('Enter');
  return page;
}

test('the start page asks for a password before it offers the server switch and the tokens', async () => {
  const denied = await openAndSignIn('Connecter un autre poste', 'lea');
  await see(denied, 'pas le droit');
  // `$` looks once and doesn't wait. The refusal has to be on the page first, or the switch could
  // be missing just because nothing was drawn yet.
  expect(await denied.$('[role=switch]')).toBe(null);

  const admin = await openAndSignIn('Connecter un autre poste', 'anna');
  await admin.locator('::-p-aria(Les autres postes du cabinet peuvent se connecter ici)').click();
  await see(admin, `Port ${port}`);
});

test('before a doctor is chosen, the practice’s types of documents lead back to the pages of the practice', async () => {
  const page = await openAndSignIn('Connecter un autre poste', 'anna');
  await page.waitForSelector('[role=switch]');
  await go(page, '/practice/file-labels');
  await see(page, 'Icône');
  await page.locator('div:has(> h1) > a').click();
  await see(page, 'Qui a accès, et à quoi');
  // There is only one doctor whose patients could be compared.
  expect(await page.$('::-p-text(Patients du cabinet)')).toBeNull();
});

test('a user who is denied everything finds a patient and bills her, and sees her card in place of her record', async () => {
  const page = await openAndSignIn('Dr Anna Weber', 'lea');
  await page.waitForSelector('nav');
  await go(page, '/patients/patient-search');
  await page.keyboard.type('mul');
  await see(page, 'Élise');
  await page.keyboard.press('Enter');
  await see(page, 'rue Haute');
  await page.waitForSelector('::-p-aria(Modifier la fiche)');
  // The link for editing the card has appeared by now, so a missing textarea means that the record
  // is withheld, and a missing alert that this isn't shown as an error.
  expect(await page.$('textarea, [role=alert]')).toBeNull();

  await page.locator('button ::-p-text(Nouvelle facture)').click();
  await page.waitForSelector('input:focus');
  await page.keyboard.type('c1');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Enter');
  await page.locator('button ::-p-text(Espèces)').click();
  await see(page, 'Imprimer');
});
