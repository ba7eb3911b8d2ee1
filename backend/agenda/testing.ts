import { addDoctor, type TestDoctor, testPractice } from '../app/testing.ts';
import { testOnlineBackend } from '../online/testing.ts';

/** A practice of two doctors with an offline or an online agenda, each with his default person and reason. */
export async function testAgendas(mode: 'offline' | 'online' = 'offline') {
  const doctors = [testPractice(), addDoctor()] as const;
  if (mode === 'online') await testOnlineBackend(...doctors);
  else await doctors[0].ask('choose-offline-agenda');
  return Promise.all([withAgenda(doctors[0]), withAgenda(doctors[1])]);
}

/** An instant on one Monday, or on another day of that month. */
export const at = (time: string, day = '03'): string => `2025-03-${day}T${time}:00.000Z`;

async function withAgenda(here: TestDoctor) {
  const person = (await here.ask('agenda-persons'))[0]!.id;
  const reason = (await here.ask('agenda-reasons'))[0]!.id;
  return {
    ...here,
    person,
    reason,
    /** Returns the new appointment's id. */
    book: async (time: string, fields: object = {}) =>
      (await here.ask('book-appointment', { personId: person, startDatetime: at(time), ...fields }))
        .appointmentId,
    day: (day = '03', of = person) =>
      here.ask('agenda-appointments', { person: of, from: at('00:00', day), to: at('23:59', day) }),
    read: async (id: number) => (await here.ask('agenda-appointment', { id }))!,
  };
}
