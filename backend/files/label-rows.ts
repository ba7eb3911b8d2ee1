/*
 * Brings the file_labels table of one database in line with a list of document types. It writes
 * only the rows that differ and announces only if there were some, so a second call with the same
 * types changes nothing.
 */
import { isDeepStrictEqual } from 'node:util';
import { utcMoment } from '#shared/dates.ts';
import type { FileType } from '#shared/tasks/settings.ts';
import type { Database, DoctorData } from '../core/database.ts';
import { announce } from '../core/events.ts';

export interface LabelRow {
  id: number;
  name: string;
  icon: string;
  color: string;
  sort_order: number;
  deleted_at: string | null;
}

export const readLabelRows = (db: Database): LabelRow[] => db.all`SELECT * FROM file_labels ORDER BY id`;

/** Each database has the practice's document types as rows, which its queries join. */
export function writeLabelRows({ doctor, db }: DoctorData, types: readonly FileType[]): void {
  const present = new Map(readLabelRows(db).map((row) => [row.id, row]));
  const wanted = types.map(({ id, name, icon, color, sortOrder, deleted }): LabelRow => {
    // A type that was already deleted keeps its first date. A new moment on each call would make
    // its row differ every time.
    const deletedAt = deleted ? (present.get(id)?.deleted_at ?? utcMoment()) : null;
    return { id, name, icon, color, sort_order: sortOrder, deleted_at: deletedAt };
  });
  // A row whose type is no longer in the list is marked as deleted, not removed.
  const strays = [...present.values()].filter((row) => !types.some(({ id }) => id === row.id));
  const removed = strays.map((row) => ({ ...row, deleted_at: row.deleted_at ?? utcMoment() }));
  // isDeepStrictEqual compares prototypes too, hence the spread into a plain object. A missing row
  // becomes {} and so counts as changed.
  const changed = [...wanted, ...removed].filter(
    (row) => !isDeepStrictEqual({ ...present.get(row.id) }, row),
  );
  for (const { id, name, icon, color, sort_order, deleted_at } of changed)
    db.run`INSERT OR REPLACE INTO file_labels (id, name, icon, color, sort_order, deleted_at)
      VALUES (${id}, ${name}, ${icon}, ${color}, ${sort_order}, ${deleted_at})`;
  if (changed.length) announce('file-labels', doctor);
}
