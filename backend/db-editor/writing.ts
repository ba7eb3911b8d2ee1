import { logActivity } from '../core/activity-log.ts';
import { insert, type Sql, sql } from '../core/database.ts';
import { announce, type ChangeKind } from '../core/events.ts';
import { installedFeatures } from '../core/feature.ts';
import type { Call } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { named } from './names.ts';
import { type Cell, isRow, rowOf } from './reading.ts';

type Values = Record<string, Cell>;

export function insertRow(call: Call, table: string, values: Values) {
  return change(call, () => {
    const entries = Object.entries(values);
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
  if (!entries.length) return { success: true, changes: 0 };
  return change(call, () => {
    const oldData = singleRow(call, table, key);
    const set = list(entries.map(([column, value]) => sql`${named(column)} = ${value}`));
    const { changes: count } = call.db.run`UPDATE ${named(table)} SET ${set} WHERE ${isRow(key)}`;
    log(call, table, 'UPDATE', { rowId: keyText(key), oldData, newData: changes });
    logActivity(call, 'db-editor', 'db-editor-update', { ...naming(table, key), oldData, newData: changes });
    return { success: true, changes: count };
  });
}

export function deleteRow(call: Call, table: string, key: Values) {
  return change(call, () => {
    const deletedData = singleRow(call, table, key);
    const { changes: count } = call.db.run`DELETE FROM ${named(table)} WHERE ${isRow(key)}`;
    log(call, table, 'DELETE', { rowId: keyText(key), oldData: deletedData });
    logActivity(call, 'db-editor', 'db-editor-delete', { ...naming(table, key), deletedData });
    return { success: true, changes: count };
  });
}

export function executeOne(call: Call, text: string) {
  return change(call, () => {
    const ran = { statements: 0 };
    const changes = runTyped(call, text, ran);
    if (ran.statements > 1) refuse('sql_several_statements');
    log(call, '_raw_sql', 'EXECUTE', { newData: text });
    logActivity(call, 'db-editor', 'db-editor-execute-sql', { sql: text, changes });
    return { success: true, changes, isSelect: false as const };
  });
}

/** Runs all statements or none. */
export function executeAll(call: Call, text: string) {
  const record = (summary: object) => {
    log(call, '_bulk_sql', 'EXECUTE', { newData: JSON.stringify(summary) });
    logActivity(call, 'db-editor', 'db-editor-execute-sql-bulk', summary);
  };
  const ran = { statements: 0 };
  try {
    return change(call, () => {
      const totalChanges = runTyped(call, text, ran);
      const totalStatements = ran.statements;
      record({ totalStatements, success: true, totalChanges });
      const counts = { totalStatements, successCount: totalStatements, errorCount: 0, totalChanges };
      return { success: true, ...counts, errors: [] };
    });
  } catch (thrown) {
    const { message: error = 'Unknown error' } = thrown as Error;
    const totalStatements = ran.statements;
    record({ totalStatements, success: false, error });
    const counts = { totalStatements, successCount: 0, errorCount: 1, totalChanges: 0 };
    return { success: false, ...counts, errors: [{ line: 0, error }] };
  }
}

/** Counts the statements in `ran`, and returns the number of changed rows. */
function runTyped({ db }: Call, text: string, ran: { statements: number }): number {
  const total = () => db.value<number>`SELECT total_changes()`!;
  const before = total();
  for (const statement of db.connection.typed(text)) {
    ran.statements++;
    statement.run();
  }
  return total() - before;
}

/** Anything may have changed, so the doctor's windows read everything again. */
function change<Answer>(call: Call, write: () => Answer): Answer {
  const answer = call.db.transaction(write);
  for (const { changes = [] } of installedFeatures())
    for (const kind of changes) announce(kind as ChangeKind, call.doctor);
  return answer;
}

/** Null if there is none. */
function singleRow({ db }: Call, table: string, key: Values): Values | null {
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
const keyText = (key: Values) => Object.values(key).join(', ');
const naming = (table: string, key: Values) => ({
  tableName: table,
  primaryKeyColumns: Object.keys(key),
  primaryKeyValues: key,
});
