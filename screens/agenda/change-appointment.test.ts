/*
 * Checks that a change to an appointment missing from a list adds it only when it sets new times.
 */
import { expect, test } from 'vitest';
import type { Appointment } from '#shared/agenda/appointment.ts';
import { withChange } from './change-appointment.ts';

test('only a move brings an appointment into a list', () => {
  const times = { startAt: '2027-01-04T08:00:00.000Z', endAt: '2027-01-04T08:30:00.000Z' };
  const range = { person: 1, from: '2027-01-04T00:00:00.000Z', to: '2027-01-05T00:00:00.000Z' };
  // Both persons are the same, so only a given `startAt` makes this a move.
  const change = { before: { id: 7, ...times } as Appointment, fromPersonId: 1, toPersonId: 1 };
  expect(withChange([], { ...change, fields: { doctorNote: 'À jeun' } }, range)).toEqual([]);
  expect(withChange([], { ...change, fields: times }, range)).toMatchObject([{ id: 7 }]);
});
