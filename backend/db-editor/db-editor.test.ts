/*
 * Exercises the database editor's operations through `ask`: paging through a table, changing
 * single rows, running typed SQL, and the right to do so. Each test builds its own practice with
 * `setUp`, so changes don't leak between tests. Where data changes, the tests compare the answer
 * with the table itself or with the editor's log.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, it, onTestFinished, vi } from 'vitest';
import { testPractice } from '../app/testing.ts';

const failsWith = (reason: string) =>
  expect.objectContaining({ detail: { reason: expect.stringContaining(reason) } });

/**
 * The space and the quote in the names break SQL that doesn't quote identifiers. The rows get
 * rowids 1 to 3: a text with a semicolon, a two-byte blob without a note, and a note of 500
 * characters.
 */
function setUp() {
  const practice = testPractice();
  practice.db.script(`
    CREATE TABLE "my notes" (note TEXT, "size ""x""" REAL, bytes BLOB);
    INSERT INTO "my notes" VALUES ('a;b', 1, NULL), (NULL, 2, x'00ff'), ('${'long '.repeat(100)}', 3, NULL);
  `);
  return practice;
}

it('lists rows by page, filter and order, and cuts what is long', async () => {
  const { ask } = setUp();
  expect(await ask('get-db-editor-tables')).toContain('my notes');
  const rows = (wanted: object) => ask('get-db-editor-rows', { table: 'my notes', ...wanted });
  const all = await rows({ sortColumn: 'size "x"', sortDirection: 'desc' });
  // `cut` names the shortened columns: the long note, but also the blob, however small. NULL is
  // not cut.
  expect(all.rows.map(({ values, cut }) => [values['size "x"'], cut])).toEqual([
    [3, ['note']],
    [2, ['bytes']],
    [1, []],
  ]);
  // Only 'a;b' matches: ' ;' is trimmed first, and the unknown column and the blank value don't
  // narrow the result.
  const filters = [
    { id: 'note', value: ' ;' },
    { id: 'unknown', value: 'x' },
    { id: 'bytes', value: ' ' },
  ];
  expect(await rows({ filters })).toMatchObject({ totalCount: 1, rows: [{ values: { note: 'a;b' } }] });
  // Pages count from 0, so page 1 holds the third of three rows.
  expect((await rows({ page: 1, pageSize: 2 })).rows).toHaveLength(1);
});

it('changes single rows and keeps a log of it', async () => {
  const { ask, db } = setUp();
  const table = 'my notes';
  const key = { rowid: 2 };
  await ask('insert-db-editor-row', { table, values: { note: 'new' } });
  expect(await ask('update-db-editor-row', { table, key, changes: { note: 'found' } })).toMatchObject({
    changes: 1,
  });
  expect(await ask('update-db-editor-row', { table, key, changes: {} })).toMatchObject({ changes: 0 });
  await ask('delete-db-editor-row', { table, key });
  // Three rows, plus the inserted one, minus the deleted one.
  expect(db.value`SELECT count(*) FROM "my notes"`).toBe(3);
  // Two rows would be hit.
  db.run`UPDATE "my notes" SET note = 'twice'`;
  await expect(ask('delete-db-editor-row', { table, key: { note: 'twice' } })).rejects.toThrow(
    'row_not_unique',
  );
  const { rows } = await ask('get-db-editor-log', { table });
  // Newest first. The empty change, the refused deletion and the direct `db.run` leave no entry.
  expect(rows.map(({ operation, row_id }) => [operation, row_id])).toEqual([
    ['DELETE', '2'],
    ['UPDATE', '2'],
    ['INSERT', '4'],
  ]);
  // The log keeps the row as it was before the deletion, with the blob as an SQL hex literal.
  expect(JSON.parse(rows[0]!.old_data!)).toMatchObject({ note: 'found', bytes: "x'00FF'" });
});

