/*
 * Takes scanned sheets through the whole application: from the scanner to a stored file, its
 * recognised text, the patient it belongs to, a task and the export. A shell script stands in for
 * the scanner helper and a local service for the text recognition, which gives the same answer for
 * whatever it is sent. The tests share one page and one database and build on each other: the
 * files they expect have the ids 1, 2 and 3 in the order of the tests, and the later scans use the
 * sheet loaded last.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { type StandIn, startStandIn } from '#stand-ins/harness.ts';
import { onlineBackend } from '#stand-ins/online/backend.ts';
import { type Application, startApplication } from './application.ts';
import { addPractice } from './practice.ts';

/**
 * Holds the helper script and the picture that it hands out as a sheet.
 */
const folder = mkdtempSync(join(tmpdir(), 'vuzo-scanner-'));
let service: StandIn;
let app: Application;
let db: Database;
let page: Page;
beforeAll(async () => {
  const answer = { body: 'Cher confrère', title: 'Avis du cardiologue', matricule: '1893120105732' };
  service = await startStandIn(onlineBackend({ ocr: { answer } }));
  process.env.VUZO_ONLINE_BACKEND = service.address;
  process.env.VUZO_SCANNER_HELPER = join(folder, 'helper');
  app = await startApplication(addPractice);
  db = new Database(join(app.data, 'multi-corvan-tide', '90000001', 'db.db'));
  // Gives patient 1 the matricule that the recognition answers with, so the text of a scan names
  // this patient. The agreement is marked as accepted as well.
  db.script(`UPDATE user_agreement SET accepted_at = datetime('now');
    UPDATE patients SET matricule = 1893120105732 WHERE id = 1`);
  page = await app.openPage('/notifications');
  // The sheet to scan is a screenshot of the application, which saves keeping a picture beside the
  // tests.
  await page.screenshot({ path: join(folder, 'sheet.jpeg') as `${string}.jpeg` });
});
afterAll(async () => {
  // If `beforeAll` failed halfway, some of these were never assigned; the optional calls let the
  // others still be closed and the folder be removed.
  db?.close();
  await Promise.all([app?.stop(), service?.close()]);
  rmSync(folder, { recursive: true });
});

const shows = (text: string, within = '') => page.waitForSelector(`${within} ::-p-text(${text})`);
const click = (selector: string) => page.locator(selector).click();
const press = (text: string) => click(`button:enabled ::-p-text(${text})`);
const go = (path: string) => page.goto(new URL(path, page.url()).href);

/** The next scan takes that many sheets, then ends with that exit code. */
function loadScanner(sheets: number, exitCode = 0): void {
  // Called with `list`, the script names one device and ends. Otherwise it copies the sheet to
  // numbered files after the prefix in its third argument and prints each path. With
  // `loadScanner(2, 1)` these end in `-1.jpg` and `-2.jpg`, and then the exit code 1 reports the
  // jam.
  const script = `#!/bin/sh
    [ "$1" = list ] && echo '[{"deviceId":"one","name":"Accueil"}]' && exit
    for n in $(seq 1 ${sheets}); do cp '${folder}/sheet.jpeg' "$3-$n.jpg"; echo "$3-$n.jpg"; done
    exit ${exitCode}`;
  writeFileSync(join(folder, 'helper'), script, { mode: 0o755 });
}

