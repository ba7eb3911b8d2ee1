/*
 * Checks what stays and what is hidden when several users take turns in one window: the page each
 * one left, the browser's history and an unfinished mail. Two doctors' accounts are prepared, the
 * first with two users and the second with one, and the tests go through signing in and out as a
 * user does. They share one page, so each test has to leave it where an account can be chosen.
 */
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { closeAllDatabases, openDoctorDatabase } from '#backend/db/doctor-databases.ts';
import { makeVerifier, newMethod } from '#backend/users/passwords.ts';
import { type Application, addDoctor, startApplication } from './application.ts';
import { addPractice } from './practice.ts';

/* Several people work at one window, one after the other. */

let application: Application;
let page: Page;

beforeAll(async () => {
  const method = newMethod();
  // The passwords are the lower-case names themselves. The database gets the verifiers made from
  // them, while openAccount types the plain words.
  const [anna, lea, marc] = await Promise.all(
    ['anna', 'lea', 'marc'].map((each) => makeVerifier(each, method)),
  );
  application = await startApplication((data) => {
    addPractice(data);
    addDoctor(data, '90000034', 'Dr Marc Klein');
    // Anna and Léa belong to the same doctor, so the password alone decides which of them signs
    // in.
    const people = { 90000001: { Anna: anna, Léa: lea }, 90000034: { Marc: marc } };
    for (const [doctor, users] of Object.entries(people)) {
      const db = openDoctorDatabase(doctor, join(data, 'multi-corvan-tide', doctor));
      for (const [name, password] of Object.entries(users))
        db.run`INSERT INTO users (password, name, is_admin, denied_permissions) VALUES (${password}, ${name}, 1, '[]')`;
      // It can't be read, which is enough to write.
      db.run`INSERT INTO email_accounts (email, provider) VALUES (${`${doctor}@example.org`}, 'imap')`;
    }
    // The connections opened for the preparation are closed before the application goes to work on
    // the same files.
    closeAllDatabases();
  });
  page = await application.open();
});
afterAll(() => application.stop());

async function openAccount(password: string, doctor = 'Dr Anna Weber'): Promise<void> {
  await page.locator(`main button ::-p-text(${doctor})`).click();
  await page.waitForSelector('input[type=password]:focus');
  await page.keyboard.type(`${password}\n`);
  // The link to /leave is the sign that the account is open, so callers can go on at once.
  await page.waitForSelector('nav a[href="/leave"]');
}

async function signOut(name: string): Promise<void> {
  await page.locator(`header button ::-p-text(${name})`).click();
  // The wait for the navigation starts together with the click; begun afterwards, it could miss a
  // quick one.
  await Promise.all([
    page.waitForNavigation({ waitUntil: 'networkidle0' }),
    page.locator('[role=menuitem] ::-p-text(Se déconnecter)').click(),
  ]);
}

const isOnMainPage = () => page.waitForFunction(() => location.pathname === '/patients/patient-search');
/**
 * The text is handed over as an argument because the function runs in the page and can't see
 * variables out here. Without a text area the result is undefined, and the wait goes on.
 */
const isWriting = (text: string) =>
  page.waitForFunction((text) => document.querySelector('textarea')?.value.includes(text), {}, text);

test('whoever comes back finds his page, and somebody else the main page, also on the way back', async () => {
  await openAccount('anna');
  await page.locator('main input').fill('thill');
  await page.waitForSelector('[role=option] ::-p-text(Thill)');
  await page.keyboard.press('Enter');
  await page.waitForSelector('[data-patient-header] ::-p-text(Thill)');
  await signOut('Anna');
  await openAccount('anna');
  await page.waitForSelector('[data-patient-header] ::-p-text(Thill)');
  // Anna leaves the patient before signing out, but his record remains in the window's history.
  await page.locator('nav a[href="/misc"]').click();
  await page.waitForSelector('[data-patient-header]', { hidden: true });
  await signOut('Anna');
  await openAccount('lea');
  await isOnMainPage();
  // The step back leads towards Anna's pages, and Léa must end up on the main page instead of
  // Thill's record.
  await page.goBack();
  await isOnMainPage();
  expect(await page.$('[data-patient-header]')).toBeNull();
  await signOut('Léa');
});

test('a mail that is begun on the practice’s pages waits for its author, whoever opens an account meanwhile', async () => {
  await openAccount('anna');
  // Leaving by this link is not signing out: the practice's pages open while the draft is still
  // unsent.
  await page.locator('nav a[href="/leave"]').click();
  await page.locator('nav a[href="/practice/mail"]').click();
  await page.locator('main button ::-p-text(Nouveau message)').click();
  await page.locator('main textarea').fill('Entre nous');
  await page.locator('nav a[href="/"]').click();
  await openAccount('marc', 'Dr Marc Klein');
  await page.locator('nav a[href="/leave"]').click();
  await page.locator('nav a[href="/practice/mail"]').click();
  // Marc sees the invitation to choose a message, and not what Anna has begun.
  await page.waitForSelector('main ::-p-text(Choisissez un message)');
  // The page before isn't the one that closes an account.
  await page.locator('nav a[href="/"]').click();
  // No password is typed this time, since Marc's account is still open.
  await page.locator('main button ::-p-text(Dr Marc Klein)').click();
  await page.waitForSelector('nav a[href="/leave"]');
  // Going back through the practice's pages must not close Marc's account: signOut needs his name
  // in the header.
  for (let times = 0; times < 3; times++) await page.goBack();
  await page.waitForNetworkIdle();
  // On a busy computer, the page may still be drawing.
  await page.waitForSelector('nav a[href="/leave"]');
  await signOut('Marc');
  await page.locator('nav a[href="/"]').click();
  await openAccount('anna');
  await page.locator('nav a[href="/leave"]').click();
  await page.locator('nav a[href="/practice/mail"]').click();
  // The draft has to outlast Marc's turn and his signing out, and be there for Anna again.
  await isWriting('Entre nous');
});
