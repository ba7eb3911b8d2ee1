/*
 * Drives the prescription composer through a real browser, mostly by keyboard, and checks the
 * outcome on the screen, on the sheets that a test printer received and in the doctor's database.
 * One application and one page serve the whole run, so the tests depend on their order: each
 * starts from the composer, the history and the prescription numbers that the former ones left.
 * The helpers wait for a focus or a count of lines before they type, since keys go to whatever has
 * the focus.
 */
import { join } from 'node:path';
import type { KeyInput, Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Database, sql } from '#backend/core/database.ts';
import { localDay, printedDay } from '#shared/dates.ts';
import { defaultHistoryActions } from '#shared/records/layout/history-actions.ts';
import { classicTemplate } from '#shared/records/layout/templates.ts';
import { type Application, startApplication } from './application.ts';
import { loseAnswerTo } from './lose-answer.ts';
import { addPractice } from './practice.ts';
import { testPrinter } from './printer.ts';

const printer = testPrinter();
let application: Application;
/**
 * The helpers read this variable at each call, so the last test switches windows by assigning it.
 */
let page: Page;
const databaseIn = (data: string) => join(data, 'multi-corvan-tide', '90000001', 'db.db');

beforeAll(async () => {
  application = await startApplication((data) => {
    addPractice(data);
    // This layout has the field for the weight.
    const db = new Database(databaseIn(data));
    // An UPDATE changes nothing if the key is absent, so this relies on the settings having been
    // filled when the database was made.
    db.run`UPDATE settings SET value = ${JSON.stringify(classicTemplate.layout)} WHERE key = 'patientLayoutConfig'`;
    // The test about the weight opens this form from the menu.
    const showInMenu = [...defaultHistoryActions.showInMenu, 'demandeAssuranceDependance'];
    db.run`INSERT OR REPLACE INTO settings (key, value)
      VALUES ('patientHistoryActionsConfig', ${JSON.stringify({ ...defaultHistoryActions, showInMenu })})`;
    db.close();
  });
  page = await application.openPage('/patients/patient-search');
  // An unanswered browser dialog would block the page, for instance the question whether to leave
  // it during the reload below.
  page.on('dialog', (leave) => leave.accept());
  // A line break within typed text presses Enter, here and in the tests.
  await page.keyboard.type('thill\n');
  await page.waitForSelector('textarea:focus');
  await page.waitForSelector(newLine);
});
afterAll(async () => {
  await application.stop();
  printer.remove();
});

const newLine = '[aria-label="Ajouter un médicament"]';
/**
 * One key after the other, as the order of the presses matters.
 */
const press = async (...keys: KeyInput[]) => {
  for (const key of keys) await page.keyboard.press(key);
};
/**
 * The held key is released at the end, or it would change the meaning of whatever is typed next.
 */
async function withHeld(held: KeyInput, key: KeyInput) {
  await page.keyboard.down(held);
  await press(key);
  await page.keyboard.up(held);
}
const withControl = (key: KeyInput) => withHeld('Control', key);
/**
 * This also resolves at once if no dialog is there.
 */
const dialogIsClosed = () => page.waitForSelector('[role=dialog]', { hidden: true });
/**
 * Enter goes to the focused button, so this waits until that is the one for printing. After a
 * failed print it thereby waits for the focus to come back.
 */
async function pressPrint() {
  await page.waitForFunction(
    () => document.querySelector('[role=dialog] button:focus')?.textContent === 'Imprimer',
  );
  await press('Enter');
}
/**
 * Expects the focus in the line for a new medicine and leaves it in the dose. Enter is pressed
 * once the wanted product is the selected proposal, or it could take another one. The typed text
 * may be misspelt, or empty if the line already holds a name.
 */
async function choose(typed: string, product: string) {
  await page.waitForSelector(`${newLine}:focus`);
  await page.keyboard.type(typed);
  await page.waitForSelector(`[data-combobox-selected]::-p-text(${product})`);
  await press('Enter');
  await page.waitForSelector('[aria-label=Posologie]:focus');
}
async function fromMenu(opener: string, entry: string) {
  await page.locator(opener).click();
  await page.locator(`[role=menuitem] ::-p-text(${entry})`).click();
}
const firstRow = 'ol[aria-label=Historique] li';
/**
 * Counts the lines that are finished. The line for a new medicine has another label, so what is
 * still being typed there doesn't count.
 */
