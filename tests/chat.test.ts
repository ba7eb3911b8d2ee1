/*
 * Tests the chat between a practice and a patient's app, with a server, a workstation and a
 * simulated online backend running together. Messages written in the backend must appear on the
 * workstation's page, and what the page sends is read back from the backend. All tests share one
 * page and one growing conversation, so they must run in order, each taking up the page as the
 * previous one left it. Switching the backend off and on produces the failed sends whose retries,
 * drafts and corrections the later tests follow.
 */
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { testAccount } from '#backend/online/testing.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import { makeVerifier, newMethod } from '#backend/users/passwords.ts';
import { type AppAccount, Backend, type RegisteredDoctor } from '#stand-ins/online/backend.ts';
import type { Application } from './application.ts';
import { goOnline, startOnlineServices } from './online-agenda.ts';
import { served, startServer, startWorkstation } from './practice.ts';

const backend = new Backend();
const account: AppAccount = testAccount({ id: 501, firstName: 'Élise', lastName: 'Muller' });
backend.accounts.push(account);
let services: Awaited<ReturnType<typeof startOnlineServices>>;
/**
 * Assigned while the server's data is being prepared, so it can be used only after setup has
 * finished.
 */
let doctor: RegisteredDoctor;
let server: Application;
let workstation: Application;
let page: Page;
let port: number;

/**
 * Opens a connection for one piece of work and closes it even if that work throws. The callback
 * must be synchronous: one that returned a promise would find the database closed before it had
 * finished.
 */
const inDatabase = <Result>(data: string, use: (db: Database) => Result): Result => {
  const db = new Database(join(data, 'multi-corvan-tide', served.code, 'db.db'));
  try {
    return use(db);
  } finally {
    db.close();
  }
};

beforeAll(async () => {
  services = await startOnlineServices(backend);
  port = await freePort();
  // Computed ahead because the database callback below can't await. The plain word is typed at
  // sign-in and sent as a header by the API test.
  const password = await makeVerifier('anna', newMethod());
  // Both sides get the same port, chosen beforehand, and start at the same time, so the
  // workstation may be up before the server answers.
  [server, workstation] = await Promise.all([
    startServer(port, async (data) => {
      doctor = await goOnline(data, backend);
      inDatabase(data, (db) => {
        db.run`INSERT INTO users (password, is_admin, denied_permissions) VALUES (${password}, 1, '[]')`;
        // Ties local patient 1 to the app account with id 501. Patient 2 gets no such link here,
        // which a later test relies on.
        db.run`UPDATE patients SET backend_patient_id = 501 WHERE id = 1`;
        // The task belongs to the linked patient, so a message started from it ends up in the same
        // conversation.
        db.run`INSERT INTO tasks (uuid, title, source, labels, patient_id, change_no, created_at)
          VALUES ('call', 'Rappeler', 'manual', '[]', 1, 1, '2026-12-01T08:00:00.000Z')`;
      });
    }),
    startWorkstation(port),
  ]);
  // A refused connection makes fetch reject, and the wait tries again for up to a minute. Any HTTP
  // answer ends it, even an error status, since only reachability matters here.
  await vi.waitFor(() => fetch(`http://127.0.0.1:${port}/`), 60_000);
  page = await workstation.open();
  page.setDefaultTimeout(25_000);
  await page.locator('main button ::-p-text(Dr Anna Weber)').click();
  await page.locator('input[type=password]').fill('anna');
  await page.keyboard.press('Enter');
  await page.waitForSelector('nav a[href="/misc"]');
});
afterAll(async () => {
  await workstation.stop();
  await server.stop();
  await services.close();
});

/**
 * A function rather than a value, so that polling reads the messages afresh each time. A message
 * that has not been opened gives undefined instead of throwing.
 */
const onPhone = () => backend.chat.messages.map(({ opened }) => opened?.body);

