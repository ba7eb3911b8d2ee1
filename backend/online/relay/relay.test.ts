import { expect, onTestFinished, test, vi } from 'vitest';
import { startStandIn } from '#stand-ins/harness.ts';
import { Relay } from '#stand-ins/online/relay.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import { testPractice } from '../../app/testing.ts';
import { onChange } from '../../core/events.ts';
import { sendBackendRequest } from '../online.ts';
import { testOnlineBackend } from '../testing.ts';
import { followLiveEvents } from './live-events.ts';

/** A practice with one activated doctor. `told` collects what it announces about its agenda. */
async function followedPractice(options?: Relay['options']) {
  const here = testPractice();
  const { backend, standIn } = await testOnlineBackend(here);
  const relay = new Relay(backend, options);
  const line = await testStandIn('VUZO_ONLINE_RELAY', relay.handler);
  const told: unknown[] = [];
  const unsubscribe = onChange(({ kind, scope }) => {
    if (['appointments', 'waitingRoom'].includes(kind)) told.push(scope ? { [kind]: scope } : kind);
  });
  const live = followLiveEvents();
  // At 0 `between` gives its least value, so the first retry waits 500 ms.
  vi.spyOn(Math, 'random').mockReturnValue(0);
  void live.start?.({ runCall: vi.fn() });
  // The clients live in a map of their module, by online id. One left running would make `wire`
  // skip doctor 1 in the next test.
  onTestFinished(async () => {
    await live.stop?.();
    unsubscribe();
    vi.restoreAllMocks();
  });
  // Each poll empties `told`, so both announcements must arrive between two polls, and a passed
  // check leaves the list empty.
  const followed = () => expect.poll(() => told.splice(0)).toEqual(['appointments', 'waitingRoom']);
  return { here, backend, standIn, relay, line, told, followed };
}

test('live events become announcements, with the period if it is known', async () => {
  const { backend, told, followed } = await followedPractice();
  await followed();
  const push = (type: string, fields = {}) => backend.events.emit('doctor', 1, { type, ...fields });
  push('waiting_counts_updated', { counts: { byPerson: [] } });
  push('appointment_created', { person_id: 7, appointment_date: '2026-03-04' });
  push('appointment_updated', { person_id: 7, appointment_date: '2026-03-04' });
  push('appointment_updated');
  // Neither this event of another doctor nor `chat_read` adds an announcement: the fifth comes
  // from the last push.
  backend.events.emit('doctor', 2, { type: 'waiting_counts_updated' });
  push('chat_read');
  push('practice_waiting_counts_updated');
  // Without an offset the time is read as local, so the day runs from local midnight to the next.
  const day = {
    from: new Date('2026-03-04T00:00').toISOString(),
    to: new Date('2026-03-05T00:00').toISOString(),
  };
  await expect.poll(() => told).toHaveLength(5);
  expect(told).toEqual([
    'waitingRoom',
    { appointments: { person: 7, ...day } },
    { appointments: { person: 7 } },
    'appointments',
    'waitingRoom',
  ]);
});

test('a lease is renewed, and a closed connection comes back and refetches what was missed', async () => {
  const { relay, standIn, followed } = await followedPractice({ lease: 12 });
  // Renewed after three seconds, so that a busy computer has nine for it.
  vi.mocked(Math.random).mockReturnValue(1);
  // A lease of 12 gives min(30, 6) + 1 × min(30, 3) = 9 seconds early.
  await followed();
  const tickets = () => standIn.requests.length;
  await expect.poll(tickets).toBeGreaterThan(1);
  expect(relay.connections.size).toBe(1);
  relay.close(1013);
  await followed();
});

test('a relay that refuses is tried again, and one without tickets is used over its older protocol', async () => {
  const { line, followed, relay } = await followedPractice({ isOlder: true });
  // The client dials two seconds after the start, so this still meets its first connection.
  line.next('refuse');
  await followed();
  expect(line.requests.map(({ url }) => url.pathname)).toEqual(['/v2', '/v2', '/']);
  // The older protocol confirms nothing, so the relay may hear of the doctor later than the practice is told.
  await expect.poll(() => [...relay.connections.values()]).toEqual([new Set([1])]);
});

test('a read goes on to the next address, and a change only if it can’t have arrived', async () => {
  const here = testPractice();
  const { standIn } = await testOnlineBackend(here);
  const [gone, broken] = [await startStandIn(() => undefined), await startStandIn(() => ({ status: 502 }))];
  onTestFinished(() => broken.close());
  // Nothing listens at this address any more, so a request can't have arrived there.
  await gone.close();
  const use = (...servers: { address: string }[]) =>
    vi.stubEnv('VUZO_ONLINE_BACKEND', servers.map(({ address }) => address).join(', '));

  use(gone, broken, standIn);
  const save = () => sendBackendRequest(here, { path: '/ws/ticket', json: { cid: 'a' }, ifLost: 'tell' });
  await expect(save()).rejects.toMatchObject({ detail: { status: 502 } });
  // A change answered with 502 may have taken effect, so the third address must not get it too.
  expect(standIn.requests).toHaveLength(0);
  await expect(sendBackendRequest(here, { path: '/nowhere' })).rejects.toMatchObject({
    detail: { status: 404 },
  });
  // The address that answered comes first from now on.
  expect(await save()).toMatchObject({ ticket: expect.any(String) });
});
