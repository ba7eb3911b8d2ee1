/*
 * Checks how AgendaView protects an open editor, proposes a slot, comes back from past days,
 * resets the browsed month and keeps pins. Each test stubs localStorage before it builds its own
 * view, because the constructor reads the pins from there. Where the date matters, the clock is
 * faked first, as a new view starts at today.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { Appointment } from '#shared/agenda/appointment.ts';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { AgendaView, hasId } from './view-store.ts';

// A stubbed global or faked clock would otherwise carry over into the next test.
afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

test('an appointment that opens late leaves the open editor alone', () => {
  vi.stubGlobal('localStorage', { getItem: () => null });
  const agenda = new AgendaView('test');
  const [weber, klein] = ['W', 'K'].map((doctorCode) => ({ doctorCode }) as CalendarPerson);
  agenda.book(weber!);
  // `edit` returns before it looks at the appointment, so an empty one will do.
  agenda.edit(klein!, {} as Appointment);
  expect(agenda.state.editing).toMatchObject({ kind: 'new', person: weber });
});

test('whoever a time is being chosen for is a colleague’s patient in another doctor’s calendar', () => {
  vi.stubGlobal('localStorage', { getItem: () => null });
  const agenda = new AgendaView('test');
  const patient = { source: 'patients_local', id: 4, displayName: 'Muller Élise' } as const;
  agenda.set({ bookingFor: { patient, doctor: 'W', onBooked: () => {} } });
  agenda.book({ doctorCode: 'W' } as CalendarPerson);
  expect(agenda.state.editing).toMatchObject({ patient });
  // Booking replaces the open editor, unlike `edit`. K isn't the doctor who has the card, so the
  // source changes and W is named, while the id stays 4.
  agenda.book({ doctorCode: 'K' } as CalendarPerson);
  expect(agenda.state.editing).toMatchObject({ patient: { source: 'colleague', doctor: 'W', id: 4 } });
});

// It is 10:02 on 27 December, which rounds up to 10:05 for a period that includes today. Others
// start at 08:00 on their first day: the week of the 16th on the 14th, November on the 1st.
// Leaving moves a day before today to the 27th, but keeps the 29th.
test.each([
  ['day', '2026-12-24', '2026-12-24T08:00', '2026-12-27'],
  ['day', '2026-12-29', '2026-12-29T08:00', '2026-12-29'],
  ['week', '2026-12-22', '2026-12-27T10:05', '2026-12-27'],
  ['week', '2026-12-16', '2026-12-14T08:00', '2026-12-27'],
  ['month', '2026-12-02', '2026-12-27T10:05', '2026-12-27'],
  ['month', '2026-11-30', '2026-11-01T08:00', '2026-12-27'],
] as const)('a %s of %s proposes %s, and after another page the agenda is at %s', (view, day, slot, back) => {
  vi.useFakeTimers({ now: new Date('2026-12-27T10:02') });
  vi.stubGlobal('localStorage', { getItem: () => null });
  const agenda = new AgendaView('test');
  agenda.go(view, day);
  agenda.book({ doctorCode: 'W' } as CalendarPerson);
  expect(agenda.state.editing).toMatchObject({ startAt: new Date(slot).toISOString() });
  agenda.leavePast();
  expect(agenda.state.day).toBe(back);
});

test('the way back leads to the past day that was looked at, and after a night to today', () => {
  vi.useFakeTimers({ now: new Date('2026-12-28T18:00') });
  vi.stubGlobal('localStorage', { getItem: () => null });
  const agenda = new AgendaView('test');
  agenda.go('day', '2026-12-27');
  agenda.leavePast(true);
  expect(agenda.state.day).toBe('2026-12-27');
  // The last look was on the 28th, so even the way back now leads to today.
  vi.setSystemTime(new Date('2026-12-29T08:00'));
  agenda.leavePast(true);
  expect(agenda.state.day).toBe('2026-12-29');
});

test('the small month comes back with the calendars, also when they were at today already', () => {
  vi.useFakeTimers({ now: new Date('2026-12-28T10:02') });
  vi.stubGlobal('localStorage', { getItem: () => null });
  const agenda = new AgendaView('test');
  agenda.go('week', '2026-12-28');
  agenda.set({ browsedMonth: '2027-01-28' });
  // The day stays the same, but it is among the changes, and that alone clears the month.
  agenda.goToToday();
  expect(agenda.state.browsedMonth).toBeNull();
});

test('a pinned person stays pinned when the agenda moves online, until the pin is taken away', () => {
  vi.stubGlobal('localStorage', { getItem: () => '1001,1002', setItem: () => {} });
  const agenda = new AgendaView('test');
  const person = { id: 7, formerId: 1001 } as CalendarPerson;
  // Person 7 is found by the former id 1001, which is also how the pin is taken away below.
  expect(agenda.state.pinnedPersonIds.filter((id) => hasId(person, id))).toHaveLength(1);
  agenda.togglePin(person);
  expect(agenda.state.pinnedPersonIds).toEqual([1002]);
});
