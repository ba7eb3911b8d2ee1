import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { freePort } from '#backend/server/testing-ports.ts';
import { labProgram } from '#stand-ins/lab-program.ts';
import type { Application } from './application.ts';
import { startServer, startWorkstation } from './practice.ts';

let server: Application;
let workstation: Application;

beforeAll(async () => {
  // The port has to be known before either application starts, because both are given the same
  // one.
  const port = await freePort();
  [server, workstation] = await Promise.all([startServer(port), startWorkstation(port)]);
});
afterAll(async () => {
  // The optional calls cover a start that failed, when these variables are still unset.
  await workstation?.stop();
  await server?.stop();
});

test('a workstation collects results, which the server’s window shows with their patient and their alarms', async () => {
  const main = join(workstation.data, 'regibox');
  const lab = labProgram(join(main, 'Weber 90000001'));
  const result = { matricule: '1985031512345', value: 10.2 };
  lab.deliver('result', result);
  // The same content goes out under a second name, so that the row count further down can tell
  // whether it was taken twice.
  lab.deliver('result-again', result);
  lab.deliver('stranger', { matricule: '1999010100000', surname: 'INCONNU', reference: 'R-2' });
  const incoming = await server.openPage('/notifications');

  const settings = await workstation.openPage('/practice/regibox');
  const folder = settings.locator('::-p-aria(Dossier de Regibox)');
  await folder.fill(join(main, 'missing'));
  await settings.locator('::-p-text(Récupérer les résultats sur ce poste)').click();
  await settings.waitForSelector('[role=alert] ::-p-text(Ce dossier est introuvable.)');
  // The switch stays on after the refusal, so correcting the path is enough to start collecting.
  await settings.waitForSelector('[role=switch]:checked:enabled');
  await folder.fill(main);
  await settings.keyboard.press('Enter');
  await settings.waitForSelector('::-p-text(Weber 90000001)');
  await settings.waitForSelector('[role=alert]', { hidden: true });

  // The text is put between double quotes in the XPath, so it must not contain one itself.
  const rowOf = (text: string) =>
    `::-p-xpath(//*[@role="grid"]//*[self::tr or @role="row"][contains(., "${text}")])`;
  await incoming.waitForSelector(rowOf('Muller'));
  // Three files were delivered but two rows are expected: the repeated delivery gets none of its
  // own.
  await expect.poll(async () => (await incoming.$$(rowOf('HEMATOLOGIE'))).length).toBe(2);
  await incoming.locator(rowOf('Muller')).click({ offset: { x: 60, y: 10 } });
  const alarm = await incoming.waitForSelector('tr[data-out-of-range=low]');
  // The row's textContent joins its cells without a space, hence the name directly followed by the
  // value.
  expect(await alarm!.evaluate((row) => row.textContent)).toContain('Hémoglobine10.2');

  // A corrected version arrives while a note is being typed.
  await incoming.bringToFront();
  await incoming.type('textarea[aria-label=Note]', 'À rappeler');
  await settings.bringToFront();
  // Either name may be the stored one.
  lab.deliver('result', { ...result, value: 9.1 });
  lab.deliver('result-again', { ...result, value: 9.2 });
  // The slash changes the typed path but not the folder it names; the plain path is submitted
  // again further down.
  await folder.fill(`${main}/`);
  await settings.keyboard.press('Enter');
  await incoming.bringToFront();
  await incoming.waitForSelector('::-p-text(remplacé par une nouvelle version)');
  expect(await incoming.$eval('textarea', ({ value }) => value)).toBe('À rappeler');

  // The next part of the request doesn't hide the low haemoglobin.
  lab.deliver('culture', { ...result, title: 'BACTERIOLOGIE', analysis: 'Frottis', value: 20 });
  await settings.bringToFront();
  await folder.fill(main);
  await settings.keyboard.press('Enter');
  const board = await server.openPage('/tasks');
  await board.locator('[data-task] ::-p-text(BACTERIOLOGIE)').click();
  await board.waitForSelector('aside section[aria-label=BACTERIOLOGIE] ::-p-text(Frottis)');
  await board.waitForSelector('aside section[aria-label=HEMATOLOGIE] tr[data-out-of-range=low]');
  // Each says when it came, and whether it is complete.
  const parts = await board.$$eval('aside section', (parts) => parts.map(({ textContent }) => textContent));
  // A section's text has to begin with its title, followed without a space by date, time and the
  // word Complet. The order of the sections is free.
  for (const title of ['BACTERIOLOGIE', 'HEMATOLOGIE'])
    expect(parts).toContainEqual(
      expect.stringMatching(String.raw`^${title}\d\d/\d\d/\d{4} \d\d:\d\dComplet`),
    );
});
