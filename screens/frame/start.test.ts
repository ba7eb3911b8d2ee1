import { expect, test } from 'vitest';
import { startStage } from './start.ts';

const none = { lang: null, isClient: null, doctor: null } as const;

test.each([
  [none, 'language'],
  [{ ...none, lang: 'fr' }, 'role'],
  [{ ...none, lang: 'fr', isClient: false }, 'doctor'],
  [{ ...none, lang: 'fr', isClient: true }, 'doctor'],
  [{ lang: 'fr', isClient: true, doctor: '90000001' }, 'ready'],
] as const)('an installation of which %j is known shows: %s', (known, stage) => {
  expect(startStage(known as Parameters<typeof startStage>[0])).toBe(stage);
});
