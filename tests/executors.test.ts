import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { Page } from 'puppeteer-core';
import { afterEach, expect, test, vi } from 'vitest';
import { pdfFromTextPages } from '#backend/files/demo/text-pdf.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import { demoAccess } from '#shared/demo-access.ts';
import { MAIN_EXECUTOR } from '#shared/tasks/main-executor.ts';
import { shippedInstructions } from '#shared/tasks/shipped.ts';
import { aiProvider } from '#stand-ins/ai/models.ts';
import { taskMind } from '#stand-ins/ai/task-mind.ts';
import { startStandIn } from '#stand-ins/harness.ts';
import { inDatabase } from './agenda-practice.ts';
import { type Application, startApplication } from './application.ts';
import { addPractice, startServer, startWorkstation } from './practice.ts';

const applications: Application[] = [];
afterEach(async () => {
  vi.unstubAllEnvs();
  // Stops the last one first, so a workstation goes before its server. Splicing empties the list
  // for the next test.
  for (const application of applications.splice(0).toReversed()) await application.stop();
});

const doctor = '90000001';
const LETTER = 'Compte rendu de radiologie';

/** A scanned letter that is in no record, and its task. */
async function addScannedLetter(data: string): Promise<void> {
  // Sixteen bytes written as 32 digits. The file lies at documents/ab/abab….pdf and the row below
  // holds the same bytes, so the two must agree for the scan to be found.
  const hex = 'ab'.repeat(16);
  const path = join(data, 'files', doctor, 'documents', hex.slice(0, 2), `${hex}.pdf`);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, await pdfFromTextPages([[LETTER, 'Matricule 1985031512345']]));
  inDatabase(data, doctor, (db) => {
    // Names no patient, and its title differs from the heading of the letter; both change only
    // when the letter is filed.
    db.run`INSERT INTO files (id, uuid, name, type, source, title, created_at)
      VALUES (1, ${Buffer.from(hex, 'hex')}, 'scan.pdf', 'pdf', 'scan', 'Scan du matin', '2026-12-01 08:00:00')`;
    db.run`INSERT INTO tasks (uuid, file_id, doc_name, source, labels, change_no, created_at)
      VALUES ('scan-task', 1, 'scan.pdf', 'scan', '[]', 1, '2026-12-01T08:00:00.000Z')`;
    // Brings the counter level with the number that the new task carries.
    db.run`UPDATE tasks_state SET change_no = 1`;
  });
}

/**
 * Finds an element by its tag or its role and by a part of its text, with runs of white space
 * taken as one. The text goes into a quoted XPath string, so it may hold no double quotes.
 */
const click = (page: Page, text: string, role = 'button') =>
  page
    .locator(`::-p-xpath(//*[self::${role} or @role="${role}"][contains(normalize-space(.), "${text}")])`)
    .click();

/** Lists that are closed stay in the page. */
const pick = (page: Page, text: string) =>
  page.waitForFunction(
    (text) => {
      const options = [...document.querySelectorAll<HTMLElement>('[role=option]')];
      const found = options.find((option) => option.checkVisibility() && option.textContent?.includes(text));
      found?.click();
      return !!found;
    },
    {},
    text,
  );

test('an AI with a key of the practice files a scanned letter, and says why it can’t when its service is away', async () => {
  const service = await startStandIn(aiProvider('openai', { key: demoAccess.aiKey, minds: [taskMind] }));
  vi.stubEnv('VUZO_OPENAI', `${service.address}/`);
  const application = await startApplication(async (data) => {
    addPractice(data);
    await addScannedLetter(data);
  });
  applications.push(application);

  const page = await application.openPage('/practice/tasks/settings?tab=ai');
  await click(page, 'Ajouter une IA avec une clé');
  await click(page, 'OpenAI', 'menuitem');
  const type = async (label: string, text: string) => {
    // The role is part of the search, since other elements can bear the same name.
    const field = (await page.waitForSelector(`::-p-aria([name="${label}"][role="textbox"])`))!;
    await field.focus();
    await page.keyboard.type(text);
    await page.keyboard.press('Enter');
  };
  await type('Clé', demoAccess.aiKey);
  // Once saved, the key is shown by its beginning and end alone.
  await page.waitForSelector('::-p-text(dem…6789)');
  const model = await page.waitForSelector('input[maxlength="200"]');
  await model!.type('gpt-5.4');
  await page.keyboard.press('Enter');
  await click(page, 'Essayer');
  await page.waitForSelector('[role=status] ::-p-text(La clé et le modèle fonctionnent)');
  // Both instructions go to it.
  await click(page, 'Tableau', 'tab');
  // XPath counts from 1. The input sought is the first one after the nth label.
  for (const index of [1, 2]) {
    const workers = await page.waitForSelector(
      `::-p-xpath((//label[contains(., "IA qui s’en charge")])[${index}]/following::input[1])`,
    );
    await workers!.click();
    await pick(page, 'OpenAI');
  }
  // No button saves this choice, so the stored settings are polled until both instructions name an
  // executor.
  await expect
    .poll(() =>
      inDatabase(application.data, doctor, (db) => {
        const { instructions } = JSON.parse(
          db.value<string>`SELECT value FROM settings WHERE key = 'task-settings'`!,
        );
        return instructions.filter(({ executorUuid }: { executorUuid?: string }) => executorUuid).length;
      }),
    )
    .toBe(2);

  await page.goto(new URL('/tasks?task=90000001:scan-task', page.url()).href);
  // Expects a task that is assigned to nobody, as its button is found by "Personne". The search
  // must have the focus before the typing starts.
  const assign = async (typed: string) => {
    await page.locator('aside button ::-p-text(Personne)').click();
    await page.waitForSelector('[aria-label="Chercher une personne"]:focus');
    await page.keyboard.type(`${typed}\n`);
  };
  // What nobody is called chooses nobody, and can be corrected.
  await assign('classr');
  // The search has kept its text and its focus: "classr" loses its last letter and becomes "class
  // courrier", which does find the instruction.
  await page.keyboard.press('Backspace');
  await page.keyboard.type(' courrier\n');
  await click(page, 'Commencer maintenant');
  const filed = () =>
    inDatabase(application.data, doctor, (db) => db.value`SELECT title FROM files WHERE patient_id = 1`);
  // The title comes from the letter's own text, and the query sees it only once patient 1 has been
  // set.
  await expect.poll(filed).toBe(LETTER);
  await page.waitForSelector('aside summary ::-p-text(Terminé)');

  // The settings stay as they are and only the service goes away, so the next task gets as far as
  // calling it.
  await service.close();
  inDatabase(application.data, doctor, (db) => {
    db.run`INSERT INTO tasks (uuid, title, source, labels, change_no, created_at)
      VALUES ('call', 'Rappeler Mme Muller', 'manual', '[]', 1, '2026-12-01T08:00:00.000Z')`;
  });
  await page.goto(new URL('/tasks?task=90000001:call', page.url()).href);
  await assign('faire');
  await click(page, 'Commencer maintenant');
  // Opening the failed run shows the reason. The task itself isn't lost but waits.
  await page.locator('aside summary ::-p-text(Échoué)').click();
  await page.waitForSelector('aside ::-p-text(le service n’est pas joignable)');
  await page.waitForSelector('aside ::-p-text(La tâche attend)');
});

