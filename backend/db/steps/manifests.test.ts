/*
 * Checks that `numberSteps` throws on a repeated or a skipped step number and names the offending
 * file.
 */
import { expect, test } from 'vitest';
import { numberSteps } from './steps.ts';

test.each([
  [['./174-a.ts', './175-b.ts', './175-c.ts'], './175-c.ts'],
  [['./174-a.ts', './176-b.ts'], './176-b.ts'],
])('schema steps %j are refused', (files, culprit) => {
  expect(() => numberSteps(Object.fromEntries(files.map((file) => [file, () => {}])))).toThrow(culprit);
});
