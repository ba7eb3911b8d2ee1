/*
 * Checks which cached answers a back-end change touches, and what then becomes of them. The first
 * tables test the matching alone, by patient, doctor and time range. The others run a real query
 * client to see how invalidation limits requests, what it drops or keeps, and which refusals clear
 * a kept list.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { type Query, QueryCache, QueryClient, QueryObserver } from '@tanstack/react-query';
import { expect, test, vi } from 'vitest';
import type { Change } from '#backend/core/events.ts';
import { Refusal } from './bridge.ts';
import { dropRefused, invalidate, keptWhileAllowed, keptWhileStale, touches } from './changes.ts';

/**
 * "unrelated" is missing on purpose in the table below: a query that isn't listed as a reader is
 * never touched.
 */
const readers = [
  { name: 'own', spansDoctors: false },
  { name: 'practice', spansDoctors: true },
];

// An input without a patient is touched by a change to any patient of its doctor. Another doctor's
// query is spared unless its reader spans doctors; then even a different patient in the input
// doesn't spare it.
test.each([
  ['own', { patientId: 7 }, 'A', true],
  ['own', { patientId: 8 }, 'A', false],
  ['own', {}, 'A', true],
  ['own', { patientId: 7 }, 'B', false],
  ['practice', { patientId: 8 }, 'B', true],
  ['unrelated', { patientId: 7 }, 'A', false],
])('a change of patient 7 at doctor A touches %s %j of doctor %s: %s', (name, input, doctor, expected) => {
  const change = { kind: 'patients', doctor: 'A', scope: { patientId: 7 } } as unknown as Change;
  expect(touches(change, readers, [name, input, doctor])).toBe(expected);
});

// Person and doctor agree in each row, so only the range decides. The second range ends on 3
// March, before the change, and the third starts after it.
test.each([
  ['2025-03-03', '2025-03-10', true],
  ['2025-02-24', '2025-03-03', false],
  ['2025-03-10', '2025-03-17', false],
])('a change on 4 March touches the range from %s to %s: %s', (from, to, expected) => {
  const scope = { person: 7, from: '2025-03-04T08:00:00Z', to: '2025-03-04T09:00:00Z' };
  const change = { kind: 'appointments', doctor: 'A', scope } as Change;
  expect(touches(change, readers, ['own', { person: 7, from, to }, 'A'])).toBe(expected);
});

// Makes 100 changes about 1 ms apart against a read that takes 20 ms. One request per change would
// break the limit of 50.
test('a burst of changes costs few requests, one at a time, and ends on the last value', async () => {
  const client = new QueryClient();
  const seen = { stored: 0, requests: 0, open: 0, mostOpen: 0 };
  const observer = new QueryObserver(client, {
    queryKey: ['history'],
    async queryFn() {
      // Taken before the wait, so a read that is overtaken by a change returns an old value. Only
      // a further read after the last change can yield 100.
      const value = seen.stored;
      seen.requests++;
      seen.mostOpen = Math.max(seen.mostOpen, ++seen.open);
      await wait(20);
      seen.open--;
      return value;
    },
  });
  // The subscription makes the query active, so that invalidating it leads to a new read.
  const unsubscribe = observer.subscribe(() => {});
  while (seen.stored < 100) {
    seen.stored++;
    invalidate(client, () => true);
    await wait(1);
  }
  await vi.waitFor(() => expect(observer.getCurrentResult().data).toBe(100), 60_000);
  unsubscribe();
  expect(seen.mostOpen).toBe(1);
  expect(seen.requests).toBeLessThan(50);
});

// Neither query has an observer, so both count as off screen. Only the defaults set for "tasks"
// save it from being dropped.
test('a change drops what is not on screen, but only marks as stale what a window keeps', () => {
  const client = new QueryClient();
  client.setQueryDefaults(['tasks'], keptWhileStale);
  for (const name of ['record', 'tasks']) client.setQueryData([name], 'as it was');
  invalidate(client, () => true);
  expect(client.getQueryData(['record'])).toBeUndefined();
  expect(client.getQueryState(['tasks'])).toMatchObject({ data: 'as it was', isInvalidated: true });
  // With false as the third argument, even the kept query goes.
  invalidate(client, () => true, false);
  expect(client.getQueryData(['tasks'])).toBeUndefined();
  client.clear();
});

// Only a certain refusal for another account empties the list. An unreachable server proves
// nothing about access, and the user's own account keeps its data.
test.each([
  ['server_unreachable', 'colleague', 'as it was'],
  ['invalid_user_password', 'colleague', undefined],
  ['invalid_user_password', 'own', 'as it was'],
])('a kept list after the refusal %s of the account %s', async (code, doctor, expected) => {
  const onError = (error: Error, query: Query<unknown, unknown>) => dropRefused(error, query, 'own');
  const client = new QueryClient({ queryCache: new QueryCache({ onError }) });
  const queryKey = ['tasks', {}, doctor];
  client.setQueryData(queryKey, 'as it was');
  const queryFn = () => Promise.reject(new Refusal(code));
  // `staleTime: 0` forces a read although data was just stored. The rejection is expected; the
  // status "error" below proves that the read took place.
  await client.fetchQuery({ queryKey, queryFn, staleTime: 0, ...keptWhileAllowed }).catch(() => {});
  expect(client.getQueryState(queryKey)).toMatchObject({ data: expected, status: 'error' });
  client.clear();
});