test('an AI program on a workstation works at the tasks of the practice server', async () => {
  const port = await freePort();
  const server = await startServer(port);
  const workstation = await startWorkstation(port);
  // The server comes first in the list, so that it is stopped last.
  applications.push(server, workstation);
  // Another Vuzo on this computer may hold the usual one.
  writeFileSync(join(workstation.data, 'mcpPort.json'), JSON.stringify({ mcpPort: await freePort() }));
  // The task is queued in the server's database, so whatever the client gets to see on the
  // workstation has come from there.
  inDatabase(server.data, doctor, (db) => {
    db.run`INSERT INTO tasks (uuid, title, source, labels, change_no, created_at, assignee_ai, ai_state, instruction_uuid)
      VALUES ('call', 'Rappeler', 'manual', '[]', 1, '2026-12-01T08:00:00.000Z', 1, 'queued', ${shippedInstructions[1]!.uuid})`;
  });
  const page = await workstation.openPage('/misc/mcp');
  await click(page, 'Activer');
  await page.waitForSelector('::-p-text(Connecter un programme)');

  // Read after the page has confirmed the activation. The file gives the local port and a token
  // for each executor, and the token is part of the address.
  const { port: local, tokens } = JSON.parse(
    readFileSync(join(workstation.data, 'mcp', 'descriptor.json'), 'utf8'),
  );
  const client = new Client({ name: 'Essai', version: '1' });
  await client.connect(
    new StreamableHTTPClientTransport(new URL(`http://127.0.0.1:${local}/mcp/${tokens[MAIN_EXECUTOR]}`)),
  );
  // Returns the first text of the answer. Most callers here parse it as JSON; the question about
  // the patient is compared as it stands.
  const call = async (name: string, args = {}) => {
    const { content } = await client.callTool({ name, arguments: args });
    return (content as { text: string }[])[0]!.text;
  };
  const { tasks } = JSON.parse(await call('list_ai_tasks'));
  await call('claim_task', { task_id: tasks[0].task_id });
  // The follow-up refers to the task it came from, and is created while that one is still claimed.
  const next = { from_task_id: tasks[0].task_id, title: 'Envoyer le rapport' };
  expect(JSON.parse(await call('create_task', next))).toMatchObject({ done: true, title: next.title });
  expect(JSON.parse(await call('complete_task', { task_id: tasks[0].task_id }))).toMatchObject({
    done: true,
  });
  const run = inDatabase(server.data, doctor, (db) => db.get`SELECT status, client FROM task_ai_runs`);
  // The run is recorded on the server, under the client's name and version joined by a space.
  expect(run).toEqual({ status: 'done', client: 'Essai 1' });

  // It reads whom the person has in front of her, and nobody else.
  expect(await call('get_current_patient_data')).toContain('No patient is open');
  await page.goto(new URL('/patients/patient-search', page.url()).href);
  await page.waitForSelector('main input:focus');
  await page.keyboard.type('muller\n');
  await page.waitForSelector('[data-patient-header] ::-p-text(Muller)');
  // Polled, because the program may learn of the opened patient a moment after the page shows her.
  await expect.poll(() => call('get_current_patient_data')).toContain('"name":"Muller Élise"');
  await client.close();
});
