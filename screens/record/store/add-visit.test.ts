/*
 * Sets up a visit whose insert is refused as already stored, and compares the texts sent in
 * updates with the expected ones. The mocked `makeRequest` plays the back end: the refusal names
 * row 7, and the read returns that row's texts.
 */
import { expect, test, vi } from 'vitest';
import { Refusal } from '../../data/bridge.ts';
import { makeRequest } from '../../data/operations.ts';
import { visitWriter } from './add-visit.ts';

vi.mock('../../data/operations.ts', () => ({ makeRequest: vi.fn() }));

// The first text is new and is expected on a line of its own; the second continues the stored
// text, so nothing is doubled.
test.each([
  ['Repos', 'Toux\nFièvre\nRepos'],
  ['Toux\nFièvre 39', 'Toux\nFièvre 39'],
])('after a lost answer, %j goes into the visit without replacing what it holds', async (typed, expected) => {
  vi.stubGlobal('sessionStorage', { getItem: () => 'a key', setItem() {}, removeItem() {} });
  const answers: Record<string, unknown> = {
    'get-consultation-data-by-patient-id': [{ id: 7, data: '{"1":"Toux\\nFièvre"}' }],
  };
  const edits: unknown[] = [];
  vi.mocked(makeRequest).mockImplementation(async (name, input) => {
    if (name === 'insert-consultation-data')
      throw new Refusal('already_stored', { answer: { lastInsertRowid: 7 } });
    if (name === 'update-consultation-data') edits.push((input as { data?: unknown }).data);
    return answers[name] as never;
  });
  await visitWriter('90000001', 1).add({ patientId: 1, data: { 1: typed } });
  expect(edits).toEqual([{ 1: expected }]);
});
