/*
 * Checks in a browser that a dialog holding typed text asks before it closes, and that one left
 * untouched or saved closes at once. Both tests share one running application, but each opens a
 * page of its own and works it through the helpers from onPage. The steps run strictly in order:
 * the first test saves a code and later needs it to be taken. Between steps they wait for the
 * number of open modal dialogs, so that the next key or click meets a settled page.
 */
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Application, addDoctor, startApplication } from './application.ts';

let application: Application;
beforeAll(async () => {
  application = await startApplication((data) => addDoctor(data));
});
afterAll(() => application.stop());

const onPage = (page: Page) => {
  const sees = (text: string) => page.waitForSelector(`::-p-text(${text})`, { visible: true });
  const click = (name: string) => page.locator(`::-p-aria([name="${name}"][role="button"])`).click();
  // The function runs inside the page and can't see this scope, so the count is handed over as an
  // argument.
  const dialogs = (count: number) =>
    page.waitForFunction(
      (count) => document.querySelectorAll('[role=dialog][aria-modal]').length === count,
      {},
      count,
    );
  const fill = async (label: string, text: string) => {
    const field = (await page.waitForSelector(`[role=dialog] ::-p-aria(${label})`))!;
    // Three clicks select what the field holds, so that typing replaces it: DOM1 becomes DOM2
    // later on, not DOM1DOM2.
    await field.click({ count: 3 });
    await page.keyboard.type(text);
  };
  const textIn = (label: string) =>
    page.$eval(`[role=dialog] ::-p-aria(${label})`, (field) => (field as HTMLInputElement).value);
  const press = (key: 'Escape' | 'Enter') => page.keyboard.press(key);
  const question = 'Abandonner ce que vous avez saisi';
  return { sees, click, dialogs, fill, textIn, press, question };
};

test('a dialog asks before typed text is lost, and closes at once when there is none or it is saved', async () => {
  const page = await application.openPage('/settings/cns-codes');
  const { sees, click, dialogs, fill, textIn, press, question } = onPage(page);
  const open = async () => {
    await click('Ajouter un code');
    // Keys go to the focused element, so the form must have taken the focus before a test types or
    // presses Escape.
    await page.waitForSelector('[role=dialog] input:focus');
  };

  await open();
  await press('Escape');
  await dialogs(0);

  await open();
  await fill('Libellé', 'Visite au domicile');
  await press('Escape');
  await sees(question);
  await click('Continuer la saisie');
  await dialogs(1);
  await click('Fermer');
  await sees(question);
  await click('Continuer la saisie');
  await dialogs(1);
  await click('Annuler');
  await sees(question);
  await click('Continuer la saisie');
  await dialogs(1);
  // The text has outlived three refused ways of closing: Escape, Fermer and Annuler.
  expect(await textIn('Libellé')).toBe('Visite au domicile');

  await fill('Code', 'DOM1');
  await fill('Prix €', '80');
  await press('Enter');
  await sees('Code ajouté.');
  await dialogs(0);

  // The code is taken, so the form isn't sent: the text stays, and goes with another code.
  await open();
  await fill('Code', 'DOM1');
  await fill('Libellé', 'Deuxième visite');
  await fill('Prix €', '80');
  await press('Enter');
  await sees('Le code DOM1 existe déjà.');
  await press('Escape');
  await sees(question);
  await click('Continuer la saisie');
  await dialogs(1);
  expect(await textIn('Libellé')).toBe('Deuxième visite');
  await fill('Code', 'DOM2');
  await press('Enter');
  await dialogs(0);
  await page.waitForSelector('td ::-p-text(DOM2)');
  // Nothing is left that would hold back the next page.
  await page.locator('nav a[href="/misc"]').click();
  await page.waitForFunction(() => location.pathname === '/misc');
});

test('a form over another form asks for itself alone, and what it gives back counts in the one below', async () => {
  const page = await application.openPage('/misc/custom-invoices');
  const { sees, click, dialogs, fill, press, question } = onPage(page);
  await click('Nouvelle facture');
  await dialogs(1);
  await click('Nouveau destinataire');
  await dialogs(2);
  await fill('Nom', 'Assurance Exemple');
  // Two forms are open and only the upper one has text. Giving it up must bring the count from 2
  // to 1, not to 0.
  await press('Escape');
  await sees(question);
  await click('Abandonner');
  await dialogs(1);
  // Nothing was typed in the lower form and nothing came back to it, so it closes without a
  // question.
  await press('Escape');
  await dialogs(0);

  await click('Nouvelle facture');
  await dialogs(1);
  await click('Nouveau destinataire');
  await dialogs(2);
  await fill('Nom', 'Assurance Exemple');
  await fill('Adresse', '1, rue du Test');
  await page.keyboard.down('Control');
  await press('Enter');
  await page.keyboard.up('Control');
  await dialogs(1);
  // Nobody typed in the lower form this time either, but the recipient just saved above it now
  // counts as its content, so Escape has to ask.
  await press('Escape');
  await sees(question);
  await click('Abandonner');
  await dialogs(0);
});
