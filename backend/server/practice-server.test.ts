/*
 * Sends raw HTTP requests to one running practice server and checks what comes back for
 * credentials, bodies, failures and broken connections. Small routes, each with its own need,
 * stand beside the server's real ones. The tests share their state and depend on their order: the
 * first starts without users and creates "chef de cabinet", whose password later tests send.
 * Guessing passwords comes near the end because it blocks even the right one, and the test after
 * it needs only a token.
 */
import { createHash } from 'node:crypto';
import { request as httpRequest } from 'node:http';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { z } from 'zod';
import { readActivityLog } from '../core/calls/activity-log.ts';
import { rowId } from '../core/calls/fields.ts';
import { operation } from '../core/operation.ts';
import { firstInstallId, markAsCopy, renewInstallId } from '../db/install-id.ts';
import { othersHeader, passwordHeader } from '../network/routes.ts';
import { createUser, passwordDigest } from '../users/users.ts';
import { startTestServer } from './testing.ts';

let practice: Awaited<ReturnType<typeof startTestServer>>;
let stopped: Promise<unknown> | undefined;
/**
 * Returns the doctor for whom it runs. The everybody route calls it through ofPractice, so each
 * answer names the doctor that gave it.
 */
const whose = operation('GET whose', { needs: 'user', run: (_, call) => call.doctor });
const routes = {
  station: operation('GET inbox/names', { needs: 'token', run: () => 'names' }),
  settings: operation('GET delicate', { needs: 'settings.access', run: () => 'settings' }),
  chat: operation('GET chat', { needs: 'chat.access', run: () => 'chat' }),
  row: operation('GET rows/:id', { needs: 'user', input: { id: rowId }, run: ({ id }) => id }),
  echo: operation('POST echo', {
    needs: 'user',
    input: { a: z.unknown().optional() },
    run: (input) => input,
  }),
  word: operation('GET word', { needs: 'user', input: { q: z.string() }, run: ({ q }) => q }),
  fault: operation('GET fault', { needs: 'user', run: () => Promise.reject(new Error('secret detail')) }),
  slow: operation('POST slow', {
    needs: 'token',
    run: (_, { signal }) =>
      new Promise((resolve) => {
        // Assigned once the operation has started, which the last test polls for. The operation
        // ends only when its signal fires.
        stopped = new Promise((stop) => signal.addEventListener('abort', stop));
        void stopped.then(resolve);
      }),
  }),
  everybody: operation('GET everybody', { needs: 'user', run: (_, call) => call.ofPractice(whose, {}) }),
};

beforeAll(async () => {
  practice = await startTestServer(routes);
});
afterAll(() => practice.stop());

interface Sent {
  method?: string;
  headers?: Record<string, string>;
  body?: string | Buffer;
}

/** Sends a raw request, without the normalisation that `fetch` applies. */
function ask(path: string, { method = 'GET', headers = {}, body }: Sent = {}, doctor = 0) {
  return new Promise<{ status: number; headers: Record<string, unknown>; body: unknown }>((answer, fail) => {
    // The index selects a port, and the port alone determines the doctor whose server answers.
    const options = { port: practice.doctors[doctor]!.port, path, method, headers };
    const request = httpRequest(options, async (response) => {
      const parts: Buffer[] = [];
      for await (const part of response) parts.push(part);
      const text = Buffer.concat(parts).toString();
      // An empty body stays an empty string, since JSON.parse would throw on it. Any other answer
      // must be JSON.
      answer({ status: response.statusCode!, headers: response.headers, body: text && JSON.parse(text) });
    });
    request.on('error', fail).end(body);
  });
}
const outcome = async (path: string, headers: Record<string, string>, doctor = 0) => {
  const { status, headers: answered, body } = await ask(path, { headers }, doctor);
  // Puts status, x-auth-error header and body on one line, such as 200 - "settings", where the
  // dash means that the header is absent.
  return `${status} ${answered['x-auth-error'] ?? '-'} ${JSON.stringify(body)}`;
};
const refused = (code: string) => `403 ${code} {"authError":"${code}"}`;