const composerHolds = (count: number) =>
  page.waitForFunction(
    (lines) => document.querySelectorAll('[data-current] [aria-label=Médicament]').length === lines,
    {},
    count,
  );

/**
 * Opens a connection of its own for each call and closes it even if the query fails, so the result
 * is what the application has stored by then.
 */
function count(table: 'medications_list' | 'auto_savings') {
  const db = new Database(databaseIn(application.data), { readonly: true });
  try {
    return db.value`SELECT count(*) FROM ${sql.named(table)}`;
  } finally {
    db.close();
  }
}

// Amlodipine and paracetamol are proposals, the herbal tea is free text with markup that has to be
// printed literally. The last dose isn't ended by Enter, so two lines count as finished after the
// reload, yet the sheet carries three medicines.
test('three medicines are printed by keyboard, and stored once although the printer refused them first', async () => {
  await press('F8');
  await choose('amlo', 'Amlodipine 5');
  await page.keyboard.type('1 le matin\n');
  await choose('paracetmol 1g', 'Paracétamol 1 g');
  await page.keyboard.type('Si douleur\nTisane <b>maison</b>\nLe soir');

  await expect.poll(() => count('auto_savings')).toBe(1);
  // The draft may have been stored before the last words were typed, so its row alone doesn't
  // prove that they are in it. The event tells the page that it is being left.
  await page.evaluate(() => dispatchEvent(new Event('pagehide')));
  await page.reload({ waitUntil: 'networkidle0' });
  await composerHolds(2);

  // The failed attempt already stores the prescription. The second one must print that same
  // record, hence the count of 1 below.
  printer.fails('no paper');
  await withControl('p');
  await pressPrint();
  await page.waitForSelector('::-p-text(Rien n’a été imprimé)');
  // It is in the record already, and can't become a letter any more.
  await page.waitForSelector('::-p-text(En faire une lettre)', { hidden: true });
  printer.works();
  await pressPrint();
  await dialogIsClosed();
  const [sheet] = await printer.sheets();
  expect(sheet).toMatch(
    /Amlodipine 5 mg, comprimés 1 le matin Paracétamol 1 g.* Si douleur Tisane <b>maison<\/b> Le soir/,
  );
  expect(sheet).toContain('0000000TE1');
  expect(count('medications_list')).toBe(1);
  // The draft goes once its prescription is printed, shortly after the dialog closes, so this
  // polls.
  await expect.poll(() => count('auto_savings')).toBe(0);
});

test('a prescription is renewed with one tick, and a medicine proposes its usual instructions', async () => {
  await page.waitForSelector(`${firstRow} input`);
  await page.focus(newLine);
  await page.keyboard.down('Shift');
  // Walks back from the new line to the tick of the last prescription, in at most twelve steps. If
  // it isn't reached, Space lands elsewhere and the wait for three lines fails.
  for (let steps = 0; steps < 12 && !(await page.$('input[aria-label$="· Médicaments"]:focus')); steps++)
    await press('Tab');
  await page.keyboard.up('Shift');
  await press('Space');
  await composerHolds(3);
  await withControl('p');
  await pressPrint();
  await dialogIsClosed();
  expect((await printer.sheets())[0]).toMatch(/TE2.*Amlodipine.*Paracétamol.*Tisane/);

  await page.type(newLine, 'Another medicine');
  await page.locator('[data-current] [aria-label="Retirer cette ligne"]').click();
  // Looks at the focused field, so it checks both that the focus is in the dose and what that
  // holds.
  const inDose = (dose: string) =>
    page.waitForFunction((dose) => (document.activeElement as HTMLTextAreaElement).value === dose, {}, dose);
  // Amlodipine was prescribed with "1 le matin" before, so that dose is proposed. Amoxicillin
  // below has no former dose and starts empty.
  await choose('amlo', 'Amlodipine');
  await inDose('1 le matin');
  // The triple click selects what the line holds, so the new name replaces it.
  await page.click(newLine, { count: 3 });
  await page.keyboard.type('amoxi 500');
  await page.focus('[data-first-field] textarea');
  await press('F8');
  // Nothing is typed, as "amoxi 500" is still in the line. F8 returned to it and its proposals
  // opened again.
  await choose('', 'Amoxicilline');
  await inDose('');
  // F8 leads to the dose that is missing, and then to the next medicine, although this one was left without Enter.
  await page.focus('[data-first-field] textarea');
  await press('F8');
  await page.waitForSelector('[aria-label=Posologie]:focus');
  await page.keyboard.type('3 par jour');
  await page.focus('[data-first-field] textarea');
  await press('F8');
  await composerHolds(1);
  await page.keyboard.type('bisopro');
  // Tab leaves the name without choosing a product. The dose typed next must survive when the
  // product is picked later from the button.
  await press('Tab');
  await page.keyboard.type('1 le soir');
  await page.locator('button ::-p-text(1 produit possible)').click();
  await page.locator('[role=menuitem] ::-p-text(Bisoprolol 5 mg)').click();
  await inDose('1 le soir');
  // So it does if the name was corrected since.
  await page.type(newLine, ' ');
  await page.focus('[data-first-field] textarea');
  await press('F8');
  await composerHolds(2);
  // The tea was typed freely in the first test, and is now found by its beginning, along with its
  // dose.
  await choose('tisa', 'Tisane');
  await inDose('Le soir');
  await press('Enter');
  // Goes from three lines to one by taking away the first each time: amoxicillin, then bisoprolol.
  // The tea with "Le soir" stays for the next tests.
  for (const left of [2, 1]) {
    await composerHolds(left + 1);
    await page.focus('[data-current] [aria-label=Médicament]');
    await page.locator('[data-current] [aria-label="Retirer cette ligne"]').click();
  }
  await composerHolds(1);
});

