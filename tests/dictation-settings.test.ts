import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { freePort } from '#backend/server/testing-ports.ts';
import { aiProvider } from '#stand-ins/ai/models.ts';
import { type StandIn, startStandIn } from '#stand-ins/harness.ts';
import type { Application } from './application.ts';
import { startServer, startWorkstation } from './practice.ts';

const key = 'a-valid-key-0001';
let models: StandIn;
/**
 * The server comes first and the workstation second: the page is opened from index 1, and the
 * reversed order stops the workstation before its server.
 */
const running: Application[] = [];
let page: Page;

beforeAll(async () => {
  models = await startStandIn(aiProvider('mistral', { key }));
  vi.stubEnv('VUZO_MISTRAL', models.address);
  const port = await freePort();
  running.push(await startServer(port), await startWorkstation(port));
  page = await running[1]!.openPage('/settings/ai-dictation');
});
afterAll(async () => {
  for (const each of running.reverse()) await each.stop();
  await models.close();
  vi.unstubAllEnvs();
});

const see = (text: string) => page.waitForSelector(`::-p-text(${text})`, { visible: true });
const press = async (name: string) => {
  // Compares the whole label, with its spaces normalised, so a longer label that contains the name
  // doesn't match.
  const found = await page.waitForSelector(
    `::-p-xpath(//*[self::button or self::a][normalize-space(.)="${name}"])`,
  );
  await found!.press('Enter');
};

test('a workstation sets up a model by keyboard, and finds what that asked and cost', async () => {
  const field = await page.waitForSelector('[aria-label="Clé de Mistral"]');
  await field!.focus();
  await page.keyboard.type('a-wrong-key-0000');
  await page.keyboard.press('Enter');
  await see('Le service refuse la clé');
  // The refused key is selected, so that the next one replaces it.
  await page.waitForFunction(() => document.activeElement?.getAttribute('aria-label') === 'Clé de Mistral');
  await page.keyboard.type(key);
  await page.keyboard.press('Enter');
  // The key is shown by its first three and last four characters: a-valid-key-0001 becomes
  // a-v…0001.
  await see('a-v…0001');

  await press('Essayer le modèle');
  await see('mistral-large-latest');
  const general = await page.waitForSelector('textarea[aria-label="Pour tout ce qui est rempli"]');
  await general!.type(' Sans abréviations.');
  await see('Modifié');
  await see('Enregistré');

  await press('Utilisation de l’IA');
  await see('≈ $0,0001');
  const shown = await page.$eval('body', ({ textContent }) => textContent ?? '');
  // Two keys were entered, the refused one and the valid one, and both trials must be listed.
  expect(shown.match(/Essai d’une clé/g)).toHaveLength(2);
  await (await see('Essai d’une clé'))!.click();
  await see('Échanges avec le service');
  expect(await page.$eval('[role=dialog]', (dialog) => dialog.textContent)).not.toContain(key);
});
