/*
 * Plays two attempts at one print against a fake back end, the first with an attached text and the
 * second without, then checks what the composer and the stored drafts hold.
 */
import { expect, test, vi } from 'vitest';
import { ConnectionLostError, Refusal } from '../../data/bridge.ts';
import { Composer, textOf } from './store.ts';

/**
 * `vi.mock` runs before the imports, so what its factory refers to is hoisted with it.
 */
const drafts = vi.hoisted(() => new Map<number, string>());
const outcomes = vi.hoisted(() => [] as Error[]);

vi.mock('../../data/bridge.ts', async (original) => ({
  ...(await original<object>()),
  async callBackEnd(name: string, input: { prescription_type_id: number; text: string }) {
    // Each attempt takes the next error, so the order of the push is that of the attempts.
    if (name === 'add-medications-list') throw outcomes.shift();
    drafts.set(input.prescription_type_id, input.text);
    return input.text;
  },
}));

test('a text that an attempt took along, and the prescription no longer holds, is a draft again', async () => {
  vi.stubGlobal('sessionStorage', { getItem: () => null, setItem() {}, removeItem() {} });
  const composer = new Composer('90000001', 1);
  composer.set({ blocks: [{ line1: 'Dafalgan', medicationId: null }] });
  composer.setText('Repos');
  outcomes.push(new ConnectionLostError(), new Refusal('already_stored', { answer: { id: 2 } }));
  const update = vi.fn(async () => {});
  const print = (attached_text: string) =>
    composer.issuer()(attached_text ? ['medications', 'text'] : ['medications'])(
      null,
      'add-medications-list',
      { patientId: 1, medicationBlocks: [], attached_text },
      update,
    );
  await expect(print('Repos')).rejects.toThrow(ConnectionLostError);
  // The first attempt was stored, and took both drafts.
  drafts.clear();
  expect(await print('')).toBe(2);
  // The text that was put back is only scheduled for writing, so the flush must come before the
  // map is read.
  await composer.drafts.flush();
  expect([textOf(composer.state), composer.state.blocks, [...drafts.values()].filter(Boolean)]).toEqual([
    'Repos',
    [],
    ['Repos'],
  ]);
});
