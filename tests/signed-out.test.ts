/*
 * Checks what a window still shows or holds after its user signs out. One application and one page
 * serve the tests in order, and each takes over the signed-in state and the screen that the one
 * before has left. `signIn` and `signOut` go through the visible buttons, while `goTo` changes the
 * page without a reload, which keeps the window's memory and lets leftovers show.
 */
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { DoctorCode } from '#backend/core/data/doctor-code.ts';
import { closeAllDatabases, openDoctorDatabase } from '#backend/db/doctor-databases.ts';
import { makeVerifier, newMethod } from '#backend/users/passwords.ts';
import { features } from '#screens/features.ts';
import { pagesOf } from '#screens/shell/feature.ts';
import { type Application, startApplication } from './application.ts';
import { addPractice } from './practice.ts';

const doctor = DoctorCode.from('90000001');
let application: Application;
let page: Page;

beforeAll(async () => {
  // Made beforehand, because the callback below isn't asynchronous and can't wait for it.
  const anna = await makeVerifier('anna', newMethod());
  application = await startApplication((data) => {
    addPractice(data);
    const db = openDoctorDatabase(doctor, join(data, 'multi-corvan-tide', doctor));
    db.run`INSERT INTO users (password, name, is_admin, denied_permissions) VALUES (${anna}, 'Anna', 1, '[]')`;
    // The last statement pairs tasks and files without a condition, so that no id has to be known.
    db.script(`INSERT INTO tasks (uuid, title, created_at, change_no) VALUES ('t', 'Rappeler', '2026-12-01', 1);
      INSERT INTO files (name, type) VALUES ('lettre.pdf', 'pdf');
      INSERT INTO task_attachments (task_id, file_id) SELECT tasks.id, files.id FROM tasks, files;`);
    closeAllDatabases();
  });
  page = await application.open();
});
afterAll(() => application.stop());

/**
 * A path with a colon has a parameter and can't be opened as it stands, so it is left out.
 */
const paths = pagesOf(features)
  .map(({ path }) => path)
  .filter((path) => !path.includes(':'));
/**
 * Pages that declare data at their start must offer to sign in, and are checked more strictly
 * below.
 */
const hasData = pagesOf(features).flatMap(({ path, atStart }) => (atStart?.hasData ? path : []));
const patients = /Muller|Thill|Weyden|1985031512345/;
const textOf = () => page.evaluate(() => document.body.textContent);

async function signIn(): Promise<void> {
  await page.locator('main button ::-p-text(S’identifier)').click();
  await page.waitForSelector('input[type=password]:focus');
  await page.keyboard.type('anna\n');
  await page.waitForSelector('[role=dialog]', { hidden: true });
}

async function signOut(): Promise<void> {
  await page.locator('header button ::-p-text(Anna)').click();
  // The wait for the navigation begins before the click. In the other order the page could have
  // loaded already, and the wait would miss it.
  await Promise.all([
    page.waitForNavigation({ waitUntil: 'networkidle0' }),
    page.locator('[role=menuitem] ::-p-text(Se déconnecter)').click(),
  ]);
}

/** Goes there as a link does, so that whatever the window still holds could show. */
async function goTo(path: string): Promise<void> {
  await page.evaluate((path) => {
    history.pushState(null, '', path);
    // `pushState` alone fires no event, so the event is sent by hand for the router to notice the
    // new path.
    dispatchEvent(new PopStateEvent('popstate'));
  }, path);
  await page.waitForNetworkIdle();
}

test('signing out takes the patients off the open page, and no page shows them until somebody signs in', async () => {
  await goTo('/practice/patients');
  await signIn();
  await page.waitForSelector('main ::-p-text(Muller)');
  await signOut();
  await page.waitForSelector('main button ::-p-text(S’identifier)');
  for (const path of paths) {
    await goTo(path);
    // A soft expectation notes the failure and goes on, so one run names every page that shows a
    // patient.
    expect.soft(await textOf(), path).not.toMatch(patients);
    if (!hasData.includes(path)) continue;
    // A page with data must ask for a sign-in, and must not show its refused requests as an error.
    expect.soft(await page.$$('main [role=alert]'), path).toHaveLength(0);
    expect.soft(await page.$$('main button ::-p-text(S’identifier)'), path).toHaveLength(1);
  }
});

test('a file that was removed from a task is gone, however soon its user signs out', async () => {
  await goTo('/practice/tasks');
  await signIn();
  await page.locator('[data-task]').click();
  await page.locator('aside [aria-label="Retirer : lettre.pdf"]').click();
  await page.waitForSelector('::-p-text(Fichier retiré)');
  await signOut();
  await signIn();
  await page.locator('[data-task]').click();
  // The query below doesn't wait, and would find nothing in a panel that is still loading. This
  // text shows that the attachments' part is there.
  await page.waitForSelector('aside ::-p-text(Joindre un fichier)');
  expect(await page.$$('aside [aria-label^="Retirer"]')).toHaveLength(0);
});

test('the password that opened the practice’s agenda also opens an account, with the focus in its dialog', async () => {
  // The test before ends signed in, and this one needs the sign-in button.
  await signOut();
  await goTo('/calendar');
  await signIn();
  // The agenda's page doesn't ask for it again.
  await page.waitForSelector('main button ::-p-text(S’identifier)', { hidden: true });
  await signOut();
  await goTo('/');
  await page.locator('main button ::-p-text(Dr Anna Weber)').click();
  await page.waitForSelector('input[type=password]:focus');
  await page.keyboard.type('anna\n');
  // The account's navigation shows that the password was accepted. Once the network is quiet too,
  // a second request for it would be on the screen.
  await page.waitForSelector('nav a[href="/misc"]');
  await page.waitForNetworkIdle();
  expect(await page.$('[role=dialog]')).toBeNull();
});

test('signing out names what it would lose, also on a page that is out of sight', async () => {
  // Starts in the account that the test before has opened, where the search field is on the page.
  await page.locator('main input').fill('thill');
  await page.waitForSelector('[role=option] ::-p-text(Thill)');
  await page.keyboard.press('Enter');
  await page.locator('::-p-text(Nouvelle facture)').click();
  await page.waitForSelector('main table input:focus');
  // Unsaved input on the invoice is what signing out would lose.
  await page.keyboard.type('C1');
  await page.locator('nav a[href="/misc"]').click();
  // The invoice must be out of sight before the sign-out, so that the warning can't come from the
  // visible page.
  await page.waitForSelector('[data-patient-header]', { hidden: true });
  await page.locator('header button ::-p-text(Anna)').click();
  // `signOut` can't be used here, since it waits for a navigation, and the dialog comes first.
  await page.locator('[role=menuitem] ::-p-text(Se déconnecter)').click();
  await page.waitForSelector('[role=dialog] li ::-p-text(Thill)');
  await page.locator('[role=dialog] button ::-p-text(Quitter et abandonner)').click();
  await page.waitForSelector('main button ::-p-text(Dr Anna Weber)');
});
