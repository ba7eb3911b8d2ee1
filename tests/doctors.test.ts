/*
 * Takes one practice server, and later a second workstation, through the browser from the first
 * doctor to archiving one. The tests lean on each other in the order written: the first creates
 * doctors Weber and Klein, the second adds the people with their passwords, the third signs in
 * elsewhere with one of those passwords, and the last uses both machines. The shared page keeps
 * its place and its session from one test to the next, so a test run alone finds nothing to work
 * on.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ElementHandle, Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { writeJson } from '#backend/core/files/files.ts';
import { testPkcs12 } from '#backend/doctors/testing.ts';
import { type Application, startApplication } from './application.ts';

let server: Application;
let workstation: Application | undefined;
let page: Page;
beforeAll(async () => {
  server = await startApplication((data) => {
    // Each setting lives in a file that repeats its name as the key: isServer.json holds {
    // "isServer": true }.
    for (const [name, value] of Object.entries({
      lang: 'fr',
      isClient: false,
      isMulti: true,
      isServer: true,
    }))
      writeJson(join(data, `${name}.json`), { [name]: value });
  });
  page = await server.open();
});
afterAll(async () => {
  // The workstation starts in the third test, so there may be none to stop if the run breaks off
  // earlier.
  await workstation?.stop();
  await server.stop();
});

/**
 * The path is resolved against the page's present address, so the same helper serves the server's
 * page and the workstation's, whatever their ports.
 */
const go = (on: Page, path: string) => on.goto(new URL(path, on.url()).href, { waitUntil: 'networkidle0' });
/**
 * A part of the button's text is enough to match.
 */
const press = (on: Page, name: string) => on.locator(`button ::-p-text(${name})`).click();
const fill = (on: Page, label: string, text: string) => on.locator(`::-p-aria(${label})`).fill(text);
const sees = (on: Page, text: string) => on.waitForSelector(`::-p-text(${text})`, { visible: true });

/**
 * Uses no selectors: the first text goes where the focus already is and Tab leads to the next
 * field, so the arguments must follow the order of the form.
 */
async function type(...fields: string[]): Promise<void> {
  for (const text of fields) {
    await page.keyboard.type(text);
    await page.keyboard.press('Tab');
  }
}

/**
 * Makes a certificate whose subject names the holder, and hands it to the file field of the page
 * that is open. Each call overwrites the same doctor.p12. Enter in the password field submits.
 */
async function giveCertificate(holder: string): Promise<void> {
  const file = join(server.data, 'doctor.p12');
  writeFileSync(file, testPkcs12({ subject: `/CN=${holder}` }).file);
  const field = (await page.waitForSelector('input[type=file]')) as ElementHandle<HTMLInputElement>;
  await field.uploadFile(file);
  await fill(page, 'Mot de passe du fichier', 'secret');
  await page.keyboard.press('Enter');
}

test('a new practice adds its doctors by keyboard, each with his certificate', async () => {
  await page.keyboard.press('Enter');
  await page.waitForSelector('::-p-aria(Code prestataire)');
  await type('90000034', 'Dr', 'Anna', 'Weber');
  // Typed without accents, the text must still find the accented speciality. The option has to be
  // there before Enter, or there is nothing to choose yet.
  await page.keyboard.type('medecine gen');
  await page.waitForSelector('[role=option] ::-p-text(Médecine générale)');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  // The address is starred: the form leads to its first empty field.
  await page.waitForSelector('[data-missing] input:focus');
  // Postal code, town and street are the three; the next line fills them in that order, and the
  // count must fall to 0.
  expect(await page.$$('[data-missing]')).toHaveLength(3);
  await type('1611', 'Luxembourg', 'rue de la Gare');
  expect(await page.$$('[data-missing]')).toHaveLength(0);
  await page.keyboard.press('Enter');
  await page.waitForSelector('nav ::-p-text(Weber)');
  await page.waitForSelector('h1 ::-p-text(Patients)');
  await go(page, '/settings/add-doctor-key');
  // A certificate in another name isn't taken silently. The page names its holder, Escape declines
  // it, and the same page then accepts the right one.
  await giveCertificate('Marc Klein');
  await sees(page, 'Un certificat au nom de Marc Klein');
  await page.keyboard.press('Escape');
  await giveCertificate('Anna Weber');
  await page.waitForSelector('h1 ::-p-text(Patients)');

  await go(page, '/settings/add-doctor-step3');
  await type('90000131', 'Dr', 'Marc');
  // Several specialities are called so: none of them may be missing on his papers without a word.
  await type('Klein', 'cardio');
  await sees(page, 'Plusieurs possibles');
  // Three presses with three effects: the first marks Cardiologie in the list, the second takes
  // it, and the third leads on to the address, where the typing continues. The waits between them
  // keep a press from landing in the step before.
  await page.keyboard.press('Enter');
  await page.waitForSelector('[data-combobox-selected] ::-p-text(Cardiologie)');
  await page.keyboard.press('Enter');
  await page.waitForSelector('input[value="Cardiologie"]:not(:focus)');
  await page.keyboard.press('Enter');
  await type('4010', 'Esch-sur-Alzette', 'rue Basse');
  await page.keyboard.press('Enter');
  await page.waitForSelector('nav ::-p-text(Klein)');
  await giveCertificate('Marc Klein');
  await sees(page, 'L’adresse de l’assistance n’est pas réglée');
  await page.locator('a ::-p-text(Terminer)').click();
  await page.waitForSelector('h1 ::-p-text(Patients)');
});

