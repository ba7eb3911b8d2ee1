/*
 * Checks what `replaceEntry` makes of a cancellation whose answer was lost: it succeeds if the
 * former appointment turns out to be rejected, and fails if it is still approved. The mocked back
 * end books appointment 8, refuses the update with an unknown outcome, then answers the second
 * look with appointment 7 in the status of the test row.
 */
import { expect, test, vi } from 'vitest';
import type { Appointment } from '#shared/agenda/appointment.ts';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { Refusal } from '../../data/bridge.ts';
import { valuesOf } from './editor-values.ts';
import { replaceEntry } from './save.ts';

/**
 * `vi.mock` is moved above the imports, so the function that its factory uses must be hoisted as
 * well.
 */
const callBackEnd = vi.hoisted(() => vi.fn<(call: string) => Promise<unknown>>());
vi.mock(import('../../data/bridge.ts'), async (original) => ({
  ...(await original()),
  callBackEnd: callBackEnd as <Answer>(call: string) => Promise<Answer>,
}));

test.each([
  ['rejected', true],
  ['approved', false],
])('a replaced appointment that is %s after a lost answer', async (appointmentStatus, isDone) => {
  const person = { id: 1, name: 'Dr Weber', doctorCode: 'W' } as CalendarPerson;
  const times = { startAt: '2027-01-04T08:00:00.000Z', endAt: '2027-01-04T08:30:00.000Z' };
  const before = { id: 7, ...times, appointmentType: 'doctena', patientTempId: 3 } as Appointment;
  callBackEnd.mockImplementation(async (call) => {
    if (call === 'update-appointment') throw new Refusal('service_outcome_unknown');
    return call === 'book-appointment' ? { appointmentId: 8 } : { ...before, appointmentStatus };
  });
  const values = {
    ...valuesOf(before),
    patient: { source: 'patients_temp', id: 4, displayName: 'Thill Jos' },
  } as const;
  const replaced = replaceEntry({ person, values }, before, 'key');
  expect(
    await replaced.then(
      () => true,
      () => false,
    ),
  ).toBe(isDone);
});
