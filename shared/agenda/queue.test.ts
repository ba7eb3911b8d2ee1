/*
 * Checks how a day's queue is ordered and summarised, how a visit moves on, and how acts are put
 * into one line.
 */
import { expect, test } from 'vitest';
import type { Appointment } from './appointment.ts';
import { instantAt } from './grid/wall-clock.ts';
import { detailedCodes, nextStatus, queueOfDay, queueSummary } from './queue.ts';

const day = '2025-03-03';
/**
 * Holds just the fields that the queue functions read, hence the cast. `more` is spread last, so
 * it overrides the defaults.
 */
const entry = (id: number, minute: number, queueNumber: number, more: object = {}) =>
  ({
    ...{ id, queueNumber, startAt: instantAt(day, minute) },
    ...{ appointmentType: 'Arvelo', appointmentStatus: 'approved', childAppointments: [], ...more },
  }) as unknown as Appointment;

test('the queue holds the day’s appointments by time, whatever their numbers', () => {
  // Minute -30 is 23:30 on the day before, so entry 5 drops out, as does the note.
  const queue = queueOfDay(
    [
      entry(1, 540, 7),
      entry(2, 510, 9),
      entry(3, 510, 8, { appointmentStatus: 'paying' }),
      entry(4, 480, 0, { appointmentType: 'note' }),
      entry(5, -30, 16),
    ],
    day,
  );
  // Entries 2 and 3 both start at 08:30, so their numbers decide: 8 before 9. Number 7 comes last,
  // at 09:00.
  expect(queue.map(({ id }) => id)).toEqual([3, 2, 1]);
  expect(queueSummary(queue)).toMatchObject({ inProgress: [8], next: [9, 7] });
});

test('a patient with a linked appointment to come doesn’t pay yet, unless it was cancelled or is over', () => {
  const next = (...children: string[]) =>
    nextStatus(
      entry(1, 540, 7, {
        appointmentStatus: 'in_progress',
        childAppointments: children.map((status) => ({ status })),
      }),
    );
  // One open child is enough to give 'finished', even beside a cancelled one.
  const outcomes = [
    next(),
    next('approved'),
    next('rejected'),
    next('cancelled', 'approved'),
    next('finished'),
  ];
  expect(outcomes).toEqual(['paying', 'finished', 'paying', 'finished', 'paying']);
});

test('acts are grouped by tooth and face', () => {
  const act = (code: string, dent = '', face = '', suffixes = ['']) => ({
    ...{ code, desc: 'Blanchiment', dent, face, suffixes },
  });
  // "c1" and "C1" merge once upper-cased, and the empty suffix adds no asterisk.
  const lines = [
    act('c1', '11', 'M'),
    act('C3', '', '', ['E', '']),
    act('C2', '11', 'M'),
    act('C1', '11', 'M'),
  ];
  expect(detailedCodes(lines)).toBe('11M (C1+C2), C3*E');
  expect(detailedCodes([act('')])).toBe('Blanchiment');
});
