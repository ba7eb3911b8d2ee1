import { isStandardType } from '#shared/records/fixed-data.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { type Database, type DoctorData, insert } from '../../core/database.ts';
import { heldColleagues } from '../../db/doctor-databases.ts';
import {
  type FixedDataHome,
  findFixedDataHome,
  listFixedData,
  listFixedDataHistory,
  typesKeptHere,
} from '../../record/record.ts';
import type { ExchangeCatalog } from '../catalogue.ts';
import { ExchangeIdResolver } from '../identities.ts';
import { liveRows } from '../selected-rows.ts';

/**
 * Shows a patient's fixed data as the practice sees them, although they may be in a colleague's database: temporary
 * views hide the tables of this connection, which only reads. The rows keep the identities that they have there.
 */
export function copyColleagueFixedData(
  own: DoctorData,
  catalog: ExchangeCatalog,
  open: (colleague: DoctorCode) => Database,
): void {
  const shared = listShared(own, open);
  if (!shared.length) return;
  own.db.script(`
    CREATE TEMP TABLE colleague_fixed_data (id INTEGER PRIMARY KEY, patient_id, fixed_data_type_id, text);
    CREATE TEMP TABLE colleague_fixed_data_history (id INTEGER PRIMARY KEY, fixed_data_id, text, changed_at);
    CREATE TEMP TABLE colleague_fixed_data_types (id INTEGER PRIMARY KEY, name, position, is_active);
    CREATE TEMP TABLE colleague_ids (table_name, foreign_id, local_id, created_at, PRIMARY KEY (table_name, local_id));`);
  const copy = rowCopier(own.db, catalog);
  for (const patient of shared) copyFields(patient, copy);
  own.db.script(`
    CREATE TEMP VIEW fixed_data AS SELECT id, patient_id, fixed_data_type_id, text FROM main.fixed_data
      UNION ALL SELECT id, patient_id, fixed_data_type_id, text FROM colleague_fixed_data;
    CREATE TEMP VIEW fixed_data_history AS SELECT id, fixed_data_id, text, changed_at FROM main.fixed_data_history
      UNION ALL SELECT id, fixed_data_id, text, changed_at FROM colleague_fixed_data_history;
    CREATE TEMP VIEW fixed_data_types AS SELECT id, name, position, is_active FROM main.fixed_data_types
      UNION ALL SELECT id, name, position, is_active FROM colleague_fixed_data_types;
    CREATE TEMP VIEW exchange_ids AS SELECT table_name, foreign_id, local_id, created_at FROM main.exchange_ids
      UNION ALL SELECT table_name, foreign_id, local_id, created_at FROM colleague_ids;`);
}

/** A patient whose fixed data are a colleague's. */
interface Shared {
  own: FixedDataHome;
  home: FixedDataHome;
}

function listShared(own: DoctorData, open: (colleague: DoctorCode) => Database): Shared[] {
  const theirs = new Set(
    heldColleagues(own.doctor).flatMap((colleague) =>
      open(colleague).all<{ matricule: number }>`
        SELECT matricule FROM patients WHERE id IN (SELECT patient_id FROM fixed_data)`.map(
        ({ matricule }) => matricule,
      ),
    ),
  );
  if (!theirs.size) return [];
  return own.db.all<{ id: number; matricule: number }>`
    SELECT id, matricule FROM patients WHERE deleted_at IS NULL`.flatMap(({ id, matricule }) => {
    if (!theirs.has(matricule)) return [];
    const home = findFixedDataHome(own, id, open);
    return home.doctor === own.doctor ? [] : [{ own: { ...own, patientId: id }, home }];
  });
}

type CopyRow = (home: FixedDataHome, table: string, id: number, values: Record<string, unknown>) => number;

function copyFields({ own, home }: Shared, copy: CopyRow): void {
  const kept = typesKeptHere(own, home);
  const history = listFixedDataHistory(home.db, home.patientId).reverse();
  for (const field of listFixedData(home.db, [home.patientId])) {
    const typeId = field.fixed_data_type_id;
    if (typeId === null || kept.includes(typeId)) continue;
    const fieldId = copy(home, 'fixed_data', field.id, {
      patient_id: own.patientId,
      fixed_data_type_id: typeHere(own.db, home, typeId, copy),
      text: field.text,
    });
    for (const { id, text, changed_at } of history.filter((entry) => entry.fixed_data_id === field.id))
      copy(home, 'fixed_data_history', id, { fixed_data_id: fieldId, text, changed_at });
  }
}

/** A type that a colleague added, and that doesn't exist here, goes along as his. */
function typeHere(db: Database, home: FixedDataHome, id: number, copy: CopyRow): number {
  if (isStandardType(id) || db.value`SELECT 1 FROM main.fixed_data_types WHERE id = ${id}`) return id;
  const type = home.db.get<Record<string, unknown>>`
    SELECT name, position, is_active FROM fixed_data_types WHERE id = ${id}`;
  return copy(home, 'fixed_data_types', id, type!);
}

/** Copies have negative ids, which no row has. A row that was copied before keeps its copy. */
function rowCopier(db: Database, catalog: ExchangeCatalog): CopyRow {
  const resolvers = new Map<Database, ExchangeIdResolver>();
  let lastId = 0;
  return (home, table, id, values) => {
    const resolver = resolvers.get(home.db) ?? new ExchangeIdResolver(home.db, liveRows(catalog));
    resolvers.set(home.db, resolver);
    const identity = resolver.compute(catalog.find(({ name }) => name === table)!, id)!;
    const known = db.value<number>`
      SELECT local_id FROM colleague_ids WHERE table_name = ${table} AND foreign_id = ${identity}`;
    if (known) return known;
    const copyId = --lastId;
    insert(db, `colleague_${table}`, { id: copyId, ...(values as Record<string, string | number | null>) });
    db.run`INSERT INTO colleague_ids (table_name, foreign_id, local_id, created_at)
      VALUES (${table}, ${identity}, ${copyId}, '')`;
    return copyId;
  };
}
