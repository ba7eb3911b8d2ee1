import { expect, test } from 'vitest';
import { testPractice } from '../../app/testing.ts';
import { testOnlineBackend } from '../../online/testing.ts';
import { askOnlineAgenda } from './request.ts';

test('a request carries the doctor’s key, and a doctor whom the service doesn’t know is refused', async () => {
  const here = testPractice();
  const { backend, standIn } = await testOnlineBackend(here);
  await expect(askOnlineAgenda(here, 'GET nowhere')).rejects.toMatchObject({ detail: { status: 404 } });
  expect(standIn.requests[0]!.headers['x-doctor-secret-pubkey']).toBe(backend.doctors[0]!.secretPublicKey);
  // With no doctors left, the same request must fail on the key, no longer with a 404.
  backend.doctors = [];
  await expect(askOnlineAgenda(here, 'GET nowhere')).rejects.toThrow('agenda_key_refused');
});
