import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { writeJson } from '#backend/core/files.ts';
import { proofOfServer } from '#shared/server-proof.ts';
import { type Application, startApplication } from './application.ts';

const doctor = '90000001';
const token = 's3cret';
let server: Server;
let port = 0;
let application: Application;

/** As much of a practice server as a workstation meets on its way to the settings. */
function servePractice(): Promise<void> {
  server = createServer((request, response) => {
    const { pathname, searchParams } = new URL(request.url!, 'http://x');
    const address = searchParams.get('address')!;
    const answers: Record<string, unknown> = {
      '/api/doctor/name': { code_prestataire: doctor, title_name_surname: 'Dr Anna Weber' },
      '/api/doctor/proof': { proof: proofOfServer(token, searchParams.get('challenge')!, address) },
      '/api/settings/navbar-personalization': {
        ...{ navbarBg: '', navbarIconColor: '', navbarActiveBg: '', avatarPhoto: '' },
        ...{ avatarPosition: 'bottom', displayName: 'Cabinet Weber' },
      },
    };
    const open = pathname.startsWith('/api/doctor/') || request.headers.authorization === token;
    response.statusCode = open ? 200 : 403;
    response.end(JSON.stringify(open ? (answers[pathname] ?? null) : { authError: 'invalid_token' }));
  });
  return new Promise((done) => server.listen(port, '127.0.0.1', done));
}

function stopServing(): void {
  server.close();
  server.closeAllConnections();
}

beforeAll(async () => {
  await servePractice();
  port = (server.address() as AddressInfo).port;
  application = await startApplication((data) => {
    writeJson(join(data, 'lang.json'), { lang: 'fr' });
    writeJson(join(data, 'isClient.json'), { isClient: true });
    writeJson(join(data, 'isMulti.json'), { isMulti: true });
    writeJson(join(data, 'doctors', doctor, 'name'), { name: 'Dr Anna Weber' });
    const address = { serverIpAndPort: `127.0.0.1:${port}` };
    writeJson(join(data, 'doctors', doctor, 'serverIpAndPort.json'), address);
  });
});
afterAll(async () => {
  stopServing();
  await application.stop();
});

test('a workstation connects with the server’s password, and waits for a lost server without losing what was typed', async () => {
  const page = await application.open();
  await page.locator('button ::-p-text(Dr Anna Weber)').click();
  await page.locator('::-p-aria(Mot de passe du serveur)').fill('faux');
  await page.keyboard.press('Enter');
  await page.waitForSelector('::-p-text(n’accepte pas ce mot de passe)');
  await page.locator('::-p-aria(Mot de passe du serveur)').fill(token);
  await page.keyboard.press('Enter');
  await page.waitForSelector('nav ::-p-text(Cabinet Weber)');

  await page.locator('main a ::-p-text(Interface)').click();
  const field = page.locator('::-p-aria(Nom affiché)');
  await field.fill('En cours de saisie');
  stopServing();
  await page.keyboard.press('Tab');
  await page.waitForSelector('::-p-text(Le serveur du cabinet ne répond pas.)');
  await servePractice();
  await page.waitForSelector('[role=dialog]', { hidden: true });
  expect(await field.map((input) => (input as HTMLInputElement).value).wait()).toBe('En cours de saisie');
});