test('each request is checked for token, password and right, in this order', async () => {
  const [{ token: authorization }, colleague] = practice.doctors;
  // Must run before the first createUser, or hasUsers would be true.
  expect(await outcome('/api/users/status', {})).toBe('200 - {"hasUsers":false}');
  // Existing routes, unknown ones and the root get the same refusal, so the answer doesn't reveal
  // which routes exist.
  for (const path of [
    '/api/patients',
    '/api/files/preview?fileUuid=1',
    '/api/unknown',
    '/',
    '/api/inbox/names',
  ]) {
    expect(await outcome(path, {})).toBe(refused('missing_token'));
    // The colleague's token is valid at his own port, but not at this one.
    expect(await outcome(path, { authorization: colleague.token })).toBe(refused('invalid_token'));
  }
  // Nobody has a password yet.
  expect(await outcome('/api/delicate', { authorization })).toBe('200 - "settings"');
  // Having no users opens the settings, but not every right: the chat stays closed.
  expect(await outcome('/api/chat', { authorization })).toBe(refused('permission_denied'));

  const here = practice.doctors[0];
  await createUser(here, 'chef de cabinet');
  // The spaces and accents test passwordHeader, because HTTP drops spaces around a header's value.
  // This second user has id 2, which the log check below expects.
  await createUser(here, ' à côté ', { deniedPermissions: ['settings.access'] });
  const as = (password: string) => ({ authorization, 'x-user-password': passwordHeader(password) });
  expect(await outcome('/api/delicate', { authorization })).toBe(refused('missing_user_password'));
  expect(await outcome('/api/delicate', as('faux'))).toBe(refused('invalid_user_password'));
  expect(await outcome('/api/delicate', as('chef de cabinet'))).toBe('200 - "settings"');
  expect(await outcome('/api/chat', as('chef de cabinet'))).toBe('200 - "chat"');
  expect(await outcome('/api/delicate', as(' à côté '))).toBe(refused('permission_denied'));
  // Even an unknown route asks for the password before it answers that nothing was found.
  expect(await outcome('/api/unknown', { authorization })).toBe(refused('missing_user_password'));
  // Case, doubled slashes and slashes at the end don't matter to the router. The route needs only
  // a token, so no password is sent.
  expect(await outcome('/API//Inbox/NAMES//', { authorization })).toBe('200 - "names"');

  const log = await readActivityLog(new Date().toISOString().slice(0, 10), here.doctor);
  const digest = (secret: string) => createHash('sha256').update(secret).digest('hex');
  const last = (authError: string) =>
    log.findLast(({ details }) => (details as { authError?: string }).authError === authError);
  expect(last('invalid_token')?.details).toMatchObject({ authorizationHash: digest(colleague.token) });
  // The log identifies a wrong password by passwordDigest. The next check makes sure that its
  // plain SHA-256 isn't written, unlike that of a wrong token.
  expect(last('invalid_user_password')?.details).toMatchObject({ userPasswordHash: passwordDigest('faux') });
  expect(JSON.stringify(log)).not.toContain(digest('faux'));
  expect(last('permission_denied')).toMatchObject({
    action: 'unauthorizedAccessAttempt',
    userId: 2,
    details: { path: '/api/delicate', requiredPermission: 'settings.access' },
  });
  expect(JSON.stringify(log)).not.toMatch(/faux|côté|token-/);
});

test('a page that was opened in another database is refused, but not after a restore', async () => {
  const { db, token: authorization } = practice.doctors[1];
  // Read before the database is marked as a copy and gets a new id. Pages that still send this
  // earlier id must go on working, while an id that the database never had is refused.
  const opened = firstInstallId(db);
  db.run`INSERT INTO patients (title, name, surname, address, matricule) VALUES ('', '', '', '', '')`;
  markAsCopy(db);
  renewInstallId(db);
  const from = (account: string) =>
    outcome('/api/inbox/names', { authorization, 'x-account-database': account }, 1);
  expect(await from(opened)).toMatch(/^200/);
  expect(await from('0123456789abcdef')).toContain('other_database');
});

test('a request reaches another doctor only with his token and a password there', async () => {
  const [here, colleague] = practice.doctors;
  await createUser(colleague, 'remplaçante');
  // The caller's own credentials travel in the usual headers, the colleague's in a separate one
  // under his doctor code.
  const others = (token: string, password: string | null) => ({
    authorization: here.token,
    'x-user-password': 'chef de cabinet',
    'x-other-doctors': othersHeader({ [colleague.doctor]: { token, password } }),
  });
  const own = { doctor: here.doctor, answer: here.doctor };
  const asked = async (token: string, password: string | null) =>
    (await ask('/api/everybody', { headers: others(token, password) })).body;
  // A wrong token and a missing password give the same code. The failure concerns the colleague
  // alone, and the caller's own answer still arrives.
  const failed = [{ doctor: colleague.doctor, code: 'target_doctor_unauthorized' }];
  expect(await asked('wrong', 'remplaçante')).toEqual({ answers: [own], failed });
  expect(await asked(colleague.token, null)).toEqual({ answers: [own], failed });
  expect(await asked(colleague.token, 'remplaçante')).toEqual({
    answers: [own, { doctor: colleague.doctor, answer: colleague.doctor }],
    failed: [],
  });
});

