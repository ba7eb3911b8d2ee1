import { groupBy } from '#shared/group-by.ts';
import { builtInFileTypes } from '#shared/tasks/default-settings.ts';
import { type FileType, LONGEST_NAME, type PracticeTaskSettings } from '#shared/tasks/settings.ts';
import { fold } from '#shared/text.ts';
import type { Database } from '../core/database.ts';
import { type LabelRow, readLabelRows } from './label-rows.ts';

/**
 * Adds the document types of databases that didn't share the practice's yet. An id that means the same in all of them
 * stays; only where it doesn't, a type gets another one.
 */
export function mergeFileTypes(
  settings: PracticeTaskSettings,
  databases: readonly Database[],
): PracticeTaskSettings {
  const rows = databases.flatMap(readLabelRows);
  const types = settings.fileTypes.map((type) => withChangedDefaults(type, rows));
  const unknown = rows.filter((row) => !typeOfRow(types, row));
  const isFree = (id: number) => !types.some((type) => type.id === id);
  for (const [id, same] of groupBy(unknown, (row) => row.id)) {
    if (isFree(id) && same.every((row) => isCalled(row, same[0].name)))
      types.push(typeFrom(same.find((row) => !row.deleted_at) ?? same[0], id));
  }
  const used = databases.flatMap((db) => [...usedTypes(db), ...readLabelRows(db).map(({ id }) => id)]);
  let next = Math.max(settings.nextFileTypeId, ...used.map((id) => id + 1));
  for (const row of unknown)
    if (!typeOfRow(types, row)) types.push(typeFrom(row, isFree(row.id) ? row.id : next++));
  return { ...settings, fileTypes: types, nextFileTypeId: next };
}

/** Gives the documents of such a database the practice's type ids. */
export function renumberFileTypes(db: Database, types: readonly FileType[]): void {
  const rows = readLabelRows(db);
  const renumbered = new Map<number, number | null>(
    rows.map((row) => [row.id, typeOfRow(types, row)?.id ?? null]),
  );
  // A document whose type has no row here must not get the meaning that its number has elsewhere.
  for (const id of usedTypes(db)) if (!renumbered.has(id)) renumbered.set(id, null);
  const changed = JSON.stringify([...renumbered].filter(([id, type]) => id !== type));
  db.run`
    UPDATE files SET content_type = new.type
    FROM (SELECT value ->> 0 AS id, value ->> 1 AS type FROM json_each(${changed})) AS new
    WHERE files.content_type = new.id`;
}

/** Returns the practice's type that a database's row stands for. */
export function typeOfRow(types: readonly FileType[], row: LabelRow): FileType | undefined {
  const isBuiltIn = builtInFileTypes.some(({ id }) => id === row.id);
  const fitting = types.filter((type) =>
    isBuiltIn ? type.id === row.id : isCalled(row, type.name) && (row.deleted_at || !type.deleted),
  );
  return fitting.find(({ id }) => id === row.id) ?? fitting.find(({ deleted }) => !deleted) ?? fitting[0];
}

const nameOf = ({ id, name }: LabelRow) => name.trim().slice(0, LONGEST_NAME) || `#${id}`;
const isCalled = (row: LabelRow, name: string) => fold(nameOf(row)) === fold(name.trim());

const typeFrom = (row: LabelRow, id: number): FileType => ({
  id,
  name: nameOf(row),
  icon: row.icon,
  color: row.color,
  sortOrder: Math.max(0, row.sort_order),
  deleted: row.deleted_at !== null,
});

/** A built-in type that the practice never changed takes over what a database changed about it. */
function withChangedDefaults(type: FileType, rows: readonly LabelRow[]): FileType {
  const original = builtInFileTypes.find(({ id }) => id === type.id);
  if (!original) return type;
  const given = rows.filter(({ id }) => id === type.id).map((row) => typeFrom(row, type.id));
  const choose = <Field extends 'name' | 'icon' | 'color' | 'sortOrder'>(field: Field): FileType[Field] =>
    [type, ...given].find((each) => each[field] !== original[field])?.[field] ?? type[field];
  return {
    ...type,
    name: choose('name'),
    icon: choose('icon'),
    color: choose('color'),
    sortOrder: choose('sortOrder'),
  };
}

const usedTypes = (db: Database) =>
  db.all<{ id: number }>`SELECT DISTINCT content_type AS id FROM files WHERE content_type > 0`.map(
    ({ id }) => id,
  );
