/*
 * Runs the start hook of `users` against two doctors' databases and checks what it does to rows
 * left from before. The first test covers the linking of equal people, the second the journal in
 * `task_moves`. Both write rows directly with SQL to get states that `createUser` doesn't produce.
 */
import { expect, test } from 'vitest';
import { runCall } from '../app/dispatch.ts';
import { addDoctor, testPractice } from '../app/testing.ts';
import { users } from './feature.ts';
import { createUser, listUsers } from './users.ts';

test('at start, users with one name and one password become one person, once per database', async () => {
  const [weber, klein] = [testPractice(), addDoctor()];
  await createUser(weber, 'one for both');
  await createUser(klein, 'replaced below');
  weber.db.run`UPDATE users SET name = 'Léa'`;
  // Linking compares the stored password strings, so the verifier itself is copied. 'Léa' and 'lea
  // ' both become the key 'lea'.
  klein.db
    .run`UPDATE users SET name = 'lea ', password = ${weber.db.value<string>`SELECT password FROM users`!}`;
  const uuids = () => [weber, klein].map(({ db }) => listUsers(db)[0]!.practiceUserUuid);
  const [first, second] = uuids();
  expect(second).not.toBe(first);

  await users.start?.({ runCall });
  expect(uuids()).toEqual([first, first]);

  // Name and password still match, but the first start has marked both databases as linked, so the
  // second leaves this uuid alone.
  klein.db.run`UPDATE users SET practice_user_uuid = 'separated'`;
  await users.start?.({ runCall });
  expect(uuids()).toEqual([first, 'separated']);
});

test('at start, a person’s change that an earlier version left half done reaches every doctor', async () => {
  const [weber, klein] = [testPractice(), addDoctor()];
  for (const at of [weber, klein]) {
    await createUser(at, 'secret');
    at.db.run`UPDATE users SET practice_user_uuid = 'lea', name = 'Lea'`;
  }
  const change = { uuid: 'lea', name: 'Léa Klein', doctors: [weber.doctor, klein.doctor, '30000003'] };
  for (const [kind, payload] of [
    ['person', JSON.stringify(change)],
    ['person', 'cut off {'],
    ['task', '{}'],
  ])
    weber.db.run`INSERT INTO task_moves (kind, payload, started_at) VALUES (${kind}, ${payload}, '')`;

  await users.start?.({ runCall });
  expect([weber, klein].map(({ db }) => listUsers(db)[0]!.name)).toEqual(['Léa Klein', 'Léa Klein']);
  // The whole change has left the journal, third doctor included. The cut-off payload can't be
  // parsed and stays, and the query passes over entries of kind 'task'.
  expect(weber.db.all`SELECT kind, payload FROM task_moves`).toEqual([
    { kind: 'person', payload: 'cut off {' },
    { kind: 'task', payload: '{}' },
  ]);
});