test('a scan survives an empty feeder and a jam, and its recognised text finds the patient', async () => {
  loadScanner(0);
  await press('Scanner un document');
  await shows('Le chargeur est vide');
  loadScanner(2, 1);
  await press('Réessayer');
  await shows('Le scan s’est interrompu');
  loadScanner(1);
  await press('Ajouter des pages');
  // The two sheets from before the jam were kept, so the single one added now is page 3.
  await shows('Page 3');
  // Enter doesn't save while the patient is still missing, and a name that wasn't chosen isn't dropped without a word.
  await page.focus('::-p-aria(Rechercher le patient)');
  await page.keyboard.press('Enter');
  await page.keyboard.type('thill');
  await click('[role=dialog] button:enabled ::-p-text(Enregistrer)');
  await shows('Choisissez dans la liste', '[role=dialog]');
  await page.focus('::-p-aria(Rechercher le patient)');
  // Escape discards the name that was typed but not chosen, and the scan can then be saved without
  // a patient.
  await page.keyboard.press('Escape');
  await click('[role=dialog] button:enabled ::-p-text(Enregistrer)');
  await page.waitForSelector('[role=dialog]', { hidden: true });
  // The pages may be cleared away slightly after the dialog has closed, so the folder is polled
  // instead of read once.
  await expect.poll(() => readdirSync(join(app.data, 'scanned-pages'))).toEqual([]);

  await click('[role=grid] button ::-p-text(PDF)');
  await page.waitForSelector('[aria-label="Page 1 sur 3"] canvas');
  await click('button[aria-label="Reconnaître le texte (OCR)"]');
  await page.waitForSelector('textarea[aria-label="Texte reconnu"]');
  await click('[role=dialog] button:enabled ::-p-text(Enregistrer)');
  await shows('Le texte reconnu est enregistré');
  // One row, not two: saving the recognised text completed the file stored above. Its patient
  // comes from the matricule in the answer.
  expect(db.all`SELECT patient_id, title, content, source FROM files`).toEqual([
    { patient_id: 1, title: 'Avis du cardiologue', content: 'Cher confrère', source: 'scan' },
  ]);
});

test('a scan from a record stays with its patient, whomever the text names', async () => {
  await go('/patients/patient-search');
  await page.waitForSelector('main input:focus');
  await page.keyboard.type('thill\n');
  await click('button[aria-label^="Autres façons"]');
  await click('[role=menuitem] ::-p-text(Scanner un document)');
  await press('Reconnaître le texte');
  await shows('Texte reconnu');
  await click('[role=dialog] button:enabled ::-p-text(Enregistrer)');
  await shows('Avis du cardiologue', 'ol[aria-label=Historique]');
  await shows('Le scan est enregistré.');
  // The recognised text still names patient 1, yet the file belongs to patient 2, from whose
  // record the scan was started.
  expect(db.get`SELECT patient_id, content FROM files WHERE id = 2`).toEqual({
    patient_id: 2,
    content: 'Cher confrère',
  });
});

test('a scan becomes a task, which proposes the patient whom its text names', async () => {
  await go('/tasks');
  await press('Scanner');
  await press('Créer la tâche');
  await click('[data-task] ::-p-text(Scan du)');
  await press('Lire le document');
  await click('button[aria-label="Reconnaître le texte (OCR)"]');
  // From a task the patient is merely proposed, and this click accepts the proposal.
  await press('C’est ce patient');
  await shows('Muller Élise', 'aside');
  expect(db.get`SELECT patient_id, content FROM files WHERE id = 3`).toEqual({
    patient_id: 1,
    content: 'Cher confrère',
  });
});

test('the export offers Word its texts only, and refuses to save a cover alone', async () => {
  await go('/settings/patients');
  await click('button[aria-label^="Actions pour"]');
  await click('[role=menuitem] ::-p-text(Export dossier)');
  await click('label ::-p-text(Word)');
  await shows('PDF uniquement');
  // While another name stands there, nobody's record leaves.
  await page.focus('::-p-aria(Sélectionner un patient)');
  await page.keyboard.type('thill');
  await page.waitForSelector('button:disabled ::-p-text(Exporter le dossier)');
  await press('Tout sélectionner');
  await shows('Choisissez dans la liste');
  await page.focus('::-p-aria(Sélectionner un patient)');
  await page.keyboard.press('Escape');
  await press('Tout désélectionner');
  await click('[role=group] label ::-p-text(Lettre)');
  await press('Exporter le dossier');
  await shows('Rien n’a été exporté');
});
