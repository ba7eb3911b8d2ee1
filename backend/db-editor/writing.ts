/*
 * Writes what the editor changes, in two ways. Single rows go through `change`, which runs the
 * write and its log entry in one transaction on the call's connection. Typed texts go through
 * `runTyped`, which has a separate process do the work and write the log entry itself. Both
 * announce every kind of change only after the write has succeeded. Successful writes also go to
 * the activity log, and a failed script is logged as well.
 */
import { logActivity } from '../core/calls/activity-log.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { insert, type Sql, sql } from '../core/database.ts';
import { announce, type ChangeKind } from '../core/events.ts';
import { installedFeatures } from '../core/feature.ts';
import type { Call } from '../core/operation.ts';
import { askProcess } from '../core/processes/process.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import { holdWrites } from '../db/hold-writes.ts';
import { named } from './names.ts';
import { type Cell, isRow, rowOf } from './reading.ts';
import type { writerTasks } from './writer.child.ts';

type Values = Record<string, Cell>;

export function insertRow(call: Call, table: string, values: Values) {
  return change(call, () => {
    const entries = Object.entries(values);
    // Without any values, an empty pair of brackets would be no valid SQL, so the row is made of
    // the table's defaults alone.
    const columns = entries.length
      ? sql`(${list(entries.map(([column]) => named(column)))})
          VALUES (${list(entries.map(([, value]) => sql`${value}`))})`
      : sql`DEFAULT VALUES`;
    const lastInsertRowid = call.db.run`INSERT INTO ${named(table)} ${columns}`.id;
    log(call, table, 'INSERT', { rowId: String(lastInsertRowid), newData: values });
    logActivity(call, 'db-editor', 'db-editor-insert', {
      tableName: table,
      rowId: lastInsertRowid,
      data: values,
    });
    return { success: true, lastInsertRowid };
  });
}

export function updateRow(call: Call, table: string, key: Values, changes: Values) {
  const entries = Object.entries(changes);
  // `SET` needs at least one column. Nothing is logged or announced, as nothing happens.
  if (!entries.length) return { success: true, changes: 0 };
  return change(call, () => {
    // Before the update, while the old contents can still be read. This also refuses a key that
    // fits several rows. If none fits, `oldData` is null and the update counts 0 changes, but is
    // logged all the same.
    const oldData = singleRow(call, table, key);
    const set = list(entries.map(([column, value]) => sql`${named(column)} = ${value}`));
    const { changes: count } = call.db.run`UPDATE ${named(table)} SET ${set} WHERE ${isRow(key)}`;
    // Names the row by the key that found it, even if the changes give it a new one.
    log(call, table, 'UPDATE', { rowId: keyText(key), oldData, newData: changes });
    logActivity(call, 'db-editor', 'db-editor-update', { ...naming(table, key), oldData, newData: changes });
    return { success: true, changes: count };
  });
}

export function deleteRow(call: Call, table: string, key: Values) {
  return change(call, () => {
    // Holds what `rowOf` returns: texts up to 100,000 characters, and of bytes only the first 20
    // as hex. The log entry is therefore no complete copy of every row.
    const deletedData = singleRow(call, table, key);
    const { changes: count } = call.db.run`DELETE FROM ${named(table)} WHERE ${isRow(key)}`;
    log(call, table, 'DELETE', { rowId: keyText(key), oldData: deletedData });
    logActivity(call, 'db-editor', 'db-editor-delete', { ...naming(table, key), deletedData });
    return { success: true, changes: count };
  });
}

/** Less than the time-out of the calls that wait meanwhile. */
const SECONDS = 20;

/**
 * Runs a typed text on a connection of its own, all or nothing. Meanwhile only this doctor's other writes wait. Counts
 * the statements in `ran`.
 */
