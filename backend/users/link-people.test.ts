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
  klein.db
    .run`UPDATE users SET name = 'lea ', password = ${weber.db.value<string>`SELECT password FROM users`!}`;
  const uuids = () => [weber, klein].map(({ db }) => listUsers(db)[0]!.practiceUserUuid);
  const [first, second] = uuids();
  expect(second).not.toBe(first);

  await users.start?.({ runCall });
  expect(uuids()).toEqual([first, first]);

  klein.db.run`UPDATE users SET practice_user_uuid = 'separated'`;
  await users.start?.({ runCall });
  expect(uuids()).toEqual([first, 'separated']);
});
