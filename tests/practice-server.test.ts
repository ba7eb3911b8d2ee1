/*
 * Runs a practice server and a workstation connected to it, each with its own data folder, and
 * checks what passes between them. The first tests change a record on one side and wait for it on
 * the other. The later ones kill the server or connect the workstation elsewhere, and follow typed
 * text until it is back in its record, or check that it reached no other practice. The shared pair
 * is used in the written order, and the test that moves the workstation to another server comes
 * after those that need the two connected.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { writeJson } from '#backend/core/files/files.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import { inDatabase } from './agenda-practice.ts';
import { type Application, addDoctor, startApplication } from './application.ts';
import { served, startServer, startWorkstation } from './practice.ts';

let server: Application;
let workstation: Application;

beforeAll(async () => {
  const port = await freePort();
  server = await startServer(port);
  workstation = await startWorkstation(port);
});
afterAll(async () => {
  // Either may be undefined when beforeAll failed halfway. The workstation stops first, while its
  // server is still there.
  await workstation?.stop();
  await server?.stop();
});

const shownName = (page: Page) => page.locator('::-p-aria(Nom affiché)');
const railSays = (page: Page, name: string) =>
  page.waitForSelector(`nav ::-p-text(${name})`, { visible: true });

test('a change on one computer shows on the other at once', async () => {
  const pages = [
    await server.openPage('/settings/interface'),
    await workstation.openPage('/settings/interface'),
  ] as const;
  const delays: number[] = [];
  for (let turn = 0; turn < 5; turn++) {
    // The sides take turns: on even turns the workstation writes and the server reads, on odd
    // turns the other way round.
    const [writer, reader] = turn % 2 ? pages : pages.toReversed();
    // The wait starts before the name is typed, so the moment of its showing can't be missed.
    const shown = railSays(reader!, `Cabinet ${turn}`).then(() => performance.now());
    await shownName(writer!).fill(`Cabinet ${turn}`);
    // Leaving the field is what saves, so the clock is read just before the Tab.
    const saved = performance.now();
    await writer!.keyboard.press('Tab');
    delays.push((await shown) - saved);
  }
  // A fifth of a second on a free machine; this one is busy with other work.
  expect(Math.min(...delays)).toBeLessThan(1000);
});

test('a form that is opened again begins with what another computer has changed since', async () => {
  const here = await server.openPage('/settings/update-doctor');
  const there = await workstation.openPage('/settings/update-doctor');
  await there.waitForSelector('::-p-aria(Identifiant eSanté)');
  // The form is left before the other computer saves, so the change can't reach it while it is
  // open. It has to be there when the form is opened again.
  await there.locator('nav a[href="/misc"]').click();
  await there.waitForSelector('main a[href="/settings/update-doctor"]');
  await here.locator('::-p-aria(Identifiant eSanté)').fill('2612345');
  await here.keyboard.press('Enter');
  await here.waitForSelector('::-p-text(Fiche enregistrée.)');
  // Changes arrive in their order: once this one shows, the other is known there as well.
  await here.goto(new URL('/settings/interface', here.url()).href);
  await shownName(here).fill('Cabinet Weber');
  await here.keyboard.press('Tab');
  await railSays(there, 'Cabinet Weber');
  await there.locator('main a[href="/settings/update-doctor"]').click();
  const number = there
    .locator('::-p-aria(Identifiant eSanté)')
    .map((input) => (input as HTMLInputElement).value);
  expect(await number.wait()).toContain('2612345');
});

test('two people change the doctor’s record at once, and each keeps the other’s change', async () => {
  const here = await server.openPage('/settings/update-doctor');
  const there = await workstation.openPage('/settings/update-doctor');
  // Compares the live value of the field, since text set by a script or typed doesn't show in the
  // HTML attribute.
  const shows = (page: Page, label: string, text: string) =>
    page
      .waitForSelector(`::-p-aria(${label})`)
      .then((field) =>
        page.waitForFunction(
          (input, wanted) => (input as HTMLInputElement).value === wanted,
          {},
          field,
          text,
        ),
      );
  // Typed and not yet saved when the other side saves its fax number. The fax must arrive in this
  // open form without wiping the phone, and saving then must not send the old fax back.
  await there.locator('::-p-aria(Téléphone)').fill('26 00 00 01, 26 11');
  await here.locator('::-p-aria(Fax)').fill('26 22');
  await here.keyboard.press('Enter');
  await shows(there, 'Fax', '26 22');
  await there.keyboard.press('Enter');
  await shows(here, 'Téléphone', '26 00 00 01, 26 11');
  await shows(here, 'Fax', '26 22');
});

test('when the server is killed, the workstation says so, keeps what was typed and goes on', async () => {
  const openRecord = async (application: Application) => {
    const page = await application.openPage('/patients/patient-search');
    await page.waitForSelector('main input:focus');
    await page.keyboard.type('thill\n');
    await page.waitForSelector('textarea:focus');
    return page;
  };
  // The whole text has to match, so a lost or doubled piece fails the test too.
  const says = (page: Page, text: string) =>
    page.waitForFunction(
      (text) => [...document.querySelectorAll('textarea')].some(({ value }) => value === text),
      {},
      text,
    );
  const isLost = (page: Page) =>
    page.waitForSelector('[role=dialog] :focus ::-p-text(Le serveur du cabinet ne répond pas.)');
  const page = await openRecord(workstation);
  await page.keyboard.type('Toux');
  // The first word is known to be stored before the server dies, which sets it apart from what is
  // typed afterwards.
  await page.waitForSelector('::-p-text(Brouillon conservé)');
  await server.kill();
  // Written straight into the server's database while nobody serves it, so no message announces
  // it. The workstation has to pick up the new name by itself once the server is back.
  inDatabase(server.data, served.code, (db) => db.run`UPDATE doctors SET surname = 'Weber-Thill'`);
  await page.keyboard.type(' grasse');
  await isLost(page);
  // Somebody who doesn't look up types on.
  await page.keyboard.type(' depuis hier');
  await server.start();
  await page.waitForSelector('[role=dialog]', { hidden: true });
  await says(page, 'Toux grasse depuis hier');
  // So does what the workstation itself keeps of the doctor.
  const name = join(workstation.data, 'doctors', served.code, 'name');
  // The copy of the name is a file that is written at some moment after the reconnection, hence
  // the polling.
  await expect.poll(() => readFileSync(name, 'utf8')).toContain('Weber-Thill');

  await page.waitForSelector('::-p-text(Brouillon conservé)');
  await server.kill();
  // Arrives as one input without key presses, unlike the typing above.
  await page.keyboard.sendCharacter(', fatigue');
  await isLost(page);
  await page.keyboard.type(' le soir');
  // The reload comes while the server is still away, so the text must have been kept on the
  // workstation's side to survive it.
  await page.reload();
  await server.start();
  await says(page, 'Toux grasse depuis hier, fatigue le soir');
  await page.waitForSelector('::-p-text(Brouillon conservé)');
  // Read on the server's own page, which shows that the text has reached the server.
  await says(await openRecord(server), 'Toux grasse depuis hier, fatigue le soir');
});

/** Another practice, in which this doctor has the same code, and other patients have the same numbers. */
async function startOtherPractice(port: number): Promise<Application> {
  const other = await startApplication((data) => {
    addDoctor(data);
    // Weiss becomes patient 1 in an empty table, a number that patients of the first practice have
    // too. A draft filed by number alone would land with him.
    inDatabase(
      data,
      served.code,
      (db) => db.run`INSERT INTO patients (title, surname, name, matricule, address) VALUES
          ('', 'Weiss', 'Otto', 1970010112345, ''),
        ('', 'Schwarz', 'Karl', 1971010112345, '')`,
    );
    writeJson(join(data, 'isServer.json'), { isServer: true });
    // Doctor's code and token are the same as at the first server, so neither tells the two
    // practices apart.
    const entry = { port, codePrestataire: served.code, serverToken: served.token };
    writeJson(join(data, 'multiPorts.json'), { [port]: entry });
  });
  // Registers the stop with the running test, so this can be called only from within one.
  onTestFinished(() => other.stop());
  return other;
}