test('each person signs in by a password of his own, and is let do what he may', async () => {
  // The boxes of the denied rights are clicked to take them away, so a new person starts with
  // them. The wait for the name in the table keeps the next call from starting while this one is
  // being saved.
  const add = async (name: string, password: string, denied: string[] = []) => {
    await press(page, 'Ajouter une personne');
    await fill(page, 'Nom', name);
    await fill(page, 'Mot de passe', password);
    for (const right of denied) await page.locator(`::-p-aria(${right})`).click();
    await page.keyboard.press('Enter');
    await page.waitForSelector(`table ::-p-text(${name})`);
  };
  await go(page, '/practice/users');
  await add('Anna Weber', 'anna');
  await add('Léa Thill', 'léa', ['Supprimer des factures', 'Changer les réglages']);
  await add('Max Roth', 'max');

  // Nobody has typed a password to sign in yet, but the session already runs under Anna Weber, the
  // first person added. Her menu ends it.
  await press(page, 'Anna Weber');
  await page.locator('[role=menuitem] ::-p-text(Se déconnecter)').click();
  await page.locator('nav a[href="/"]').click();
  await press(page, 'Dr Anna Weber');
  // The form asks for no name: the password tells who has come. With "léa" the records are Dr
  // Weber's, but the rights are those of Léa Thill.
  await fill(page, 'Votre mot de passe', 'faux');
  await page.keyboard.press('Enter');
  await sees(page, 'Ce mot de passe n’est pas reconnu.');
  await fill(page, 'Votre mot de passe', 'léa');
  await page.keyboard.press('Enter');
  await page.waitForSelector('nav ::-p-text(Weber)');
  // The denied page is tried by its address as well as looked for in the menu, since hiding the
  // link alone would leave the address open.
  await go(page, '/settings/update-doctor');
  await sees(page, 'Vous n’avez pas le droit d’ouvrir cette page.');
  const listed = await page.$$eval('main nav a', (links) => links.map(({ pathname }) => pathname));
  expect(listed).toContain('/settings/interface');
  expect(listed).not.toContain('/settings/update-doctor');
});

