import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { KeyInput, Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { type StandIn, startStandIn } from '#stand-ins/harness.ts';
import { fileHost } from '#stand-ins/maker.ts';
import { type Application, startApplication } from './application.ts';
import { addPractice } from './practice.ts';
import { testPrinter } from './printer.ts';

const printer = testPrinter();
let directory: StandIn;
let application: Application;
let page: Page;

/**
 * Opens a connection of its own beside the application's and closes it even if the callback
 * throws. The callback must be synchronous: whatever it did after an await would meet a closed
 * database.
 */
function inDatabase<Result>(data: string, use: (db: Database) => Result): Result {
  const db = new Database(join(data, 'multi-corvan-tide', '90000001', 'db.db'));
  try {
    return use(db);
  } finally {
    db.close();
  }
}

beforeAll(async () => {
  // The letter test finds this doctor by typing the start of the speciality, and expects name,
  // street and postcode in the printed address.
  const cardiologist = {
    id: 7,
    t: 'Dr',
    n: 'Livia',
    s: 'Exemple',
    sp: ['Cardiologie'],
    h_num: '3',
    st: 'rue Neuve',
    p: '1111',
    c: 'Luxembourg',
  };
  directory = await startStandIn(fileHost({ 'doctors.json': [cardiologist], 'cnsIndexes.json': [] }));
  vi.stubEnv('VUZO_FILE_HOST', directory.address);
  // The letter written later is far longer than these 60 characters, and its test waits for the
  // link to read on.
  const actions = {
    version: 2,
    showInMenu: ['letter', 'addPrescriptionTemplate', 'analysesPicker'],
    showInPanel: ['analyses', 'text'],
    letterPreviewChars: 60,
  };
  application = await startApplication((data) => {
    // This comes before the insert, which needs the practice's settings table to exist.
    addPractice(data);
    inDatabase(
      data,
      (db) => db.run`INSERT OR REPLACE INTO settings (key, value) VALUES
      ('patientHistoryActionsConfig', ${JSON.stringify(actions)}), ('patientHeaderDisplay', '{"showPrintButton":true}')`,
    );
  });
  printer.works();
  page = await application.openPage('/patients/patient-search');
  // A browser dialog blocks the page until it is answered. Accepting it lets the reload and the
  // change of address below go on when text is unsaved.
  page.on('dialog', (leave) => leave.accept());
  await page.keyboard.type('thill\n');
  await page.waitForSelector('textarea:focus');
  await page.waitForSelector(newAnalysis);
});
afterAll(async () => {
  // The application stops before the file host that it was pointed to.
  await application.stop();
  await directory.close();
  printer.remove();
});

/**
 * The hook above already uses this constant. That works because hooks run after the whole module
 * has been evaluated.
 */
const newAnalysis = '[aria-label="Ajouter une analyse"]';
const history = 'ol[aria-label=Historique]';
/**
 * The keys go one after another to whatever has the focus, so callers must first wait for the
 * right element to have it.
 */
const press = async (...keys: KeyInput[]) => {
  for (const key of keys) await page.keyboard.press(key);
};
async function withControl(key: KeyInput) {
  await page.keyboard.down('Control');
  await press(key);
  await page.keyboard.up('Control');
}
/**
 * Waiting for a hidden element also succeeds at once if there is none, so this is useful only
 * after a dialog has been seen.
 */
const dialogIsClosed = () => page.waitForSelector('[role=dialog]', { hidden: true });
const printButtonHasFocus = () =>
  page.waitForFunction(
    () => document.querySelector('[role=dialog] button:focus')?.textContent === 'Imprimer',
  );
/**
 * Expects the print dialog to be open or opening, and doesn't open it. Enter goes to the focused
 * button, so waiting for that focus keeps the key from landing elsewhere. The sheets are read once
 * the dialog has closed.
 */
async function print(): Promise<string[]> {
  await printButtonHasFocus();
  await press('Enter');
  await dialogIsClosed();
  return printer.sheets();
}
/**
 * Reads the focused entry again before each step down, for at most five steps. If the entry isn't
 * reached, Enter still chooses the focused one, and the test fails at its next wait.
 */
async function fromActions(entry: string) {
  await press('F3');
  await page.waitForSelector('[role=menuitem]:focus');
  const focused = () => page.evaluate(() => document.activeElement?.textContent);
  for (let step = 0; step < 5 && (await focused()) !== entry; step++) await press('ArrowDown');
  await press('Enter');
}
/**
 * Gives up silently after 40 steps, so a missing element shows only in what the caller does next.
 */
async function tabTo(selector: string) {
  for (let step = 0; step < 40 && !(await page.$(`${selector}:focus`)); step++) await press('Tab');
}
async function fromRowMenu(entry: string) {
  // The locator takes the first match, which is the topmost row that has a menu.
  await page.locator(`${history} li button[aria-haspopup]`).click();
  await page.locator(`[role=menuitem] ::-p-text(${entry})`).click();
}
async function addAnalysis(typed: string, found: string) {
  await page.keyboard.type(typed);
  // Enter takes the highlighted suggestion, so it must wait until the expected one is highlighted.
  await page.waitForSelector(`[data-combobox-selected]::-p-text(${found})`);
  await press('Enter');
}

test('a lab request is kept as a template, printed from it, and edited in the history', async () => {
  await press('F8');
  await page.waitForSelector(`${newAnalysis}:focus`);
  await addAnalysis('ferri', 'Ferritine');
  await addAnalysis('tsh', 'TSH');
  await fromActions('Garder comme modèle');
  await page.waitForSelector('[role=dialog] input:focus');
  await page.keyboard.type('Fatigue\n');
  await dialogIsClosed();
  await withControl('p');
  // The dot in these patterns doesn't match a line break, so a sheet's text has to come as one
  // line. The pattern also fixes the order of the two analyses.
  expect((await print())[0]).toMatch(/AN1.*LAB19.*Ferritine.*LAB23.*TSH/);

  await page.focus('[aria-label="Rechercher un modèle"]');
  await page.keyboard.type('fat\n');
  // The template's analyses have to be in the request before it is printed.
  await page.waitForSelector('[aria-label="Retirer LAB23 TSH"]');
  await withControl('p');
  expect((await print())[0]).toMatch(/AN2.*Ferritine.*TSH/);

  // With both requests listed, the first row is the newer one, AN2, which the menu below then
  // edits.
  await page.waitForFunction((rows) => document.querySelectorAll(rows).length === 2, {}, `${history} li`);
  await fromRowMenu('Modifier');
  await page.locator('[role=dialog] [aria-label="Retirer LAB23 TSH"]').click();
  await page.keyboard.type('creat');
  // The typed analysis was never confirmed with Enter. Holding the mouse button for 50 ms lets the
  // field lose its focus before the click is complete, as with a real click.
  await page.click('[role=dialog] [type=submit]', { delay: 50 });
  await dialogIsClosed();
  await page.waitForSelector(`${history} ::-p-text(Créatinine)`);
  await fromRowMenu('Imprimer');
  const [sheet] = await print();
  // An edited request keeps its number: it is still AN2, with one analysis exchanged for another.
  expect(sheet).toMatch(/AN2.*Ferritine.*Créatinine/);
  expect(sheet).not.toContain('TSH');
});

test('an analysis that was typed last is on the sheet after one click, and another text holds it back', async () => {
  await page.focus(newAnalysis);
  await addAnalysis('hemogr', 'Hémogramme');
  await page.keyboard.type('vit d');
  // Here too the last text is unconfirmed, and the click has to add it to the request before
  // printing.
  await page.click('[data-demo=print-prescription]', { delay: 50 });
  expect((await print())[0]).toMatch(/AN3.*Hémogramme.*Vitamine D/);

  // Two cholesterols and more are tested for: one click orders none of them.
  await page.focus(newAnalysis);
  await page.keyboard.type('cholesterol');
  await press('Tab');
  await page.waitForSelector('::-p-text(Plusieurs possibles)');
  await page.click('[data-demo=print-prescription]', { delay: 50 });
  // Instead of a print dialog, the focus returns to the field with its suggestions open, so Enter
  // can settle the choice.
  await page.waitForSelector(`${newAnalysis}:focus`);
  await page.waitForSelector('[data-combobox-selected]::-p-text(Cholestérol total)');
  await press('Enter');
  await page.waitForSelector('[aria-label="Retirer LAB12 Cholestérol total"]');
  // Taken out again, so that the next request holds only what is typed below.
  await page.click('[aria-label="Retirer LAB12 Cholestérol total"]');

  await page.focus(newAnalysis);
  await page.keyboard.type('tsh');
  // Escape closes the suggestions and leaves the bare text, which is not an analysis yet.
  await press('Escape');
  await page.click('[data-demo=print-prescription]', { delay: 50 });
  await page.waitForSelector(`${newAnalysis}:focus`);
  // The keyboard shortcut is held back like the button: the text stays as typed and no dialog
  // opens.
  await withControl('p');
  expect(await page.$eval(newAnalysis, (field) => (field as HTMLInputElement).value)).toBe('tsh');
  expect(await page.$('[role=dialog]')).toBeNull();
  await press('Enter');
  await withControl('p');
  // The number follows AN3 directly, so the attempts that were held back used none.
  expect((await print())[0]).toMatch(/AN4.*TSH/);
});

test('a long letter goes to two colleagues with a copy for the patient, and is stored once', async () => {
  await fromActions('Lettre');
  await page.waitForSelector('[data-current] textarea[data-composer-focus]:focus');
  // Sixty lines make the letter run to a second sheet, on which the count of sheets below relies.
  const lines = Array.from({ length: 60 }, (_, index) => `Ligne ${index + 1}.`);
  // The text is inserted in one go, so its line breaks don't act as presses of Enter. The tag has
  // to be printed as typed, while the placeholder becomes the patient's name.
  await page.keyboard.sendCharacter(`Chère consœur, <b>voici</b> {patientName}.\n${lines.join('\n')}`);

  // A reload must not turn the letter into a prescription.
  await expect
    .poll(() => inDatabase(application.data, (db) => db.all`SELECT id FROM auto_savings`))
    .toHaveLength(2);
  await page.reload({ waitUntil: 'networkidle0' });
  // This button shows that the restored draft is still a letter.
  await page.waitForSelector('[aria-label="Ne pas en faire une lettre"]');
  // The text selector may find an element inside the button, so the state is read from the
  // enclosing button.
  const isPrintDisabled = () =>
    page.$eval('[role=dialog] button::-p-text(Imprimer)', (label) => label.closest('button')!.disabled);
  await withControl('p');
  await printButtonHasFocus();
  await page.waitForSelector('[aria-label="Ajouter un médecin"]');
  await tabTo('[aria-label="Ajouter un médecin"]');
  // A name from which nobody was chosen waits for it.
  await page.keyboard.type('cardio');
  await press('Tab');
  await page.waitForSelector('::-p-text(Choisissez dans la liste)');
  // An unresolved name blocks printing, so that no addressee is dropped unnoticed.
  expect(await isPrintDisabled()).toBe(true);
  await page.focus('[aria-label="Ajouter un médecin"]');
  await press('Enter');
  await page.waitForSelector('[aria-label="Retirer Dr Exemple Livia"]');
  await press('Tab', 'Enter');
  await page.waitForSelector('[aria-label="Nom et adresse"]:focus');
  // The name and six more lines make seven, one above the limit of six.
  await page.keyboard.type('Dr Kieffer\n1\n2\n3\n4\n5\n6');
  await page.waitForSelector('::-p-text(6 lignes au maximum)');
  expect(await isPrintDisabled()).toBe(true);
  await press('Escape');
  await page.waitForSelector('::-p-text(Abandonner ce que vous avez saisi)');
  // Enter on this question returns to the form with its text kept, as the single Backspace below
  // needs.
  await press('Enter');
  await page.waitForSelector('[aria-label="Nom et adresse"]:focus');
  // Removing the 6 leaves six filled lines and an empty last one, which is accepted.
  await press('Backspace');
  await withControl('Enter');
  await page.waitForSelector('[aria-label="Retirer Dr Kieffer"]');
  await page.waitForSelector('[aria-label="Ajouter un médecin"]:focus');

  // After a failed print the dialog stays open with its addressees, so the same button can be used
  // again.
  printer.fails('no paper');
  await page.locator('[role=dialog] button ::-p-text(Imprimer)').click();
  await page.waitForSelector('::-p-text(Rien n’a été imprimé)');
  printer.works();
  const sheets = await print();
  // Three addressees, the patient included, times two sheets.
  expect(sheets).toHaveLength(6);
  for (const [index, addressee] of [
    '18, rue Basse',
    'Dr Exemple Livia 3, rue Neuve L-1111',
    'Dr Kieffer',
  ].entries()) {
    // Addressee 0 has sheets 0 and 1, addressee 1 has 2 and 3, addressee 2 has 4 and 5. The filter
    // keeps the texts that are missing, so a failure names them.
    const letter = sheets.slice(2 * index, 2 * index + 2).join(' ');
    expect(
      [addressee, 'Thill', '<b>voici</b> Jos', ...lines].filter((text) => !letter.includes(text)),
    ).toEqual([]);
  }
  // Neither the failed attempt nor the three copies add a row.
  expect(inDatabase(application.data, (db) => db.all`SELECT is_letter FROM texts`)).toEqual([
    { is_letter: 1 },
  ]);

  await page.waitForSelector(`${history} ::-p-text(Lire la suite)`);
  await fromRowMenu('Imprimer');
  // The reprint has to repeat the addressees as well, not just the text.
  expect(await print()).toEqual(sheets);
});

test('analyses that are ticked in the catalogue become the text of a request', async () => {
  await fromActions('Bon d’analyses');
  await page.waitForSelector('[aria-label="Chercher une analyse"]:focus');
  await page.keyboard.type('crp\nhba1c\n');
  await page.locator('label[for]::-p-text(Réticulocytes)').click();
  const text = () => page.$eval('[data-current] textarea[data-composer-focus]', ({ value }) => value);
  await expect.poll(text).toBe('Protéine C réactive\nHémoglobine glyquée\nRéticulocytes');
  // A second click unticks the analysis and takes only its own line out of the text.
  await page.locator('label[for]::-p-text(Réticulocytes)').click();
  await expect.poll(text).toBe('Protéine C réactive\nHémoglobine glyquée');
  await press('Escape');
  await dialogIsClosed();
});

test('a label is printed on one page, flat or turned', async () => {
  // An array of one also checks that the label fills a single sheet.
  const label = [expect.stringMatching(/Thill Jos 1962110754321 18, rue Basse/)];
  await tabTo('[aria-label="Imprimer une étiquette"]');
  await press('Enter');
  await page.waitForSelector('[role=dialog] iframe');
  expect(await print()).toEqual(label);

  await page.locator('[aria-label="Imprimer une étiquette"]').click();
  await page.locator('::-p-text(Plus d’options)').click();
  await page.locator('input[value=Horizontale]').click();
  await page.locator('[role=option] ::-p-text(Verticale)').click();
  await page.locator('[role=dialog] button[data-autofocus]').click();
  await dialogIsClosed();
  // The button was clicked already, so the sheets are read without the helper that presses Enter.
  // Turning the label must change neither its text nor the number of sheets.
  expect(await printer.sheets()).toEqual(label);
});

test('the settings refuse a bad list by its line, load a good one, and keep the letterhead', async () => {
  await page.goto(new URL('/settings/invoice', page.url()).href, { waitUntil: 'networkidle0' });
  await page.locator('[contenteditable=true][aria-label^="Sous votre nom"]').click();
  await withControl('b');
  await page.keyboard.type('Sur rendez-vous');
  // Nothing is pressed to save, so the database is asked repeatedly until the text has arrived.
  await expect
    .poll(() => inDatabase(application.data, (db) => db.value`SELECT details FROM doctors`))
    .toBe('<p><strong>Sur rendez-vous</strong></p>');

  const file = join(application.data, 'medicaments.csv');
  // Can be called again after a refusal, because the dialog stays open and the same file is
  // overwritten.
  async function load(content: string) {
    writeFileSync(file, content);
    await (await page.waitForSelector('[role=dialog] input[type=file]'))!.uploadFile(file);
  }
  await page.locator('[role=group][aria-label=Médicaments] button').click();
  await load('esante_id;nom\n1;Alpha\ndeux;Bêta');
  await page.waitForSelector('[role=dialog] ::-p-text(Ligne 3)');
  await load('esante_id;nom\n1;Alpha\n2;Bêta');
  await page.waitForSelector('[aria-label=Médicaments] ::-p-text(2 entrées, chargées le)');
});

test('a stored prescription and a stored lab request are reprinted with the stamp, once it is ticked', async () => {
  // Stored only now, after the earlier tests have compared their sheets.
  const stamp = { image: 'data:image/png;base64,iVBORw0KGgo=', removeWhiteBg: false, widthMm: 40 };
  inDatabase(application.data, (db) => {
    db.run`INSERT INTO settings (key, value) VALUES ('document-signature', ${JSON.stringify(stamp)})`;
    db.run`INSERT INTO texts (patient_id, text) VALUES (1, 'Repos')`;
    db.run`INSERT INTO analyses_list (id, patient_id) VALUES (90, 1)`;
    // Copies the codes of the requests that earlier tests stored; run alone, this test would give
    // request 90 no analyses.
    db.run`INSERT INTO analyse_details (analyse_list_id, cns_code_id) SELECT 90, cns_code_id FROM analyse_details`;
  });
  const colleague = await application.openPage('/patients/patient-search');
  await colleague.keyboard.type('muller\n');
  for (const title of ['Ordonnance', 'Analyses']) {
    const row = `::-p-xpath(//ol[@aria-label="Historique"]//li[contains(., "${title}")]//button[@aria-haspopup])`;
    await colleague.locator(row).click();
    await colleague.locator('[role=menuitem] ::-p-text(Imprimer)').click();
    const isSigned = () =>
      colleague.$eval('[role=dialog] iframe', (sheet) => {
        const { contentDocument } = sheet as HTMLIFrameElement;
        return !!contentDocument!.querySelector('.doctor-signature-slot img');
      });
    await colleague.waitForSelector('[role=dialog] iframe');
    // Checked in both rounds, so a tick made for the prescription must not carry over to the lab
    // request.
    expect(await isSigned()).toBe(false);
    await colleague.locator('[role=dialog] label ::-p-text(Avec cachet et signature)').click();
    await expect.poll(isSigned).toBe(true);
    await colleague.keyboard.press('Escape');
    await colleague.waitForSelector('[role=dialog]', { hidden: true });
  }
  await colleague.close();
});