test('malformed, huge and odd requests get an answer, and the server goes on', async () => {
  const headers = { authorization: practice.doctors[0].token, 'x-user-password': 'chef de cabinet' };
  const json = { ...headers, 'content-type': 'application/json' };
  // Headers that are passed replace the default ones entirely, so an empty object sends neither
  // token nor password.
  const post = (body: string | Buffer, sent: Record<string, string> = json) =>
    ask('/api/patients', { method: 'POST', headers: sent, body }).then(({ status }) => status);
  const get = (path: string) => ask(path, { headers }).then(({ status }) => status);

  expect(await post('{"name": ')).toBe(400);
  expect(await post('{"__proto__": {"isAdmin": true}}')).toBe(400);
  // At 29,000,002 bytes with its quotes this is still within the size limit. It is refused because
  // a bare string isn't an object with fields.
  expect(await post(JSON.stringify('a'.repeat(29_000_000)))).toBe(400);
  expect(await post('a'.repeat(29_000_000), { ...headers, 'content-type': 'text/plain' })).toBe(415);
  expect(await post('<name/>', { ...headers, 'content-type': 'text/xml' })).toBe(415);
  expect(await post(Buffer.alloc(31 * 1024 * 1024, ' '))).toBe(413);
  // The same oversized body gives 403 instead of 413 without a token, because the credentials are
  // checked before the body is read.
  expect(await post(Buffer.alloc(31 * 1024 * 1024, ' '), {})).toBe(403);
  expect(await get('/api/patients/%zz')).toBe(400);
  // The id in the path wins over those in the query, as the parameters are merged last. rowId
  // turns the text into the number 1.
  expect((await ask('/api/rows/1?id=2&id=3', { headers })).body).toBe(1);
  // Two values for q don't pass as one string, so the input check refuses them.
  expect(await get('/api/word?q=a&q=b')).toBe(422);
  // The caller sees only this general message, not the "secret detail" of the thrown error.
  expect(await ask('/api/fault', { headers })).toMatchObject({
    status: 500,
    body: { message: 'Internal Server Error' },
  });
  const encoded = { ...headers, 'x-user-password': "utf-8''%zz", 'x-other-doctors': 'bnVsbA' };
  // Headers that can't be decoded lead to an ordinary refusal, not to an error 500.
  expect((await ask('/api/delicate', { headers: encoded })).status).toBe(403);
  expect(await get('/api/delicate')).toBe(200);
});

// Each row holds the type, the body and the fields expected back. An empty JSON body counts as no
// fields, and brackets build objects and lists. Index 999 lands right after index 0, so a large
// index creates no long list. Names that would reach an object's prototype are dropped.
test.each([
  ['json', '', {}],
  ['x-www-form-urlencoded', 'a=L%C3%A9a+T', { a: 'Léa T' }],
  ['x-www-form-urlencoded', 'a[b][]=1&a[b][]=2&a[c]=3', { a: { b: ['1', '2'], c: '3' } }],
  ['x-www-form-urlencoded', 'a[0][b]=1&a[0][c]=2&a[999]=3', { a: [{ b: '1', c: '2' }, '3'] }],
  ['x-www-form-urlencoded', '__proto__[a]=1&constructor[prototype][a]=1', {}],
])('a body as %s: %s', async (type, body, fields) => {
  const headers = {
    authorization: practice.doctors[0].token,
    'x-user-password': 'chef de cabinet',
    'content-type': `application/${type}`,
  };
  expect((await ask('/api/echo', { method: 'POST', headers, body })).body).toEqual(fields);
});

test('whoever guesses passwords has to wait, also with the right one', async () => {
  const [{ token: authorization }] = practice.doctors;
  const guess = (password: string) =>
    ask('/api/delicate', { headers: { authorization, 'x-user-password': password } });
  let answer = await guess('guess');
  // Each guess differs from the one before. The loop ends at the first status other than 403,
  // which must be the 429 checked next.
  for (let n = 0; answer.status === 403; n++) answer = await guess(`guess ${n}`);
  expect(answer).toMatchObject({ status: 429, body: { authError: 'too_many_attempts' } });
  expect(answer.headers['retry-after']).toMatch(/^\d+$/);
  expect(answer.headers).not.toHaveProperty('x-auth-error');
  // The right password is refused too, even without a token. This route answers in a form of its
  // own, with success and error instead of authError.
  expect(
    await ask('/api/users/validate', { headers: { 'x-user-password': 'chef de cabinet' } }),
  ).toMatchObject({
    status: 429,
    body: { success: false, error: 'too_many_attempts' },
  });
});

test('work stops for a workstation that no longer waits for it', async () => {
  const [{ token, port }] = practice.doctors;
  const leaving = new AbortController();
  const headers = { authorization: token };
  const asked = fetch(`http://127.0.0.1:${port}/api/slow`, {
    method: 'POST',
    headers,
    signal: leaving.signal,
  });
  // Leaving before the operation has started would prove nothing: stopped would still be
  // undefined, and awaiting it below would succeed at once.
  await expect.poll(() => Boolean(stopped)).toBe(true);
  leaving.abort();
  await expect(asked).rejects.toThrow();
  // Settles only if the closed connection has reached the operation's signal. Otherwise the test
  // runs into its time limit.
  await stopped;
});
