/*
 * Runs one server with the databases of two doctors, plus a workstation joined to the first
 * doctor's port, and checks in real browser pages what users learn of a colleague's notes on the
 * same patient. The setup gives the doctors different staff and notes, and the tests log in as
 * different users to compare screens and printed sheets. All tests share these processes,
 * databases and the printer, and they depend on their order. The first deletes the colleague's
 * treatment for Weber, so the later ones meet only his allergies there. The last lets the locum
 * work for him, which would spoil the tests above it.
 */
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { writeJson } from '#backend/core/files/files.ts';
import { closeAllDatabases, openDoctorDatabase } from '#backend/db/doctor-databases.ts';
import { passwordHeader } from '#backend/network/routes.ts';
import { writeCard } from '#backend/patients/cards/card.ts';
import { createChronicTreatmentList } from '#backend/record/fixed-data/chronic-lists.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import { makeVerifier, newMethod } from '#backend/users/passwords.ts';
import { classicTemplate } from '#shared/records/layout/templates.ts';
import { type Application, addDoctor, startApplication } from './application.ts';
import { served, startWorkstation } from './practice.ts';
import { testPrinter } from './printer.ts';

const printer = testPrinter();
const patient = { title: 'Madame', surname: 'Weber', name: 'Marie', matricule: '1893120105732' };
const other = { title: 'Monsieur', surname: 'Thill', name: 'Jos', matricule: '1962110710025' };
/**
 * Filled once in beforeAll and shared by the tests, so what one test changes in the databases
 * stays for the next.
 */
let server: Application;
let workstation: Application;
let colleague: { port: number; listId: number };

/** Dr Weber notes penicillin, Dr Muller sulfonamides and a treatment. Léa works for both, the locum for Dr Weber alone. */
beforeAll(async () => {
  // The verifiers are made up front because the add function below is synchronous. The same
  // strings go into both databases, so one password serves a person at either doctor.
  const method = newMethod();
  const [admin, lea, locum] = await Promise.all(
    ['admin', 'lea', 'locum'].map((password) => makeVerifier(password, method)),
  );
  // The first port belongs to Dr Weber, the second to Dr Muller. The entries of multiPorts.json
  // and the colleague's port rely on this order.
  const ports = [await freePort(), await freePort()] as const;
  server = await startApplication((data) => {
    const add = (
      code: string,
      [title, name, surname]: string[],
      people: (string | undefined)[],
      allergies: string,
    ) => {
      const doctor = addDoctor(data, code, `${title} ${name} ${surname}`);
      const db = openDoctorDatabase(doctor, join(data, 'multi-corvan-tide', doctor));
      db.run`INSERT INTO doctors (title, name, surname, health_id, code_prestataire, numeroRue, rue, codePostal, localite)
        VALUES (${title}, ${name}, ${surname}, 'H1', ${code}, '1', 'rue Haute', '1111', 'Luxembourg')`;
      // The first of the people becomes the administrator, so the admin's verifier has to lead the
      // list.
      for (const [index, password] of people.entries())
        db.run`INSERT INTO users (password, is_admin) VALUES (${password}, ${index === 0})`;
      const patientId = writeCard(db, null, patient);
      // Type 3 is also what the block put into the layout below shows, so the two numbers have to
      // stay equal.
      db.run`INSERT INTO fixed_data (patient_id, fixed_data_type_id, text) VALUES (${patientId}, 3, ${allergies})`;
      return { doctor, db, patientId };
    };
    const { db } = add(served.code, ['Dr', 'Anna', 'Weber'], [admin, lea, locum], 'Pénicilline');
    // The clone keeps the shared template untouched, as the next line overwrites an item of its
    // second column.
    const layout = structuredClone(classicTemplate.layout);
    layout.columns[1]!.items[0] = { component: 'otherFixedData', type: 3, height: 20, unit: '%' };
    db.run`UPDATE settings SET value = ${JSON.stringify(layout)} WHERE key = 'patientLayoutConfig'`;
    // At Dr Weber this patient has no number, while Dr Muller's card has it. Nothing links the two
    // until the last test fills it in.
    writeCard(db, null, { ...other, matricule: '' });
    const theirs = add('90000002', ['Dr', 'Jean', 'Muller'], [admin, lea], 'Sulfamides');
    const blocks = [{ line1: 'Xarelto 20 mg' }];
    createChronicTreatmentList(theirs, writeCard(theirs.db, null, other), { blocks });
    // The identifier is kept because the first test deletes this list through the colleague's own
    // port. The list made just above, for the other patient, stays for the last test.
    colleague = { port: ports[1], listId: createChronicTreatmentList(theirs, theirs.patientId, { blocks }) };
    closeAllDatabases();
    writeJson(join(data, 'isServer.json'), { isServer: true });
    // Both entries carry the same token, so it also opens the colleague's port in the first test.
    // With ports 5001 and 5002 the file has the keys 5001 for Dr Weber and 5002 for Dr Muller.
    const entries = [served.code, '90000002'].map((codePrestataire, index) => {
      const port = ports[index]!;
      return [port, { port, codePrestataire, serverToken: served.token }];
    });
    writeJson(join(data, 'multiPorts.json'), Object.fromEntries(entries));
  });
  workstation = await startWorkstation(ports[0]);
  printer.works();
});
afterAll(async () => {
  // The workstation goes first, while the server that it talks to still runs.
  await workstation.stop();
  await server.stop();
  printer.remove();
});