test('a dose stays with its medicine, and may be taken over for another one', async () => {
  const dose = () =>
    page.$eval('[data-current] [data-demo=instructions]', (field) => (field as HTMLTextAreaElement).value);
  await page.focus(newLine);
  await page.keyboard.type(
    'Pansement hydrocolloïde stérile, dix centimètres sur dix, à changer tous les trois jours',
  );
  // Selects back to the start of the line, so that choose types over the long name.
  await withHeld('Shift', 'Home');
  await choose('levothyrox', 'Lévothyroxine 50');
  await page.keyboard.type('1 le matin');
  // Each round starts from the dose of the former one. " et 1 le soir" is added to "1 le matin",
  // "2 le matin, " replaces the whole, and "1 le soir" is added to that, which gives "2 le matin,
  // 1 le soir".
  for (const [name, product, typed, written] of [
    ['levothyrox 100', 'Lévothyroxine 100', ' et 1 le soir', '1 le matin et 1 le soir'],
    ['levothyrox 50', 'Lévothyroxine 50', '2 le matin, ', '2 le matin, '],
    ['levothyrox 100', 'Lévothyroxine 100', '1 le soir', '2 le matin, 1 le soir'],
  ] as const) {
    await withHeld('Shift', 'Tab');
    await choose(name, product);
    // A look back at the name changes nothing.
    await withHeld('Shift', 'Tab');
    await press('Tab');
    await page.keyboard.type(typed);
    expect(await dose()).toBe(written);
  }
  // Another medicine doesn't get the dose by Enter, but by the right arrow.
  await withHeld('Shift', 'Tab');
  // The same line changes from levothyroxine to amoxicillin. Together with the tea that makes two
  // lines, and the missing dose raises the alert before printing.
  await choose('amoxi', 'Amoxicilline 500 mg');
  await press('Enter');
  await composerHolds(2);
  await withControl('p');
  await page.waitForSelector('[role=alert] ::-p-text(Sans posologie)');
  await press('Escape');
  await dialogIsClosed();
  await withHeld('Shift', 'Tab');
  await page.waitForSelector('[aria-label=Posologie]:focus');
  // The dose of the former medicine was merely offered, and the arrow accepts it.
  await press('ArrowRight');
  expect(await page.$eval(':focus', (field) => (field as HTMLTextAreaElement).value)).toBe(
    '2 le matin, 1 le soir',
  );
  // A half-typed name finds its products again after a look elsewhere.
  await withHeld('Shift', 'Tab');
  await page.keyboard.type('levothyrox 100');
  // Keeps hold of the field itself, to come back to this very one after the focus has moved away.
  const name = await page.$(':focus');
  await page.focus('[data-first-field] textarea');
  await name!.focus();
  await page.waitForSelector('[data-combobox-selected]::-p-text(Lévothyroxine 100)');
  await page.locator(':focus ~ [aria-label="Retirer cette ligne"]').click();
  await composerHolds(1);
});

