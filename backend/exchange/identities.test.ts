/*
 * Checks how rows get their exchange identities and how incoming identities and type names are
 * traced back to local rows. A fresh database and resolver per test matter, because the resolver
 * remembers what it has read. Tests write `exchange_ids` directly to stand for earlier imports.
 */
import { beforeEach, expect, test } from 'vitest';
import { type Database, insert, sql } from '../core/database.ts';
import { testDatabase } from '../db/testing.ts';
import type { ExchangeTableSpec } from './catalogue.ts';
import { ExchangeIdResolver, findByIdentity, findSameType, isIdentity, readInstallId } from './identities.ts';
import { testCatalog } from './testing.ts';

let db: Database;
let spec: (name: string) => ExchangeTableSpec;
let resolver: ExchangeIdResolver;
beforeEach(() => {
  db = testDatabase();
  const catalog = testCatalog(db);
  spec = (name) => catalog.find((table) => table.name === name)!;
  // The CASE in the resolver has no ELSE, so id 99, which doesn't go along, yields null.
  resolver = new ExchangeIdResolver(db, { includes: (_, id) => sql`${id} <> 99` });
});

const record = (foreignId: string, localId: number, createdAt: string) =>
  insert(db, 'exchange_ids', {
    table_name: 'texts',
    foreign_id: foreignId,
    local_id: localId,
    created_at: createdAt,
  });
const addText = (id: number) => insert(db, 'texts', { id, patient_id: 1 });

test('a row leaves under the identity with which it came, else its uuid, else its number here', () => {
  const uuid = Buffer.alloc(16, 7);
  insert(db, 'patients', { id: 5, uuid, matricule: 1, title: '', name: '', surname: '', address: '' });
  addText(31);
  expect(resolver.get(spec('patients'), 5)).toBe('07'.repeat(16));
  expect(resolver.get(spec('texts'), 31)).toBe(`${readInstallId(db)}1f`);

  // The earliest `created_at` wins, then the smaller `foreign_id`: b is later, c and d tie, so c
  // is taken.
  record('b'.repeat(17), 32, '2026-01-02 00:00:00');
  record('d'.repeat(17), 32, '2026-01-01 00:00:00');
  record('c'.repeat(17), 32, '2026-01-01 00:00:00');
  expect(resolver.get(spec('texts'), 32)).toBe('c'.repeat(17));

  expect(resolver.get(spec('texts'), 99)).toBeNull();
  expect(resolver.get(spec('texts'), '31')).toBeNull();
});

test('an incoming identity finds the row that it named, if that still exists', () => {
  addText(31);
  const own = readInstallId(db);
  expect(findByIdentity(db, spec('texts'), `${own}1f`)).toMatchObject({ id: 31, matchedBy: 'own' });
  expect(findByIdentity(db, spec('texts'), `${own}0`)).toBeUndefined();
  // Hex 20 is 32, a valid own number, but no text 32 exists.
  expect(findByIdentity(db, spec('texts'), `${own}20`)).toBeUndefined();
  record(`${own}20`, 31, '2026-01-01 00:00:00');
  expect(findByIdentity(db, spec('texts'), `${own}20`)).toMatchObject({ id: 31, matchedBy: 'known' });
  // The recorded row 44 doesn't exist, so the search falls through to the own number, 1f = 31.
  record(`${own}1f`, 44, '2026-01-01 00:00:00');
  expect(findByIdentity(db, spec('texts'), `${own}1f`)).toMatchObject({ id: 31, matchedBy: 'own' });
  // The bare install id has 16 digits, one short of the minimum of 17.
  expect(['', 'x'.repeat(20), own, `${own}-1`, null].filter(isIdentity)).toEqual([]);
});

test('a colleague’s type is the same by its name, a standard one by its number', () => {
  insert(db, 'fixed_data_types', { id: 7, name: 'Vaccinations' });
  insert(db, 'fixed_data_types', { id: 9, name: 'Prothèses' });
  const find = (id: number, name: string) => findSameType(db, spec('fixed_data_types'), { id, name });
  // Number 7 is taken here by another name, so "Prothèses" leads to 9; case and outer spaces don't
  // count.
  expect([find(3, 'Allergien'), find(7, 'Prothèses'), find(9, 'vaccinations '), find(7, 'Implants')]).toEqual(
    [3, 9, 7, undefined],
  );
});