test('a patient’s question shows at once, is answered and corrected, and his photo is filed', async () => {
  backend.chat.write(account, doctor, 'Puis-je arrêter le traitement ?');
  // The count on the rail, without opening anything.
  await page.waitForSelector('nav a[href="/chat"] ::-p-text(1)');
  await page.locator('nav a[href="/chat"]').click();
  await page.locator('nav button ::-p-text(Muller Élise)').click();
  await page.waitForSelector('[role=log] ::-p-text(Puis-je arrêter le traitement ?)');
  // The focus must arrive by itself after the conversation opens, since the next keys are typed
  // without a click.
  await page.waitForSelector('textarea:focus');
  // The line break at the end is typed as Enter, which sends the message.
  await page.keyboard.type('Non, encore 5 jours.\n');
  await expect.poll(onPhone).toContain('Non, encore 5 jours.');
  await page.waitForSelector('[role=log] article[data-own] ::-p-text(Non, encore 5 jours.)');

  // Only the practice's own messages carry data-own, so this opens the menu of the answer and not
  // that of the question.
  await page.locator('article[data-own] [aria-label="Actions du message"]').click();
  await page.locator('[role=menuitem] ::-p-text(Modifier)').click();
  await page.waitForFunction(() => document.querySelector('textarea')?.value === 'Non, encore 5 jours.');
  // Eight steps delete "5 jours." and leave "Non, encore ", so typing the new ending gives "Non,
  // encore 6 jours.".
  for (let step = 0; step < 8; step++) await page.keyboard.press('Backspace');
  await page.keyboard.type('6 jours.\n');
  await expect.poll(onPhone).toContain('Non, encore 6 jours.');

  // The smallest PNG there is.
  const bytes = Buffer.from(
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
    'base64',
  );
  backend.chat.write(account, doctor, 'Voilà la photo', { name: 'bras.png', bytes });
  await page.locator('[role=log] button[aria-label="bras.png"]').click();
  await page.locator('::-p-text(Classer dans le dossier)').click();
  // Each poll opens the database anew. The list must equal one row, which shows that the photo was
  // filed once, under local patient 1 and not under the account number 501.
  await expect
    .poll(() => inDatabase(server.data, (db) => db.all`SELECT patient_id, source FROM files`), {
      timeout: 20_000,
    })
    .toEqual([{ patient_id: 1, source: 'from-patient' }]);
});

test('other programs of the practice write too, and read failures from the answer', async () => {
  // Posts to the chat API and returns the status with the parsed answer. Paths ending in /files
  // are sent as a form, the others as JSON. The form gets no content type here, because fetch has
  // to add the boundary itself.
  async function ask(path: string, fields: object) {
    const headers = { authorization: served.token, 'x-user-password': 'anna' };
    const body = new FormData();
    // The form turns numbers into text, so 99 becomes "99", while a File stays a file. For JSON
    // requests the form is filled but not used.
    for (const [name, value] of Object.entries(fields)) body.set(name, value);
    const form = path.endsWith('/files');
    const response = await fetch(`http://127.0.0.1:${port}/api/chat/conversations/${path}`, {
      method: 'POST',
      headers: form ? headers : { ...headers, 'content-type': 'application/json' },
      body: form ? body : JSON.stringify(fields),
    });
    return [response.status, await response.json()];
  }
  const text = { body: 'Du secrétariat', senderRole: 'secretary' };
  expect(await ask('501/messages', text)).toMatchObject([
    200,
    { success: true, message: { body: text.body, senderRole: 'secretary' } },
  ]);
  // A malformed request gets 400, but a message that can't be delivered gets 200 with success
  // false, so callers must read the body and not just the status.
  expect(await ask('999/messages', text)).toMatchObject([200, { success: false, error: 'no_patient_key' }]);
  expect(await ask('501/messages', { body: '' })).toMatchObject([400, { error: 'Invalid sender role' }]);
  const file = { sender_role: 'secretary', file: new File(['Plan'], 'plan.txt') };
  expect(await ask('501/files', file)).toMatchObject([200, { message: { file: { name: 'plan.txt' } } }]);
  const nothing = { sender_role: 'secretary' };
  expect(await ask('501/files', nothing)).toMatchObject([400, { error: 'No file uploaded' }]);
  // No file is attached, but a stored document is named, so the answer concerns that document and
  // not the absent upload.
  const gone = { ...nothing, kind: 'files', document_id: 99, local_patient_id: 1 };
  expect(await ask('501/files', gone)).toMatchObject([200, { error: 'dossier_document_unavailable' }]);
});