test('the composer is kept as a template and as a chronic list, and filled again from each', async () => {
  await fromMenu('[aria-keyshortcuts=F3]', 'Garder comme modèle');
  await page.waitForSelector('[role=dialog] input:focus');
  // Giving up the name must leave no template behind, which the next wait checks before the second
  // attempt.
  await press('Escape');
  await dialogIsClosed();
  await page.waitForSelector('button ::-p-text(Nouveau modèle)', { hidden: true });
  await fromMenu('[aria-keyshortcuts=F3]', 'Garder comme modèle');
  await page.waitForSelector('[role=dialog] input:focus');
  await page.keyboard.type('Sommeil\n');
  await dialogIsClosed();
  await fromMenu('[aria-keyshortcuts=F3]', 'Garder comme traitement');
  await page.waitForSelector('[role=dialog] input:focus');
  // The proposed name is accepted as it is.
  await press('Enter');
  await dialogIsClosed();

  // For both sources the composer is emptied first, so the one line that appears can't be left
  // over from before.
  for (const source of ['button ::-p-text(Sommeil)', '[aria-label="Prescrire toute la liste"]']) {
    await page.focus('[data-current] [aria-label=Médicament]');
    await page.locator('[data-current] [aria-label="Retirer cette ligne"]').click();
    await composerHolds(0);
    await page.locator(source).click();
    await composerHolds(1);
  }
  // Typing goes on behind the dose that was filled in.
  const dose = '[data-current] [aria-label=Posologie]';
  await page.focus(dose);
  await page.keyboard.type(', à jeun');
  expect(await page.$eval(dose, (field) => (field as HTMLTextAreaElement).value)).toBe('Le soir, à jeun');
});

// Works on the second prescription, the top row of the history. Its number has to stay TE2 on the
// reprint, and the first prescription keeps its own dose.
test('an edit changes its own prescription, and the reprint shows it', async () => {
  await fromMenu(`${firstRow} button`, 'Modifier');
  await page.waitForSelector(`[role=dialog] ${newLine}:focus`);
  const expiry = page.locator('[role=dialog] ::-p-aria([name="Date d’expiration"][role="textbox"])');
  const save = '[role=dialog] [type=submit]';
  // Read before the field is changed, to be typed back after the impossible expiry has blocked
  // saving.
  const former = await page.$eval('[role=dialog] input[placeholder="JJ/MM/AAAA"]', ({ value }) => value);
  await expiry.click({ count: 3 });
  await page.keyboard.type('1/1/2020\n');
  await page.waitForSelector(`${save}:disabled`);
  await expiry.click({ count: 3 });
  await page.keyboard.type(former);
  await press('Tab');
  await page.waitForSelector(`${save}:enabled`);
  await page.focus('[role=dialog] [aria-label=Posologie]');
  await withControl('a');
  await page.keyboard.type('2 le matin');
  await withControl('Enter');
  await dialogIsClosed();
  await page.waitForSelector('small::-p-text(2 le matin)');
  // The dose of the older prescription is still listed, so the edit didn't reach it.
  await page.waitForSelector('small::-p-text(1 le matin)');
  await fromMenu(`${firstRow} button`, 'Imprimer');
  await pressPrint();
  await dialogIsClosed();
  expect((await printer.sheets())[0]).toMatch(/TE2.*comprimés 2 le matin/);
});

