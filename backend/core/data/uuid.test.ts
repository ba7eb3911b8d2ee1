/*
 * Pairs each accepted form of a uuid, and near misses such as 31 digits or a "g", with the
 * expected result; empty bytes give null, not an empty string.
 */
import { expect, test } from 'vitest';
import { normalizeUuidHex } from './uuid.ts';

const digits = '0123456789abcdef0123456789abcdef';
const bytes = Buffer.from(digits, 'hex');

test.each([
  ['01234567-89AB-CDEF-0123-456789ABCDEF', digits],
  [digits.slice(1), null],
  [digits.replace('a', 'g'), null],
  [bytes, digits],
  [new Uint8Array(bytes), digits],
  [JSON.parse(JSON.stringify(bytes)), digits],
  [Buffer.alloc(0), null],
  [{ type: 'Buffer', data: [] }, null],
  [null, null],
  ['', null],
  [7, null],
])('%j as a uuid is %j', (value, expected) => {
  expect(normalizeUuidHex(value)).toBe(expected);
});
