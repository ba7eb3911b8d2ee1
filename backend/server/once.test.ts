/*
 * Checks over real connections that an operation marked as once inserts a single row for each key.
 * The first test repeats a call through the workstation's own client after a lost answer, the
 * second sends plain HTTP requests. Each uses another doctor, so their rows don't mix.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { z } from 'zod';
import { setDoctorClientToken, setDoctorServerIpAndPort } from '../core/data/installation.ts';
import { operation } from '../core/operation.ts';
import { askPracticeServer } from '../network/client.ts';
import { startTestServer } from './testing.ts';

let practice: Awaited<ReturnType<typeof startTestServer>>;
let isSlow = false;
const add = operation('POST organizations-once', {
  needs: 'user',
  once: true,
  status: 201,
  seconds: 1,
  input: { name: z.string() },
  async run({ name }, call) {
    // The insert happens before the wait, so the row exists when the caller gives up after its one
    // second. A repetition with the same key gets the stored answer.
    const answer = call.once(() => call.db.run`INSERT INTO payer_organizations (name) VALUES (${name})`);
    // The workstation gives up while the row is already there.
    if (isSlow) await wait(2000);
    return answer;
  },
});

beforeAll(async () => {
  practice = await startTestServer({ add });
});
afterAll(() => practice.stop());

test('a workstation that repeats a call whose answer was lost creates nothing twice', async () => {
  const { doctor, db, token, port } = practice.doctors[0];
  setDoctorServerIpAndPort(`127.0.0.1:${port}`, doctor);
  setDoctorClientToken(token, doctor);
  const ask = (name: string) => askPracticeServer(add, { name }, { doctor, password: null, key: 'a' });
  // The pattern also matches "Commune de Mersch", so a row wrongly added by the third call would
  // be counted.
  const count = () => db.value`SELECT count(*) FROM payer_organizations WHERE name LIKE 'Commune%'`;

  isSlow = true;
  await expect(ask('Commune')).rejects.toMatchObject({ code: 'server_unreachable' });
  isSlow = false;
  const answer = await ask('Commune');
  expect(count()).toBe(1);
  // The same key with another input is no repetition: it is refused, and the refusal carries the
  // first answer.
  await expect(ask('Commune de Mersch')).rejects.toMatchObject({
    code: 'already_stored',
    detail: { answer },
  });
  expect(count()).toBe(1);
});

test('other programs send the key in the same header', async () => {
  const { db, token, port } = practice.doctors[1];
  const send = async (key: string) => {
    const headers = { authorization: token, 'content-type': 'application/json', 'Idempotency-Key': key };
    const body = JSON.stringify({ name: 'Commune' });
    const answer = await fetch(`http://127.0.0.1:${port}/api/organizations-once`, {
      method: 'POST',
      headers,
      body,
    });
    return answer.json();
  };
  expect(await send('a')).toEqual(await send('a'));
  await send('b');
  // Three requests with the same name leave two rows, because the key decides and not the content.
  expect(db.value`SELECT count(*) FROM payer_organizations WHERE name = 'Commune'`).toBe(2);
});