test('a prescription waits for an expiry that can be read and follows its issue', async () => {
  const stored = count('medications_list');
  await withControl('p');
  const expiry = page.locator('::-p-aria([name="Date d’expiration"][role="textbox"])');
  // The first date doesn't exist, as November has 30 days. The second one exists, but lies before
  // the start of the prescription.
  for (const [typed, fault] of [
    ['31/11', 'Cette date n’existe pas'],
    ['1/1/2020', 'Avant le début'],
  ]) {
    await expiry.click({ count: 3 });
    await page.keyboard.type(typed!);
    // The click takes the focus out of the date, which brings up the message. The delay keeps the
    // mouse button down for 50 ms, so the page can react between press and release.
    await page.click('[role=dialog] [data-demo=print]', { delay: 50 });
    const told = await page.waitForSelector(`[role=dialog] ::-p-text(${fault})`);
    // Being in the document doesn't prove that the message can be seen. This asks which element
    // lies on top at a point 9 pixels from its left edge and 3 above its bottom, where an
    // overlapping neighbour would show up.
    const isCovered = await told!.evaluate((line) => {
      const { x, bottom } = line.getBoundingClientRect();
      return document.elementFromPoint(x + 9, bottom - 3) !== line;
    });
    expect(isCovered).toBe(false);
    await page.waitForSelector('[role=dialog] [data-demo=print]:disabled');
  }
  expect(count('medications_list')).toBe(stored);
  await press('Escape');
  // The changed date makes Escape ask first, so the dialog closes after this answer.
  await page.locator('button ::-p-text(Abandonner)').click();
  await dialogIsClosed();
});

test('a prescription that is saved as a PDF is stored under the number that it bears, and only once', async () => {
  // The browser refuses the download, so no file is left on the disk.
  await (await page.createCDPSession()).send('Page.setDownloadBehavior', { behavior: 'deny' });
  await withControl('p');
  await page.waitForSelector('::-p-text(En faire une lettre)');
  // The page doesn't learn whether its request to store was carried out. Trying again, and
  // printing afterwards, must use the same number and add no second row: TE1, TE2 and TE3 make
  // three.
  await loseAnswerTo(page, 'add-medications-list');
  await page.locator('::-p-text(Enregistrer en PDF)').click();
  await page.waitForSelector('[role=alert] ::-p-text(Vuzo ne répond pas)');
  await page.waitForSelector('::-p-text(En faire une lettre)', { hidden: true });
  await page.locator('::-p-text(Enregistrer en PDF)').click();
  await page.waitForSelector('[role=dialog] [role=status]::-p-text(enregistré)');
  await page.locator('[role=dialog] button ::-p-text(Imprimer)').click();
  await dialogIsClosed();
  expect((await printer.sheets())[0]).toMatch(/TE3.*Tisane/);
  expect(count('medications_list')).toBe(3);
});

test('an empty composer leaves its room to the history', async () => {
  // The prescription printed by the former test has left the composer empty.
  await composerHolds(0);
  expect(await page.$eval('section:has([data-current])', ({ clientHeight }) => clientHeight)).toBeLessThan(
    100,
  );
});

test('a renewal states the latest weight, not that of the prescription it copies, and so does a form', async () => {
  async function weigh(kilos: string) {
    // A tick has a label with the same beginning, so it is excluded.
    await page.focus('input[aria-label^=Poids]:not([type=checkbox])');
    await withControl('a');
    await page.keyboard.type(kilos);
  }
  printer.works();
  await weigh('12');
  await page.focus(newLine);
  await choose('amox', 'Amoxicilline');
  await withControl('p');
  // The weight is printed on request. The renewal further down doesn't tick this again, as the
  // copy takes over the choice but not the 12 kg.
  await page.locator('label[for]::-p-text(Indiquer le poids)').click();
  await page.locator('[role=dialog] button ::-p-text(Imprimer)').click();
  await dialogIsClosed();
  await page.waitForSelector(`${firstRow} [aria-label^="Poids : 12 kg ("]`);

  await weigh('15');
  await page.locator(`${firstRow} input`).click();
  await composerHolds(1);
  await withControl('p');
  await pressPrint();
  await dialogIsClosed();
  // The pattern collects each mention of a weight, so the comparison also fails if the old 12 kg
  // stood beside the 15 kg.
  expect((await printer.sheets())[0]!.match(/Poids : [^)]+\)/g)).toEqual([
    `Poids : 15 kg (${printedDay(localDay())})`,
  ]);

  await fromMenu('[aria-keyshortcuts=F3]', 'Assurance dépendance');
  await page.waitForSelector('[data-field=poids]');
  expect(await page.$eval('[data-field=poids]', (field) => (field as HTMLInputElement).value)).toBe('15');
  await page.waitForSelector(`::-p-text(15 kg, le ${printedDay(localDay())})`);
  await page.locator('form button ::-p-text(Annuler)').click();
  await page.waitForSelector('[data-field=poids]', { hidden: true });
});

