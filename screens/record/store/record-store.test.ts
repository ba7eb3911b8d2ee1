/*
 * Checks how a store notices that a draft has changed since it was read. The back end is a mock
 * with a single draft, which the test rewrites between two readings.
 */
import { expect, test, vi } from 'vitest';
import { RecordStore } from './record-store.ts';

const drafts = vi.hoisted(() => [] as object[]);

vi.mock('../../data/bridge.ts', async (original) => ({
  ...(await original<object>()),
  callBackEnd: async (name: string, input: { text: string }) =>
    name.startsWith('get-')
      ? { autoSavings: [...drafts], fixedData: [], fixedDataTypes: [], failed: [] }
      : input.text,
}));

test('a visit of yesterday on which a colleague goes on is told from a forgotten one', async () => {
  vi.stubGlobal('sessionStorage', { getItem: () => null, setItem() {}, removeItem() {} });
  // Replaces the draft, or adds the first one. `begun_at` stays on the same past day, so only the
  // text differs.
  const write = (text: string) =>
    drafts.splice(0, 1, { consultation_data_type_id: 1, text, begun_at: '2026-03-12 17:00:00' });
  const store = new RecordStore('90000001', 1);
  write('Toux');
  await store.load();
  expect([store.visit.isToBeFinished, await store.isWrittenElsewhere()]).toEqual([true, false]);
  write('Toux et fièvre depui');
  expect(await store.isWrittenElsewhere()).toBe(true);
});
