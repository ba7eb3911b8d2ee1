/*
 * Checks that the store drops an exact repeat of the topmost dialog but stacks a different one.
 */
import { expect, test } from 'vitest';
import { openHealthNetModal, openModals } from './modals.ts';

test('a double click opens one dialog, and another one opens above it', () => {
  openHealthNetModal('memo', { patientId: 1, memoId: 5 });
  openHealthNetModal('memo', { patientId: 1, memoId: 5 });
  // Another memoId makes the props differ, so this one is added.
  openHealthNetModal('memo', { patientId: 1, memoId: 6 });
  expect(openModals.state.modals.map(({ props }) => props)).toEqual([
    { patientId: 1, memoId: 5 },
    { patientId: 1, memoId: 6 },
  ]);
});
