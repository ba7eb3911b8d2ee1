/*
 * Runs one service against a course with a single session, changing one field per case, to show
 * that the invoice line comes out the same whether or not it settles that session.
 */
import { expect, test } from 'vitest';
import { lineOfService } from './invoice-lines.ts';
import type { HealthNetSession, OrdonnanceRecord } from './records.ts';

const day = '2026-11-12';
const session = { id: 7, acte: 'ZD11', date: day, isIndemnity: false, memoId: null, privateInvoiceId: null };

test.each<[string, string, Partial<HealthNetSession>, number[]]>([
  ['settles the session of that day', 'ZD11', {}, [7]],
  ['leaves a session that a fee note bills', 'ZD11', { memoId: 3 }, []],
  ['leaves a session that another invoice bills', 'ZD11', { privateInvoiceId: 4 }, []],
  ['leaves a session of another day', 'ZD11', { date: '2026-11-11' }, []],
  ['leaves a session of another act', 'ATELIER', {}, []],
])('a service on a classic invoice %s', (_, code, change, settled) => {
  // The cast is enough because `lineOfService` reads nothing of a course but its sessions.
  const course = { sessions: [{ ...session, ...change }] } as OrdonnanceRecord;
  const line = lineOfService({ code, desc: 'Atelier', count: 3, price: '12,5' }, day, [course]);
  // 12,5 is 1250 cents, times 3 is 3750, so "37,50".
  expect(line).toMatchObject({ code, desc: 'Atelier', number: '3', tarif: '37,50', dateOfService: day });
  // Without a matching session, `sources` is undefined, which counts here as none settled.
  expect((line.sources ?? []).map(({ id }) => id)).toEqual(settled);
});