/**
 * Logs in at Dr Weber and opens the first match for a surname. Nobody clicks into the search
 * field, so this relies on the page focusing it by itself. The focused textarea at the end tells
 * that the record is open.
 */
async function openRecord(application: Application, password: string, name = 'weber'): Promise<Page> {
  const page = await application.open();
  await page.locator('main button ::-p-text(Dr Anna Weber)').click();
  await page.locator('input[type=password]').fill(password);
  await page.keyboard.press('Enter');
  // The link appears only after the login. Going to the search page earlier could cut the login
  // short.
  await page.waitForSelector('nav a[href="/misc"]');
  await page.goto(new URL('/patients/patient-search', page.url()).href, { waitUntil: 'networkidle0' });
  await page.keyboard.type(`${name}\n`);
  await page.waitForSelector('textarea:focus');
  return page;
}

/** The titles of the blocks that tell of other notes at Dr Muller. */
const blocksWithLine = (page: Page) =>
  page.$$eval('p', (all) =>
    all
      .filter(
        ({ textContent }) =>
          textContent === 'Autres notes chez Dr Jean Muller. Vous ne pouvez pas les ouvrir.',
      )
      .map((line) => line.closest('section')?.querySelector('h2, h3, label')?.textContent),
  );

// Léa has a login at both doctors, yet at the workstation she is expected to read the same lines
// as the locum. Both pages stay open throughout, so the second half also checks that they follow a
// deletion without a reload.
test('who can’t open the colleague’s record reads under which fields he notes more, as long as he does', async () => {
  const locum = await openRecord(server, 'locum');
  const page = await openRecord(workstation, 'lea');
  const fields = ['Allergies (confrères)', 'Traitements chroniques', 'Allergies'];
  // The comparison includes the order, which is that of the blocks in the document.
  for (const each of [locum, page]) await expect.poll(() => blocksWithLine(each)).toEqual(fields);

  await page.locator('[aria-label="Ajouter un médicament"]').fill('Aspirine');
  await page.keyboard.press('Enter');
  await page.locator('button ::-p-text(Vérifier avec VIDAL)').click();
  await page.waitForSelector('[role=dialog] ::-p-text(traitements chroniques chez les confrères)');

  const list = `chronic-treatment-lists/${colleague.listId}`;
  const headers = { authorization: served.token, 'x-user-password': passwordHeader('lea') };
  // The deletion bypasses both pages and goes straight to Dr Muller's port. A refusal wouldn't
  // throw here, but the poll below would then fail.
  await fetch(`http://127.0.0.1:${colleague.port}/api/${list}`, { method: 'DELETE', headers });
  for (const each of [locum, page])
    await expect.poll(() => blocksWithLine(each)).toEqual(['Allergies (confrères)', 'Allergies']);
});

