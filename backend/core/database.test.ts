import { expect, test } from 'vitest';
import { Database, insert, update } from './database.ts';

test('an edit that changes nothing finds its row, and writes nothing', () => {
  const db = new Database(':memory:');
  db.script('CREATE TABLE notes (id INTEGER PRIMARY KEY, text TEXT)');
  const id = insert(db, 'notes', { text: 'repos' });
  // Neither edit has a value to write, so `update` only looks the row up: `id` exists, `id + 1`
  // doesn't.
  expect([update(db, 'notes', id, { text: undefined }), update(db, 'notes', id + 1, {})]).toEqual([
    true,
    false,
  ]);
  db.close();
});