test('who asks for a patient without the app is shown no other’s conversation', async () => {
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=log]');
  // Replacing the history state raises no event, so popstate is dispatched by hand to make the
  // page notice it. The previous state is returned so that the conversation can be restored
  // afterwards.
  const opened = await page.evaluate(() => {
    const { state } = history;
    const asked = { usr: { chatWith: { patientId: 2 } }, key: 'asked', idx: 0 };
    history.replaceState(asked, '');
    dispatchEvent(new PopStateEvent('popstate', { state: asked }));
    return state;
  });
  await page.waitForSelector('main section ::-p-text(N’utilise pas l’application)');
  // Without a text box, nothing can be typed into the conversation that was open before.
  expect(await page.$('main textarea')).toBeNull();
  // Puts the earlier state back, because the following tests expect a conversation with its text
  // box.
  await page.evaluate((state) => {
    history.replaceState(state, '');
    dispatchEvent(new PopStateEvent('popstate', { state }));
  }, opened);
  await page.waitForSelector('main textarea');
});

test('a message to the patient of a task can be written at once', async () => {
  await page.locator('nav a[href^="/tasks"]').click();
  await page.locator('main article ::-p-text(Rappeler)').click();
  await page.locator('aside button ::-p-text(Message)').click();
  await page.locator('main textarea').click();
  await page.keyboard.type('Le résultat est là.\n');
  await expect.poll(onPhone).toContain('Le résultat est là.');
});

test('what can’t leave stays written, and leaves later', async () => {
  await page.keyboard.press('Escape');
  backend.isDown = true;
  await page.locator('textarea').click();
  await page.keyboard.type('Passez demain\n');
  await page.waitForSelector('[role=log] ::-p-text(Pas envoyé.)');
  // The first click opens a menu, and only its entry opens the file chooser, so the two clicks are
  // chained while the wait for the chooser already runs.
  const [chooser] = await Promise.all([
    page.waitForFileChooser(),
    page
      .locator('[aria-label="Joindre"]')
      .click()
      .then(() => page.locator('[role=menuitem] ::-p-text(de cet ordinateur)').click()),
  ]);
  // This test's own source is the attachment, which is why the log is searched for chat.test.ts
  // below.
  await chooser.accept([import.meta.filename]);
  await page.waitForSelector('::-p-text(Envoyer (1))');
  // A look elsewhere keeps the file beside its conversation.
  await page.locator('nav a[href="/misc"]').click();
  // Waits until the conversation has really gone; going back earlier could find the old text box
  // and prove nothing.
  await page.waitForSelector('textarea', { hidden: true });
  await page.evaluate(() => history.back());
  await page.waitForSelector('::-p-text(Envoyer (1))');
  await page.locator('textarea').click();
  // The text has already moved to the log as unsent, so Enter in the empty box sends the file
  // alone.
  await page.keyboard.press('Enter');
  await page.waitForSelector('[role=log] ::-p-text(chat.test.ts)');
  // Pressed as a key, F5 lets the page ask about unsent work first. The reload further down does
  // not answer any such question.
  await page.keyboard.press('F5');
  await page.waitForSelector('[role=dialog] ::-p-text(Pas encore envoyé)');
  await page.locator('[role=dialog] button ::-p-text(Continuer la saisie)').click();
  await page.waitForSelector('[role=dialog]', { hidden: true });
  // Closed in the middle of sending: the text can leave later, and the file is asked for again.
  await page.reload();
  await page.locator('nav button ::-p-text(Muller Élise)').click();
  await page.waitForSelector('[role=log] ::-p-text(Joignez ce fichier à nouveau)');
  backend.isDown = false;
  await page.locator('[role=log] ::-p-text(Réessayer)').click();
  await expect.poll(onPhone).toContain('Passez demain');
  // The failed attempt and the retry together must deliver the text once, not twice.
  expect(onPhone().filter((body) => body === 'Passez demain')).toHaveLength(1);
});