test('who can open it reads his notes, which a letter takes along, and a prescription doesn’t', async () => {
  const page = await openRecord(server, 'lea');
  // The colleague's text has to be on screen first. On a page that is still loading, the check for
  // no lines would pass without proving anything.
  await page.waitForSelector('::-p-text(Sulfamides)');
  expect(await blocksWithLine(page)).toEqual([]);

  // Prints the same text as a prescription or as a letter and returns what reached the printer.
  // The placeholder in braces is replaced on the way, and the dialog has to be gone before the
  // sheets are read.
  async function print(isLetter: boolean): Promise<string> {
    await page.locator('[aria-label="Texte"]').click();
    await page.locator('[data-current] textarea[data-composer-focus]').fill('Allergies : {allergies}.');
    await page.locator('[aria-label="Imprimer"], button ::-p-text(Imprimer)').click();
    if (isLetter) await page.locator('[role=dialog] button ::-p-text(En faire une lettre)').click();
    if (isLetter) await page.waitForSelector('[aria-label="Ajouter un médecin"]');
    await page.locator('[role=dialog] button ::-p-text(Imprimer)').click();
    await page.waitForSelector('[role=dialog]', { hidden: true });
    return (await printer.sheets()).join(' ');
  }
  // The full stop right after the first allergy matters: it shows that nothing of the colleague's
  // was added in between.
  expect(await print(false)).toContain('Allergies : Pénicilline.');
  expect(await print(true)).toContain(
    'Allergies : Pénicilline Noté par un confrère du cabinet : Sulfamides.',
  );
});

test('a letter that tells the allergies says before it is printed which of them it lacks', async () => {
  const page = await openRecord(server, 'locum');
  const closed = '[role=dialog] ::-p-text(Autres notes chez Dr Jean Muller)';
  const unread = '[role=dialog] ::-p-text(les données fixes)';
  async function openLetter(text: string) {
    await page.locator('[aria-label="Texte"]').click();
    await page.locator('[data-current] textarea[data-composer-focus]').fill(text);
    await page.locator('[aria-label="Imprimer"], button ::-p-text(Imprimer)').click();
    await page.locator('[role=dialog] button ::-p-text(En faire une lettre)').click();
    await page.waitForSelector('[aria-label="Ajouter un médecin"]');
  }
  // A letter without the placeholder lacks no allergies, so it must not warn. This is the
  // counterpart of the letter below.
  await openLetter('Merci de votre aide.');
  expect(await page.$(closed)).toBeNull();
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=dialog]', { hidden: true });

  // Renaming the table from outside makes reading the fixed data fail while the server runs. The
  // letter then has two things to tell: the notes closed to the locum, and the data that couldn't
  // be read.
  const db = new Database(join(server.data, 'multi-corvan-tide', served.code, 'db.db'));
  db.script('ALTER TABLE fixed_data RENAME TO unreadable');
  await page.reload({ waitUntil: 'networkidle0' });
  await openLetter('Allergies : {allergies}.');
  await page.waitForSelector(closed);
  await page.waitForSelector(unread);
  // The name has to be back before the retry, which can only then succeed. The reading error must
  // go, and the print holds Dr Weber's allergies alone.
  db.script('ALTER TABLE unreadable RENAME TO fixed_data');
  db.close();
  await page.locator('[role=dialog] button ::-p-text(Réessayer)').click();
  await page.waitForSelector(unread, { hidden: true });
  await page.locator('[role=dialog] button ::-p-text(Imprimer)').click();
  await page.waitForSelector('[role=dialog]', { hidden: true });
  expect((await printer.sheets()).join(' ')).toContain('Allergies : Pénicilline.');
});

test('a number that is filled in beside the open record brings what is noted under it', async () => {
  const page = await openRecord(server, 'locum', 'thill');
  await page.locator('::-p-aria(Modifier la fiche)').click();
  await page.locator('[role=dialog] ::-p-aria([name="Matricule"][role="textbox"])').fill(other.matricule);
  await page.locator('[role=dialog] button ::-p-text(Enregistrer)').click();
  await page.locator('[role=dialog] button ::-p-text(Oui, la même)').click();
  // Only the treatment is expected, because Dr Muller noted allergies for the other patient alone.
  await expect.poll(() => blocksWithLine(page)).toEqual(['Traitements chroniques']);

  const admin = await openRecord(server, 'admin');
  await admin.goto(new URL('/practice/users', admin.url()).href);
  // The locum may work for the colleague too, and the open record shows his notes.
  await admin.locator('td input:not(:checked)').click();
  // The locum's page isn't reloaded. Once the lines are gone, the treatment itself has to be there
  // in their place.
  await expect.poll(() => blocksWithLine(page)).toEqual([]);
  expect(await page.$('::-p-text(Xarelto 20 mg)')).not.toBeNull();
});
