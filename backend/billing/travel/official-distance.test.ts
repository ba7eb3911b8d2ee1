/*
 * Asks for the official distance between a cabinet and a patient's locality while a local service
 * answers in place of the real one. The cases pair each answer with the number of requests that
 * reached that service, so they also show which addresses are settled without asking it.
 */
import { expect, test } from 'vitest';
import { officialDistances } from '../../../stand-ins/distances.ts';
import { testStandIn } from '../../../stand-ins/testing.ts';
import { testPractice } from '../../app/testing.ts';

const cabinet = { locality: 'Luxembourg-Ville', postalCode: 'L-1611', country: 'LU' };

// Only the first case costs a request: its spelling is matched despite the space, lower case and
// absent hyphens. Bonnevoie counts as the cabinet's own locality.
test.each([
  [{ locality: ' esch sur alzette' }, { status: 'ok', from: 'Luxembourg', to: 'Esch-sur-Alzette' }, 1],
  [{ locality: 'Bonnevoie' }, { status: 'sameLocality' }, 0],
  [{ locality: 'Roodt' }, { status: 'unknown', side: 'patient', locality: 'Roodt' }, 0],
  [{ locality: 'Arlon', country: 'Belgique' }, { status: 'abroad', side: 'patient' }, 0],
  [{ locality: ' ' }, { status: 'missing', side: 'patient' }, 0],
])('the distance to %o', async (patient, expected, requests) => {
  const service = await testStandIn('VUZO_DISTANCES', officialDistances);
  expect(await testPractice().ask('get-official-distance', { cabinet, patient })).toMatchObject(expected);
  expect(service.requests).toHaveLength(requests);
});

test('a service that fails gives no distance, which differs from having none', async () => {
  const patient = { locality: 'Mersch' };
  // This must come before the service is started below, since it expects the answer given without
  // one.
  expect(await testPractice().ask('get-official-distance', { cabinet, patient })).toHaveProperty(
    'hasNoService',
  );
  (await testStandIn('VUZO_DISTANCES', officialDistances)).next('cut');
  expect(await testPractice().ask('get-official-distance', { cabinet, patient })).toEqual({
    status: 'unavailable',
  });
});
