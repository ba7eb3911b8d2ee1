/*
 * Checks the driver wrapper against real SQLite: how values convert, which codes errors carry, how
 * transactions nest and how copies are made. Most tests use a database in memory. Those that need
 * a file share one path, so their order matters: it must be missing at first, and is removed again
 * before the backup creates it.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { Connection } from './sqlite.ts';

const folder = mkdtempSync(join(tmpdir(), 'sqlite-'));
const file = join(folder, 'db.db');
afterAll(() => rmSync(folder, { recursive: true }));

const withTable = () => {
  const db = new Connection(':memory:');
  db.exec('CREATE TABLE notes (id INTEGER PRIMARY KEY, text TEXT UNIQUE)');
  return db;
};
const texts = (db: Connection) => db.prepare('SELECT text FROM notes').all();

test('values come back as the application stores them', () => {
  const db = new Connection(':memory:');
  // 2 ** 60 is exact as a `number`, so it survives being read as a `bigint` and converted back.
  const values = { bytes: Buffer.from('é'), count: 3, long: 2 ** 60, price: 1.5, text: 'é', none: null };
  const query = db.prepare(
    'SELECT ? AS bytes, 3 AS count, 1 << 60 AS long, ? AS price, ? AS text, NULL AS none',
  );
  expect(query.get(values.bytes, values.price, values.text)).toEqual(values);
  // The two bytes c3 a9 are one character in UTF-8. A bare `Uint8Array` would ignore the encoding
  // and give "195,169", of length 7.
  db.function('size', (bytes) => (bytes as Buffer).toString('utf8').length);
  expect(db.prepare("SELECT size(x'c3a9') AS size").get()).toEqual({ size: 1 });
});

test('refuses a missing file, and a second statement that would be dropped', () => {
  expect(() => new Connection(file)).toThrow(expect.objectContaining({ code: 'SQLITE_CANTOPEN' }));
  const db = withTable();
  expect(() => db.prepare('SELECT 1; DELETE FROM notes')).toThrow('more than one statement');
  expect(db.prepare('SELECT 1 AS one;\n').get()).toEqual({ one: 1 });
});

test('errors carry their extended names', () => {
  const db = withTable();
  const add = db.prepare("INSERT INTO notes (text) VALUES ('a')");
  add.run();
  // SQLite reports 2067 here: the low byte 19 is CONSTRAINT, and the next byte, 8, picks UNIQUE,
  // the eighth detail.
  expect(() => add.run()).toThrow(expect.objectContaining({ code: 'SQLITE_CONSTRAINT_UNIQUE' }));
  writeFileSync(file, 'no database, but long enough to be read as the header of one'.repeat(20));
  // Opening succeeds, as SQLite reads the header only when a statement needs it.
  const damaged = new Connection(file);
  expect(() => damaged.exec('SELECT * FROM notes')).toThrow(
    expect.objectContaining({ code: 'SQLITE_NOTADB' }),
  );
  damaged.close();
  rmSync(file);
});

test('an inner transaction fails alone, an outer one with all that is in it', () => {
  const db = withTable();
  const add = (text: string) => db.prepare('INSERT INTO notes (text) VALUES (?)').run(text);
  const failing = (text: string) => () =>
    db.transaction(() => {
      add(text);
      throw new Error('no');
    });
  db.transaction(() => {
    add('outer');
    expect(failing('inner')).toThrow('no');
  });
  expect(failing('alone')).toThrow('no');
  // The row is already inserted when the promise comes back, so the refusal has to roll it back
  // too.
  expect(() => db.transaction(async () => add('later'))).toThrow('synchronous');
  expect(texts(db)).toEqual([{ text: 'outer' }]);
});

test('a copy holds everything, as bytes or as a file', async () => {
  const db = withTable();
  db.exec("INSERT INTO notes (text) VALUES ('kept')");
  const copy = new Connection(db.serialize());
  copy.exec("INSERT INTO notes (text) VALUES ('added')");
  expect(texts(copy)).toHaveLength(2);
  await copy.backup(file);
  const stored = new Connection(file, { readonly: true });
  expect(texts(stored)).toEqual(texts(copy));
  expect(() => stored.exec('DELETE FROM notes')).toThrow(
    expect.objectContaining({ code: 'SQLITE_READONLY' }),
  );
  stored.close();
});