test('from another workstation the same holds, and guessing makes it wait', async () => {
  // Read only now, because the entries of both doctors exist once the first test has added them.
  const ports = Object.values(
    JSON.parse(readFileSync(join(server.data, 'multiPorts.json'), 'utf8')) as Record<
      string,
      { host?: string; port: number; codePrestataire: string; serverToken: string }
    >,
  );
  workstation = await startApplication((data) => {
    const files: Record<string, object> = {
      'lang.json': { lang: 'fr' },
      'isClient.json': { isClient: true },
      'isMulti.json': { isMulti: true },
    };
    // A third doctor has a computer of his own, which is off.
    const roth = { host: '127.0.0.2', port: 1, codePrestataire: '90000228', serverToken: 'a-token' };
    for (const { host = '127.0.0.1', port, codePrestataire, serverToken } of [...ports, roth]) {
      const folder = `doctors/${codePrestataire}`;
      files[`${folder}/serverIpAndPort.json`] = { serverIpAndPort: `${host}:${port}` };
      files[`${folder}/clientToken.json`] = { clientToken: serverToken };
    }
    for (const [name, content] of Object.entries(files)) writeJson(join(data, name), content);
  });
  const there = await workstation.open();
  await press(there, 'Dr Anna Weber');
  // This password was set on the server's own page. Max was denied nothing, so he may save the
  // doctor's settings from here too.
  await fill(there, 'Votre mot de passe', 'max');
  await there.keyboard.press('Enter');
  await there.waitForSelector('nav ::-p-text(Weber)');
  await go(there, '/settings/update-doctor');
  await fill(there, 'Téléphone', '26 12 34');
  await press(there, 'Enregistrer');
  await sees(there, 'Fiche enregistrée.');
  await go(there, '/practice/users');
  await sees(there, '90000228 a son propre serveur et ses propres mots de passe.');

  await press(there, 'Max Roth');
  await there.locator('[role=menuitem] ::-p-text(Se déconnecter)').click();
  // Signed out, the tasks page offers a button to sign in.
  await there.locator('nav a[href="/practice/tasks"]').click();
  await there.waitForSelector('main button ::-p-text(S’identifier)');
  await there.locator('nav a[href="/"]').click();
  await press(there, 'Dr Anna Weber');
  // Counts from 0 to 10, so eleven wrong passwords. A refusal may show as an alert or under the
  // field, and either ends the wait.
  for (let guess = 0; guess <= 10; guess++) {
    await fill(there, 'Votre mot de passe', `guess ${guess}`);
    await there.keyboard.press('Enter');
    await there.waitForSelector('[role=dialog] [role=alert], [role=dialog] .mantine-InputWrapper-error');
  }
  await sees(there, 'Trop d’essais.');
});

test('an archived doctor stands apart, and comes back', async () => {
  // The page is still signed in as Léa from the second test.
  await press(page, 'Léa Thill');
  await page.locator('[role=menuitem] ::-p-text(Se déconnecter)').click();
  await press(page, 'Dr Marc Klein');
  // Anna's password opens Dr Klein as well: it belongs to the person, not to one doctor.
  await fill(page, 'Votre mot de passe', 'anna');
  await page.keyboard.press('Enter');
  await page.waitForSelector('nav ::-p-text(Klein)');
  await go(page, '/settings/update-doctor');
  await press(page, 'Archiver');
  // The button of the page and the one that confirms bear the same word, so this one is sought
  // inside the dialog.
  await page.locator('[role=dialog] button ::-p-text(Archiver)').click();
  await sees(page, 'Sortir des archives');
  // Whoever comes next reads his visits too.
  await go(page, '/practice/users');
  await press(page, 'Ajouter une personne');
  await sees(page, 'Dr Marc Klein · Archivé');
  // The values starting with 9 are the provider codes of the two doctors. Both boxes are ticked
  // for a new person, the archived doctor's included.
  expect(
    await page.$$eval('[role=dialog] [type=checkbox][value^="9"]', (boxes) =>
      boxes.map((box) => (box as HTMLInputElement).checked),
    ),
  ).toEqual([true, true]);
  await page.keyboard.press('Escape');
  const there = await workstation!.open();
  await press(there, 'Médecins archivés (1)');
  await there.locator('::-p-aria(Retirer Dr Marc Klein de ce poste)').click();
  await there.locator('[role=dialog] button ::-p-text(Retirer)').click();
  await there.waitForFunction(() => !document.body.textContent.includes('Marc Klein'));
  // A page in the background may get no animation frames, and locators wait for those before they
  // click.
  await page.bringToFront();
  await page.locator('nav a[href="/leave"]').click();
  // The server still lists him: taking him off the workstation concerned that computer alone.
  await press(page, 'Médecins archivés (1)');
  // No password is asked here, for /leave left the doctor without signing the person out.
  await press(page, 'Dr Marc Klein');
  await page.waitForSelector('nav ::-p-text(Klein)');
  await go(page, '/settings/update-doctor');
  await press(page, 'Sortir des archives');
  await sees(page, 'Dr Marc Klein est de retour.');
  // Only the warnings are checked. Cancelling keeps the doctor in the practice.
  await press(page, 'Retirer du cabinet');
  await sees(page, 'ne seront plus sauvegardées');
  await sees(page, 'ses rendez-vous à venir');
  await press(page, 'Annuler');
});