async function connect(page: Page, port: number): Promise<void> {
  await page.locator('button ::-p-text(Saisir l’adresse)').click();
  await page.locator('::-p-aria(Nom du médecin)').fill('Dr Weber');
  await page.locator('::-p-aria(Adresse du serveur)').fill('127.0.0.1');
  await page.locator('::-p-aria(Port)').fill(String(port));
  await page.locator('::-p-aria(Mot de passe du serveur)').fill(served.token);
  await page.keyboard.press('Enter');
  await page.waitForSelector('nav a[href="/misc"]');
}

test('what was typed before a change of server reaches no stranger’s record at the new one', async () => {
  const port = await freePort();
  const other = await startOtherPractice(port);
  const page = await workstation.openPage('/patients/patient-search');
  await page.waitForSelector('main input:focus');
  await page.keyboard.type('muller\n');
  await page.waitForSelector('textarea:focus');
  await page.keyboard.type('Toux');
  await page.waitForSelector('::-p-text(Brouillon conservé)');

  // A second window moves the workstation to the other server, while the first still shows a
  // record of the old one.
  const second = await workstation.open();
  await connect(second, port);

  await page.bringToFront();
  await page.locator('textarea::-p-aria(Motif de la consultation)').click();
  await page.keyboard.type(' grasse');
  // The text typed after the change must be reported as not saved, since the server that knows
  // this patient is no longer connected.
  await page.waitForSelector('::-p-text(Brouillon non enregistré)');
  await page.locator('a[href="/leave"]').click();
  await page.locator('[role=dialog] button ::-p-text(Je sauvegarderai plus tard)').click();
  await page.waitForSelector('[role=dialog] ::-p-text(relié à un autre serveur)');
  await page.locator('[role=dialog] button ::-p-text(Fermer sans enregistrer)').click();
  await page.locator('main button ::-p-text(Weber)').click();
  await page.locator('nav ::-p-text(Patients)').click();
  await page.waitForSelector('main input:focus');
  await page.keyboard.type('weiss\n');
  await page.waitForSelector('[data-patient-header="1"] ::-p-text(Weiss)');
  await page.waitForSelector('textarea:focus');
  // Checked twice: the new server's database holds no draft at all, and the form of its patient 1
  // opens empty.
  expect(inDatabase(other.data, served.code, (db) => db.all`SELECT text FROM auto_savings`)).toEqual([]);
  expect(await page.$$eval('textarea', (fields) => fields.map(({ value }) => value).join(''))).toBe('');
});