it('runs typed statements all or not at all, and only on this database', async () => {
  const { ask, db, folder } = setUp();
  const execute = (text: string) => ask('execute-db-editor-sql', { text });
  const script = (text: string) => ask('execute-db-editor-script', { text });
  expect(await execute(` PRAGMA table_info('my notes') -- columns`)).toMatchObject({
    isSelect: true,
    count: 3,
  });
  expect(await execute(`WITH x AS (SELECT 1 AS one) SELECT * FROM x`)).toMatchObject({ rows: [{ one: 1 }] });
  expect(await execute(`DELETE FROM "my notes" WHERE note = 'a;b'`)).toMatchObject({ changes: 1 });
  // The second statement is refused whether the first one reads or writes.
  for (const first of ['SELECT 1', `DELETE FROM "my notes"`])
    await expect(execute(`${first}; DELETE FROM patients`)).rejects.toThrow('sql_several_statements');
  await expect(execute('SELEC 1')).rejects.toEqual(failsWith('syntax error'));

  // Semicolons inside the trigger body and the string don't end a statement, nor does the
  // backslash escape the closing quote, so this counts as two.
  const trigger = `CREATE TRIGGER t AFTER INSERT ON "my notes" BEGIN DELETE FROM "my notes" WHERE note = 'x'; SELECT 1; END;`;
  expect(
    await script(`${trigger} INSERT INTO "my notes" (note) VALUES ('it''s; \\'); -- the end`),
  ).toMatchObject({
    success: true,
    totalStatements: 2,
  });
  const before = db.value`SELECT count(*) FROM "my notes"`;
  expect(await script(`DELETE FROM "my notes"; DELETE FROM missing; SELECT 1`)).toMatchObject({
    success: false,
    totalChanges: 0,
    errors: [{ line: 0, error: 'no such table: missing' }],
  });
  // The first DELETE had succeeded, but the missing table undoes it too.
  expect(db.value`SELECT count(*) FROM "my notes"`).toBe(before);

  const copy = join(folder, 'copy.db');
  // Both statements would create or open another file, so neither way of running SQL accepts them.
  for (const text of [`ATTACH '${copy}' AS other`, `VACUUM INTO '${copy}'`]) {
    await expect(execute(text)).rejects.toBeDefined();
    expect(await script(text)).toMatchObject({ success: false });
  }
  // A COMMIT that went through would make the deletion permanent before the script could be
  // undone.
  expect(await script('DELETE FROM "my notes"; COMMIT')).toMatchObject({ success: false });
  expect(db.value`SELECT count(*) FROM "my notes"`).toBe(before);
  expect(existsSync(copy)).toBe(false);
});

it('ends a typed change that takes too long, while reading goes on and other changes wait', async () => {
  const { ask, db } = setUp();
  // Only these timers are faked, so that the test can move the time limit on while `nextTurn`
  // still yields to real work.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const ended: string[] = [];
  // The recursion has no end condition, so nothing but the time limit stops it.
  const endless = 'WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT count(*) FROM n';
  const change = ask('execute-db-editor-script', {
    text: `DELETE FROM "my notes"; CREATE TABLE counted AS ${endless}`,
  }).finally(() => ended.push('typed'));
  // Attached before the loop, so that the rejection has a handler when it comes.
  const outcome = expect(change).rejects.toMatchObject({ code: 'sql_change_too_slow' });
  const isLocked = () => {
    try {
      // BEGIN IMMEDIATE asks for the write lock and fails while another connection holds it. The
      // ROLLBACK gives it back at once.
      db.connection.exec('BEGIN IMMEDIATE; ROLLBACK');
      return false;
    } catch {
      return true;
    }
  };
  // The typed change must hold the lock first, or the task could be written before it and prove
  // nothing.
  while (!isLocked()) await nextTurn();
  const task = ask('create-task', { title: 'Rappeler' }).finally(() => ended.push('task'));
  while (!ended.length) {
    // Readers still see all three rows, since the deletion is not committed.
    expect(db.value`SELECT count(*) FROM "my notes"`).toBe(3);
    await vi.advanceTimersByTimeAsync(1000);
    await nextTurn();
  }
  await outcome;
  await task;
  expect(ended).toEqual(['typed', 'task']);
  // The failed change is logged although its effects are undone.
  const { rows } = await ask('get-db-editor-log');
  expect(rows.map(({ new_data }) => JSON.parse(new_data!))).toMatchObject([
    { success: false, error: 'sql_change_too_slow' },
  ]);
});

it('is for administrators', async () => {
  const ask = await setUp().userWithout();
  await expect(ask('execute-db-editor-sql', { text: 'SELECT 1' })).rejects.toThrow();
});
