/*
 * Checks that a repeated search moves to the front instead of being listed twice, and that one
 * user's searches stay out of another's list.
 */
import { expect, test } from 'vitest';
import { testPractice } from '../../app/testing.ts';

test('each user finds only his own last searches again', async () => {
  const { ask, userWithout } = testPractice();
  const secretary = await userWithout();
  for (const search of ['muller', 'thill', 'a', 'b', 'c', 'muller'])
    await secretary('add-patient-search', { search });
  expect(await secretary('get-patient-searches')).toEqual(['muller', 'c', 'b', 'a', 'thill']);
  expect(await ask('get-patient-searches')).toEqual([]);
});