test('a text that failed doesn’t overtake its correction, and what is half typed stays', async () => {
  const log = (text: string) => page.waitForSelector(`[role=log] ::-p-text(${text})`);
  const typed = () => page.$eval('textarea', ({ value }) => value);
  backend.isDown = true;
  await page.locator('textarea').click();
  await page.keyboard.type('Prenez 2 comprimés.\n');
  // Looks at the last message only, so that an older unsent one can't satisfy the wait.
  await page.waitForSelector('[role=log] article:last-of-type ::-p-text(Réessayer)');
  backend.isDown = false;
  await page.keyboard.type('Non, pardon : 1 seul.\n');
  await expect.poll(onPhone).toContain('Non, pardon : 1 seul.');
  // Requires a status line as well as the text, so the buttons found through it belong to the
  // failed message and not to its correction.
  const failed = 'article:has([role=status])::-p-text(Prenez 2)';
  await page.locator(`${failed} button::-p-text(Réessayer)`).click();
  // Retrying sends nothing here: the practice has written since, and the old dose would arrive
  // after its correction.
  await log('Le cabinet a écrit depuis');
  expect(onPhone()).not.toContain('Prenez 2 comprimés.');
  await page.locator(`${failed} button::-p-text(Abandonner)`).click();
  await page.waitForSelector(failed, { hidden: true });

  // After a look elsewhere, typing goes on at the end.
  await page.locator('textarea').click();
  await page.keyboard.type('À demain');
  await page.locator('nav a[href="/misc"]').click();
  await page.waitForSelector('textarea', { hidden: true });
  await page.evaluate(() => history.back());
  // No click is made after coming back, so this checks that the box takes the focus again and that
  // the caret stands behind the draft.
  await page.waitForSelector('textarea:focus');
  await page.keyboard.type(', 10 h');
  expect(await typed()).toBe('À demain, 10 h');

  // Another window sends the draft that both show.
  const other = await page.browser().newPage();
  await other.goto(new URL('/', page.url()).href);
  // The list of keys is taken before the loop, so removing entries on the way skips none.
  await other.evaluate(() => {
    for (const key of Object.keys(localStorage))
      if (key.startsWith('chat-draft ')) localStorage.removeItem(key);
  });
  await other.close();
  await page.bringToFront();
  await expect.poll(typed).toBe('');

  const corrected = 'article[data-own]::-p-text(1 seul)';
  await page.locator(`${corrected} [aria-label="Actions du message"]`).click();
  await page.locator('[role=menuitem] ::-p-text(Modifier)').click();
  await expect.poll(typed).toBe('Non, pardon : 1 seul.');
  // Half a correction is left and taken up again, as the plain draft was before: the text and its
  // link to the corrected message must both survive.
  await page.keyboard.type(' Le soir.');
  await page.locator('nav a[href="/misc"]').click();
  await page.waitForSelector('textarea', { hidden: true });
  await page.evaluate(() => history.back());
  await expect.poll(typed).toBe('Non, pardon : 1 seul. Le soir.');
  await page.locator('textarea').click();
  await page.keyboard.press('Enter');
  await expect.poll(onPhone).toContain('Non, pardon : 1 seul. Le soir.');
});
