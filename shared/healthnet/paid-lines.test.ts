/*
 * Checks how much of two lines of 50 each counts as paid once the CNS's replies are combined. Each
 * case builds its replies with small helpers, passes them to `paidLines` and compares the paid
 * amounts in the order of the lines. Null means that no reply has settled a line, unlike 0.
 */
import { expect, test } from 'vitest';
import { type InvoiceResult, type MemoReply, paidLines } from './paid-lines.ts';

const lines = [50, 50].map((net, index) => ({ id: index + 1, reference: `7-${index + 1}`, net }));
/**
 * A number gives a sum without lines; a pair gives an amount for each line and leaves `paidNet` at
 * 0, so those cases can only pass by the lines.
 */
const result = (kind: InvoiceResult['kind'], paid: number | [number, number]): InvoiceResult => ({
  kind,
  paidNet: typeof paid === 'number' ? paid : 0,
  anomalies: [],
  lines:
    typeof paid === 'number'
      ? []
      : paid.map((paid, at) => ({ reference: `7-${at + 1}`, paid, anomalies: [] })),
});
const reply = (sentDate: string, fileReference: string, ...results: InvoiceResult[]): MemoReply => ({
  fileReference,
  sentDate,
  name: sentDate,
  results,
});
const paid = (...replies: MemoReply[]) => [...paidLines(lines, replies).values()].map((line) => line.paid);

// A reversal of 40 on 30 and 30 takes the whole second line and 10 of the first, leaving 20 and 0.
// An addition of 25 on 40 and 50 fills the first line with 10, and the other 15 count nowhere.
test.each<[string, MemoReply[], (number | null)[]]>([
  ['nothing without a reply', [], [null, null]],
  ['a sum without lines in proportion', [reply('1', 'A', result('result', 60))], [30, 30]],
  ['never more than was asked', [reply('1', 'A', result('result', 120))], [50, 50]],
  [
    'the later answer to the same file',
    [reply('2', 'A', result('result', [50, 50])), reply('1', 'A', result('result', [50, 0]))],
    [50, 50],
  ],
  [
    'what a later answer leaves out as before',
    [
      reply('1', 'A', result('result', [50, 20])),
      reply('2', 'A', { ...result('result', 0), lines: [{ reference: '7-1', paid: 30, anomalies: [] }] }),
    ],
    [30, 20],
  ],
  [
    'the answers to two files together',
    [reply('1', 'A', result('result', [50, 20])), reply('2', 'B', result('result', [0, 0]))],
    [50, 20],
  ],
  [
    'a reversal from the last line on',
    [reply('1', 'A', result('result', [30, 30])), reply('2', 'B', result('reversed', 40))],
    [20, 0],
  ],
  [
    'an addition up to what was asked',
    [reply('1', 'A', result('result', [40, 50])), reply('2', 'B', result('added', 25))],
    [50, 50],
  ],
  [
    'a correction that came before the answer',
    [reply('2', 'A', result('result', [30, 30])), reply('1', 'B', result('reversed', -10))],
    [30, 20],
  ],
  [
    'no correction that was stated anew',
    [
      reply('1', 'A', result('result', [50, 50])),
      { ...reply('2', 'B', result('reversed', 10)), isReplaced: true },
      reply('3', 'B', result('reversed', 20)),
    ],
    [50, 30],
  ],
])('the CNS has paid %s', (_, replies, expected) => {
  expect(paid(...replies)).toEqual(expected);
  // The same replies in the opposite order must give the same result: `sentDate` decides, not the
  // place in the list.
  expect(paid(...replies.toReversed())).toEqual(expected);
});