test('a medicine that was typed while the server was away reaches no stranger at another practice', async () => {
  const [port, otherPort] = [await freePort(), await freePort()];
  // Weiss belongs to the practice where the medicine is typed. The second server has other
  // patients under the same doctor's code.
  const own = await startOtherPractice(port);
  const other = await startServer(otherPort);
  const station = await startWorkstation(port);
  onTestFinished(async () => {
    await station.stop();
    await other.stop();
  });
  const open = async (name: string) => {
    await page.locator('nav ::-p-text(Patients)').click();
    await page.waitForSelector('main input:focus');
    await page.keyboard.type(`${name}\n`);
    await page.waitForSelector('textarea:focus');
  };
  const page = await station.openPage('/', served.code);
  await open('weiss');
  await page.locator('[aria-label="Ajouter un médicament"]').click();
  // The dialog for the medicine is already open when the server dies, so the name is typed with
  // nobody to save it.
  await own.kill();
  await page.keyboard.type('Warfarine 5 mg');
  await page.locator('[role=dialog] a[href="/leave"]').click();
  await page.locator('[role=dialog] button ::-p-text(Quitter)').click();
  await connect(page, otherPort);
  // Opening a record at the second practice gives the kept text its chance to be sent there,
  // before the drafts are counted.
  await open('muller');
  const drafts = ({ data }: Application) =>
    inDatabase(data, served.code, (db) => db.all`SELECT patient_id, text FROM auto_savings`);
  expect(drafts(other)).toEqual([]);

  // The text must be neither sent astray nor dropped: back at its own server, it shows again in
  // the record of Weiss.
  await own.start();
  await page.locator('a[href="/leave"]').click();
  await connect(page, port);
  await open('weiss');
  await page.waitForFunction(() =>
    [...document.querySelectorAll('input, textarea')].some(
      (field) => (field as HTMLInputElement).value === 'Warfarine 5 mg',
    ),
  );
});
