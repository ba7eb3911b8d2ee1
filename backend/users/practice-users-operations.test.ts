/*
 * Drives the practice-users calls over HTTP against a started test server, in one long test whose
 * steps build on each other. The first doctor begins without users and Anna becomes his
 * administrator; Léa and a second doctor without users follow. Later steps use the passwords and
 * uuids that earlier ones left, so their order matters.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createDoctor } from '../doctors/doctors.ts';
import { startTestServer } from '../server/testing.ts';

let practice: Awaited<ReturnType<typeof startTestServer>>;
const [weber, klein] = ['10000001', '20000002'];

beforeAll(async () => {
  practice = await startTestServer();
  createDoctor(practice.doctors[0].doctor, { title: 'Dr', name: 'Anna', surname: 'Weber' });
});
afterAll(() => practice.stop());

/** As another program asks: by HTTP alone, at the first doctor's port. */
async function ask(op: string, data?: object, password = 'anna', passwords = {}) {
  const [{ port, token: authorization }] = practice.doctors;
  const response = await fetch(`http://127.0.0.1:${port}/api/practice-users/${op}`, {
    method: 'POST',
    headers: { authorization, 'x-user-password': password, 'content-type': 'application/json' },
    body: JSON.stringify({ data, passwords }),
  });
  type Answer = { error?: string; detail?: string; view: { people: { uuid: string }[] } };
  return (await response.json()) as Answer;
}

test('a workstation manages the people, and learns what becomes of its passwords', async () => {
  expect(await ask('create', { name: 'Anna', password: 'old' }, '')).toMatchObject({
    ok: true,
    remember: { password: 'old', doctors: [weber] },
    view: { isAdmin: true, people: [{ name: 'Anna', me: true }] },
  });
  // Once somebody has a password, a call without one is turned away before the operation runs.
  // Hence authError alone, without ok or error.
  expect(await ask('list', {}, '')).toEqual({ authError: 'missing_user_password' });
  const { uuid } = (await ask('list', {}, 'old')).view.people[0]!;
  expect(await ask('person-save', { uuid, password: 'anna' }, 'old')).toMatchObject({
    passwordChanges: [{ from: 'old', to: 'anna' }],
    view: { isAdmin: true },
  });

  const [, { db, doctor }] = practice.doctors;
  createDoctor(doctor, { title: 'Dr', name: 'Marc', surname: 'Klein' });
  // A new doctor gets the practice's administrator at once. Deleting his users makes him one whom
  // first-at accepts.
  db.run`DELETE FROM users`;
  const { view } = await ask('create', { name: 'Léa', password: 'lea', doctors: [weber] });
  // People come sorted by name: Anna at 0, Léa at 1.
  const lea = view.people[1]!.uuid;
  // Each row holds the operation, its data, the expected error and detail as one string, and a
  // password where it isn't Anna's. Where it is left out, undefined selects ask's default, 'anna'.
  for (const [op, data, refusal, password] of [
    ['constructor', {}, 'invalid'],
    ['log', { doctor: weber, date: 'today' }, 'invalid date'],
    ['create', { password: 'max' }, 'invalid doctors'],
    ['create', { password: 'lea', doctors: [weber] }, 'password_in_use'],
    ['signin-add', { doctor: klein, uuid: lea }, 'invalid doctor'],
    ['signin-add', { doctor: weber, uuid: lea }, 'invalid exists'],
    ['first-at', { doctor: weber, uuid: lea }, 'invalid doctor'],
    ['first-at', { doctor: klein, uuid: lea }, 'denied', 'lea'],
    ['remove-all', { uuid }, 'invalid admin'],
    ['remove-all', { uuid: 'nobody' }, 'not_found'],
    ['join', { uuid, otherUuid: lea }, `invalid overlap:${weber}`],
    ['separate', { doctor: weber, uuid: lea, password: 'new' }, 'invalid single'],
  ] as const) {
    const { error, detail = '' } = await ask(op, data, password);
    expect.soft(`${error} ${detail}`.trim(), op).toBe(refusal);
  }
  expect(await ask('first-at', { doctor: klein, uuid: lea })).toMatchObject({
    remember: { password: 'anna', doctors: [klein] },
  });
  // At 20000002 the password sent for that doctor comes before the caller's own, so Anna is
  // recognised, an administrator. At 10000001 only 'lea' is tried, and Léa isn't one.
  expect(await ask('list', {}, 'lea', { [klein]: 'anna' })).toMatchObject({
    view: {
      doctors: [
        { code: klein, admin: true },
        { code: weber, admin: false },
      ],
    },
  });
});
