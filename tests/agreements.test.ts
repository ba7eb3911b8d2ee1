import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import { onlineBackend } from '#stand-ins/online/backend.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import { served, startServer, startWorkstation } from './practice.ts';

test('a workstation postpones the user agreement, the server signs it, and the agenda asks for its own', async () => {
  // A mail without a code keeps the last one, so a later mail can't wipe out what is typed below.
  let code = '';
  const service = await testStandIn(
    'VUZO_ONLINE_BACKEND',
    onlineBackend({ sendMail: (mail) => (code = mail.code ?? code) }),
  );
  const port = await freePort();
  const [server, workstation] = await Promise.all([startServer(port), startWorkstation(port)]);
  onTestFinished(async () => void (await Promise.all([server.stop(), workstation.stop()])));

  const page = await server.openPage('/misc/user-agreement');
  const click = (label: string) => page.locator(`button ::-p-text(${label})`).click();
  service.next('refuse');
  await click('Recevoir le code');
  await page.waitForSelector('::-p-text(injoignable)');
  await page.waitForSelector('button ::-p-text(Plus tard)');
  await page.locator('button:not([data-loading]) ::-p-text(Recevoir le code)').click();
  await page.waitForSelector('#signature-code:focus');
  // This is surely a wrong code: only if the mailed one happens to be 000000 does it type 111111.
  // The line break submits it.
  await page.keyboard.type(code === '000000' ? '111111\n' : '000000\n');
  await page.waitForSelector('::-p-text(Code invalide ou expiré)');
  await page.locator('#signature-code').fill(code);
  await page.keyboard.press('Enter');
  await page.waitForSelector('::-p-text(Adresse confirmée)');
  expect(await page.$('[role=dialog] [type=checkbox]:disabled')).not.toBeNull();
  await page.waitForSelector('[aria-label="Texte du document"]:focus');
  // The box was disabled a moment ago and opens once the text has been scrolled to its end.
  await page.keyboard.press('End');
  await page.locator('[role=dialog] [type=checkbox]:enabled').click();

  const other = await workstation.openPage('/misc/user-agreement');
  await other.locator('button ::-p-text(Remettre à demain)').click();
  await other.waitForSelector('::-p-text(reproposé ultérieurement)');

  // Somebody else's postponement doesn't take the dialog away from the signer.
  await page.bringToFront();
  await click('Signer');
  await page.waitForSelector('::-p-text(Une copie a été envoyée)');
  // Nobody reloads the workstation's page: the signature given on the server has to reach it by
  // itself.
  await other.waitForSelector('[data-document-preview] canvas');

  // The online agenda's documents replace the server's agenda until they are signed.
  const db = new Database(join(server.data, 'multi-corvan-tide', served.code, 'db.db'));
  // Written straight into the database of the running server, so no page has to set up the online
  // agenda first.
  db.run`INSERT INTO settings (key, value) VALUES ('doctorArveloExternalId', '7'), ('agendaActivatedAt', '2026-01-01')`;
  db.close();
  await page.locator('nav a[href="/calendar"]').click();
  await page.waitForSelector('main ::-p-text(documents à signer)');
  await page.locator('[role=dialog] button ::-p-text(Plus tard)').click();
  await page.waitForFunction(() => location.pathname.startsWith('/patients'));
});
