import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { writeJson } from '#backend/core/files.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import { type Application, startApplication } from './application.ts';
import { addPractice } from './practice.ts';

const doctor = '90000001';
const serverToken = 'a-token-of-twenty';
let server: Application;
let workstation: Application;
let port: number;

beforeAll(async () => {
  port = await freePort();
  server = await startApplication((data) => {
    addPractice(data);
    const entry = { port, codePrestataire: doctor, serverToken };
    writeJson(join(data, 'multiPorts.json'), { [port]: entry });
  });
  workstation = await startApplication((data) => writeJson(join(data, 'lang.json'), { lang: 'fr' }));
});
afterAll(async () => {
  await workstation?.stop();
  await server?.stop();
});

test('a second computer joins the practice with what the first one shows', async () => {
  const first = await server.open();
  await first.locator('button ::-p-text(Connecter un autre poste)').click();
  await first.locator('::-p-aria(Les autres postes du cabinet peuvent se connecter ici)').click();
  await first.waitForSelector(`::-p-text(Port ${port})`);
  expect(await first.$(`::-p-text(${serverToken})`)).toBe(null);
  await first.locator('::-p-aria(Afficher)').click();
  await first.waitForSelector(`::-p-text(${serverToken})`);

  const second = await workstation.open();
  await second.locator('button ::-p-text(Sur un autre ordinateur)').click();
  await second.locator('button ::-p-text(Saisir l’adresse)').click();
  await second.locator('::-p-aria(Nom du médecin)').fill('Dr Weber');
  await second.locator('::-p-aria(Adresse du serveur)').fill('127.0.0.1');
  await second.locator('::-p-aria(Port)').fill(String(port));
  await second.locator('::-p-aria(Mot de passe du serveur)').fill('faux');
  await second.keyboard.press('Enter');
  await second.waitForSelector('::-p-text(n’accepte pas ce mot de passe)');
  await second.locator('::-p-aria(Mot de passe du serveur)').fill(serverToken);
  await second.keyboard.press('Enter');
  await second.waitForSelector('nav ::-p-text(Weber)');
});