test('a medicine that was begun and left marks the tab, and is named before it goes out with the next ones', async () => {
  // Saves what is still open, such as the weight, so that the mark awaited below comes from the
  // medicine.
  await withControl('s');
  await page.waitForSelector('nav [aria-label="Saisie en cours"]', { hidden: true });
  await page.focus(newLine);
  await choose('paracetmol 1g', 'Paracétamol 1 g');
  await page.waitForSelector('nav [title*=Thill] [aria-label="Saisie en cours"]');
  await page.locator('nav button[aria-label^="Fermer"]').click();
  await page.waitForSelector('[role=dialog] li ::-p-text(Ordonnance)');
  await page.locator('button ::-p-text(Continuer la saisie)').click();
  await dialogIsClosed();
  await withControl('k');
  await page.waitForSelector('[role=dialog] input:focus');
  await page.keyboard.type('muller\n');
  await page.waitForSelector('[data-patient-header="1"]');
  await dialogIsClosed();

  const db = new Database(databaseIn(application.data));
  // Makes the draft two hours old, so that it counts as forgotten and the question comes up before
  // printing.
  db.run`UPDATE auto_savings SET begun_at = datetime('now', 'localtime', '-2 hours')`;
  db.close();
  // Returns to the first tab, that of Thill, who is patient 2.
  await withControl('1');
  await page.waitForSelector('[data-patient-header="2"]');
  // The templates that stand open there don't take it.
  await page.waitForSelector('[data-first-field] textarea:focus');
  // Renews the last prescription, whose amoxicillin is the one finished line. The paracetamol
  // stays in the line for a new medicine.
  await page.locator('input[aria-label$="· Médicaments"]').click();
  await composerHolds(1);
  const before = count('medications_list');
  await withControl('p');
  await page.waitForSelector('[role=alert]:focus li::-p-text(Paracétamol)');
  // The question itself has the focus, so an Enter pressed out of habit must not print. The lines
  // still wait for an answer, and one row is added in the end.
  await press('Enter');
  await page.locator('[role=alert] button ::-p-text(Retirer)').click();
  await pressPrint();
  await dialogIsClosed();
  // The lookahead refuses a sheet that names paracetamol in any place, before or after the
  // amoxicillin.
  expect((await printer.sheets())[0]).toMatch(/^(?!.*Paracétamol).*Amoxicilline/);
  expect(count('medications_list')).toBe(Number(before) + 1);
  await page.waitForSelector('nav [title*=Thill] [aria-label="Saisie en cours"]', { hidden: true });
});

test('no empty sheet follows if another window prints the forgotten lines while the question is open', async () => {
  printer.works();
  const db = new Database(databaseIn(application.data));
  const draft = JSON.stringify([{ line1: 'Amoxicilline 500 mg', line2: null, medicationId: null }]);
  // Patient 3 is van der Weyden-Steichen. The draft is written straight into the table and dated
  // two hours back, so both windows open with the same forgotten line.
  db.run`INSERT INTO auto_savings (patient_id, prescription_type_id, text, begun_at)
    VALUES (3, 2, ${draft}, datetime('now', 'localtime', '-2 hours'))`;
  db.close();
  // Opens a further window and leads it up to the open question. It assigns `page`, so the helpers
  // then act on the newest window until the test switches back.
  const askedIn = async () => {
    page = await application.openPage('/patients/patient-search');
    await page.keyboard.type('weyden\n');
    await composerHolds(1);
    await withControl('p');
    await page.waitForSelector('[role=alert] li::-p-text(Amoxicilline)');
    return page;
  };
  const keep = () => page.locator('[role=alert] button ::-p-text(Garder)').click();
  const first = await askedIn();
  await askedIn();
  await keep();
  await pressPrint();
  await dialogIsClosed();
  page = first;
  // A page in the background gets no animation frames, on which the wait for the lines depends.
  await page.bringToFront();
  // The print in the other window has emptied this composer too, while its question is still open.
  // Keeping the lines now leaves nothing to print, so a notice has to appear and the dialog has to
  // close.
  await composerHolds(0);
  await keep();
  await page.waitForSelector('::-p-text(sur un autre poste)');
  await dialogIsClosed();
});
