/*
 * Checks that a repeated send starts again from the first part with the same keys.
 */
import { expect, test } from 'vitest';
import { sendInParts } from './send-in-parts.ts';

test('a long wave goes out in parts, which keep their keys when it is sent again', async () => {
  const keys: string[] = [];
  const sent: [number, string][] = [];
  const send = async (part: number[], key: string) => {
    sent.push([part.length, key]);
    // Only the second call fails, after its key was recorded.
    if (sent.length === 2) throw new Error('unreachable');
  };
  const invites = Array.from({ length: 120_000 }, (_, index) => index);
  // The third part has no key yet at this point.
  await expect(sendInParts(invites, keys, send)).rejects.toThrow('unreachable');
  await sendInParts(invites, keys, send);
  const [first, second, third] = keys;
  expect(sent).toEqual([
    [50_000, first],
    [50_000, second],
    [50_000, first],
    [50_000, second],
    [20_000, third],
  ]);
});
