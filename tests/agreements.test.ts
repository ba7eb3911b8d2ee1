import { expect, onTestFinished, test } from 'vitest';
import { freePort } from '#backend/server/testing-ports.ts';
import { onlineBackend } from '#stand-ins/online/backend.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import { startServer, startWorkstation } from './practice.ts';

test('a workstation postpones the user agreement, and the server signs it and shows the proof', async () => {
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
  await page.keyboard.type(code === '000000' ? '111111\n' : '000000\n');
  await page.waitForSelector('::-p-text(Code invalide ou expiré)');
  await page.locator('#signature-code').fill(code);
  await page.keyboard.press('Enter');
  await page.waitForSelector('::-p-text(Adresse confirmée)');
  expect(await page.$('[role=dialog] [type=checkbox]:disabled')).not.toBeNull();
  await page.focus('[aria-label="Texte du document"]');
  await page.keyboard.press('End');
  await page.locator('[role=dialog] [type=checkbox]:enabled').click();

  const other = await workstation.openPage('/misc/user-agreement');
  await other.locator('button ::-p-text(Remettre à demain)').click();
  await other.waitForSelector('::-p-text(reproposé ultérieurement)');

  // Somebody else's postponement doesn't take the dialog away from the signer.
  await page.bringToFront();
  await click('Signer');
  await page.waitForSelector('::-p-text(Une copie a été envoyée)');
  await other.waitForSelector('[data-document-preview] canvas');
}, 90_000);
