/*
 * Checks the order of the questions, language before role before doctor, and that false counts as
 * a known role while null doesn't.
 */
import { expect, test } from 'vitest';
import { startStage } from './start.ts';

test.each([
  [{ lang: null, isClient: null }, 'language'],
  [{ lang: null, isClient: false }, 'language'],
  [{ lang: 'fr', isClient: null }, 'role'],
  [{ lang: 'fr', isClient: false }, 'doctor'],
  [{ lang: 'fr', isClient: true }, 'doctor'],
] as const)('an installation of which %j is known asks for the %s', (known, stage) => {
  expect(startStage(known)).toBe(stage);
});