async function runTyped(
  { db, doctor, user }: Call,
  text: string,
  isScript: boolean,
  ran = { statements: 0 },
): Promise<number> {
  if (db.readOnly) throw db.readOnly;
  const stopped = new AbortController();
  const writer = askProcess<typeof writerTasks>('db-editor-writer', { signal: stopped.signal });
  let limit: NodeJS.Timeout | undefined;
  const stop = () => stopped.abort(new Refusal('sql_change_too_slow', { seconds: SECONDS }));
  const typed = { text, isScript, userId: user?.userId ?? null };
  const changes = await holdWrites(
    [doctor],
    () =>
      writer
        .write(db.file, typed, {
          // The clock starts with the first statement, not with the process, so waiting for the
          // write lock doesn't count. `??=` keeps that one timer: three statements share the 20
          // seconds.
          onStatement(count) {
            ran.statements = count;
            limit ??= setTimeout(stop, SECONDS * 1000);
          },
          // The writer waits for this before its COMMIT. Were the timer still running, the process
          // could be ended during the commit, and nobody would know whether the text took effect.
          beforeCommit: () => clearTimeout(limit),
        })
        .finally(() => clearTimeout(limit)),
    SECONDS * 1000,
  );
  // Not reached after a failure, when everything was rolled back and no window has to read again.
  announceAll(doctor);
  return changes;
}

/**
 * Adds the activity log alone: the writer has put its entry into `db_editor_logs` together with
 * the changes.
 */
export async function executeOne(call: Call, text: string) {
  const changes = await runTyped(call, text, false);
  logActivity(call, 'db-editor', 'db-editor-execute-sql', { sql: text, changes });
  return { success: true, changes, isSelect: false as const };
}

/** Runs all statements or none. */
export async function executeAll(call: Call, text: string) {
  const logScript = (summary: object) =>
    logActivity(call, 'db-editor', 'db-editor-execute-sql-bulk', summary);
  // Declared outside the `try`, so that the count outlives a failure. If the third statement
  // fails, it is 3, the failed one included.
  const ran = { statements: 0 };
  try {
    const totalChanges = await runTyped(call, text, true, ran);
    const totalStatements = ran.statements;
    logScript({ totalStatements, success: true, totalChanges });
    const counts = { totalStatements, successCount: totalStatements, errorCount: 0, totalChanges };
    return { success: true, ...counts, errors: [] };
  } catch (thrown) {
    const { message: error = 'Unknown error' } = thrown as Error;
    const totalStatements = ran.statements;
    const summary = { totalStatements, success: false, error };
    // The writer's own entry was rolled back with the statements, so the failure is logged from
    // here, on the call's connection.
    log(call, '_bulk_sql', 'EXECUTE', { newData: JSON.stringify(summary) });
    logScript(summary);
    // After both logs. Refusals, such as that of the time limit, go on to the caller, while an
    // error of the database is answered with `success: false`.
    if (thrown instanceof Refusal) throw thrown;
    const counts = { totalStatements, successCount: 0, errorCount: 1, totalChanges: 0 };
    return { success: false, ...counts, errors: [{ line: 0, error }] };
  }
}

/**
 * If `write` throws, the transaction takes back the row and its log entry together, and nothing is
 * announced.
 */
function change<Answer>(call: Call, write: () => Answer): Answer {
  const answer = call.db.transaction(write);
  announceAll(call.doctor);
  return answer;
}

/** Anything may have changed, so the doctor's windows read everything again. */
function announceAll(doctor: DoctorCode): void {
  for (const { changes = [] } of installedFeatures())
    for (const kind of changes) announce(kind as ChangeKind, doctor);
}

/** Null if there is none. */
function singleRow({ db }: Call, table: string, key: Values): Values | null {
  // Counted first, because `rowOf` returns null both for no row and for several, and only the
  // latter is to be refused.
  const count = db.value<number>`SELECT count(*) FROM ${named(table)} WHERE ${isRow(key)}`!;
  if (count > 1) refuse('row_not_unique');
  return count ? rowOf(db, table, key)!.values : null;
}

interface Entry {
  rowId?: string;
  oldData?: Values | null;
  newData?: Values | string;
}

function log({ db, user }: Call, table: string, operation: string, { rowId, oldData, newData }: Entry): void {
  insert(db, 'db_editor_logs', {
    table_name: table,
    operation,
    row_id: rowId,
    old_data: oldData && JSON.stringify(oldData),
    new_data: typeof newData === 'object' ? JSON.stringify(newData) : newData,
    user_id: user?.userId,
  });
}

const list = (pieces: Sql[]) => sql.join(pieces, ', ');
/**
 * The values without their columns: { a: 1, b: 2 } gives '1, 2'. The activity log gets the names
 * too, through `naming`.
 */
const keyText = (key: Values) => Object.values(key).join(', ');
const naming = (table: string, key: Values) => ({
  tableName: table,
  primaryKeyColumns: Object.keys(key),
  primaryKeyValues: key,
});
