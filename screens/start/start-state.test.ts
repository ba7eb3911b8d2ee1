/*
 * Checks which question or page a window shows at the start, and whether a rail stands beside it,
 * for combinations of installation and address.
 */
import { expect, test } from 'vitest';
import type { Installation, Page } from '../shell/page.ts';
import { startState } from './start-state.ts';

/**
 * Just the fields that `startState` reads, hence the cast. `/history` has no `atStart`, so its
 * address leads to the choice of a doctor.
 */
const pages = [
  { path: '/history', rail: {} },
  { path: '/practice', rail: {}, atStart: {}, shownTo: ({ doctors }) => doctors.length > 0 },
  { path: '/add-doctor', atStart: {} },
  { path: '/welcome', atStart: { isAlone: true } },
] satisfies Partial<Page>[] as Page[];
const doctors = [{ codePrestataire: '90000001' }];

test.each([
  [{ lang: null, isClient: null }, '/', 'language', false],
  [{ lang: null, doctors }, '/practice', 'language', false],
  [{ isClient: null }, '/add-doctor', 'role', false],
  [{ waitsForDutyDrive: true, doctors }, '/practice', 'duty', false],
  [{}, '/', 'doctor', false],
  [{ isClient: true }, '/', 'doctor', false],
  [{}, '/add-doctor', 'page', true],
  [{}, '/welcome', 'page', false],
  [{ doctors }, '/', 'doctor', true],
  [{ doctors }, '/practice', 'page', true],
  [{ doctors }, '/history', 'doctor', true],
])('an installation with %j shows at %s the %s', (known, path, shows, hasRail) => {
  const installation = { lang: 'fr', isClient: false, doctors: [], ...known } as unknown as Installation;
  // `toEqual` ignores undefined properties, so `hasData` needn't be listed.
  expect(startState(installation, pages, path)).toEqual({ shows, hasRail });
});
