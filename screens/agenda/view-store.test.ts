import { afterEach, expect, test, vi } from 'vitest';
import type { Appointment } from '#shared/agenda/appointment.ts';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { AgendaView } from './view-store.ts';

afterEach(() => vi.unstubAllGlobals());

test('an appointment that opens late leaves the open editor alone', () => {
  vi.stubGlobal('localStorage', { getItem: () => null });
  const agenda = new AgendaView('test');
  const [weber, klein] = ['W', 'K'].map((doctorCode) => ({ doctorCode }) as CalendarPerson);
  agenda.book(weber!);
  agenda.edit(klein!, {} as Appointment);
  expect(agenda.state.editing).toMatchObject({ kind: 'new', person: weber });
});
