/*
 * Translates the row identities inside JSON columns into ids of this database, in two steps.
 * remapJson writes nothing: it returns column values for JSON keyed by rows and for lists of rows.
 * Single members that name another row are left to finishJsonFields, which patches the stored JSON
 * once target and owner both exist. Both steps look identities up through run.rows.resolve and
 * leave out what it can't find.
 */
import { asArray, asObject, isObject, parseJson } from '#shared/json.ts';
import { sql } from '../../core/database.ts';
import type { ExchangeTableSpec } from '../catalogue.ts';
import type { ExchangeRecord } from '../records.ts';
import type { ImportRun } from './import-run.ts';
import type { Values } from './local-rows.ts';

const RAW = '$raw:';

/** Puts the ids of this database into the JSON columns of an incoming row. */
export function remapJson(
  run: ImportRun,
  spec: ExchangeTableSpec,
  { jsonRefs = {} }: Partial<ExchangeRecord>,
): Values {
  const values: Values = {};
  // Columns that an earlier version didn't have, or sent otherwise, stay as they are.
  if (spec.jsonRefKeys && spec.jsonRefKeys.column in jsonRefs)
    values[spec.jsonRefKeys.column] = remapJsonKeys(run, spec, jsonRefs);
  if (spec.jsonRefList && spec.jsonRefList.column in jsonRefs) {
    const { column, table } = spec.jsonRefList;
    const ids = asArray(jsonRefs[column]).flatMap((rid) => run.rows.resolve(table, String(rid)) ?? []);
    // A null column stays null, while a list whose identities all fail to resolve becomes "[]",
    // without a warning.
    values[column] = jsonRefs[column] == null ? null : JSON.stringify(ids);
  }
  return values;
}

function remapJsonKeys(
  run: ImportRun,
  spec: ExchangeTableSpec,
  jsonRefs: Record<string, unknown>,
): string | null {
  const { column, table } = spec.jsonRefKeys!;
  const value = jsonRefs[column];
  // Text goes back into the column unparsed.
  if (!isObject(value)) return typeof value === 'string' ? value : null;
  const members = Object.entries(value).flatMap(([key, member]) => {
    // A marked key is no identity: "$raw:12" becomes "12" without a lookup.
    if (key.startsWith(RAW)) return [[key.slice(RAW.length), member]];
    const id = run.rows.resolve(table, key);
    if (id === undefined) run.warn('unresolvedJsonKey', spec.name);
    return id === undefined ? [] : [[String(id), member]];
  });
  // If two identities resolve to one id, the later member wins.
  return JSON.stringify(Object.fromEntries(members));
}

/** A written row whose JSON names another row of the same patient, which may only come later. */
export interface OpenReference {
  spec: ExchangeTableSpec;
  id: number;
  jsonRefs: Record<string, unknown>;
}

/** After all rows are written. */
export function finishJsonFields(run: ImportRun, open: readonly OpenReference[]): void {
  for (const { spec, id, jsonRefs } of open) {
    for (const { column, key, table } of spec.jsonRefFields ?? []) {
      const identity = asObject(jsonRefs[column])[key];
      if (typeof identity !== 'string') continue;
      const target = run.rows.resolve(table, identity);
      // Without this check, the JSON of one patient's row could point into another patient's
      // record.
      const isSamePatient =
        target !== undefined &&
        run.db.value`SELECT 1 FROM ${sql.named(table)} AS target JOIN ${sql.named(spec.name)} AS own
          ON own.patient_id = target.patient_id WHERE target.id = ${target} AND own.id = ${id}`;
      if (!isSamePatient) {
        run.warn('unresolvedMetadataRef', spec.name);
        continue;
      }
      // Read afresh for each field, since an earlier one may have changed the same column. Stored
      // {"a":1} with key "b" and target 7 becomes {"a":1,"b":7}.
      const stored = run.rows.read(spec.name, id, { [column]: null })[column] as string | null;
      run.rows.update(spec.name, id, {
        [column]: JSON.stringify({ ...asObject(parseJson(stored)), [key]: target }),
      });
    }
  }
}
