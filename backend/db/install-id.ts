import { isAbsolute, relative } from 'node:path';
import { getMachineHash, userDataFile } from '../core/data/installation.ts';
import type { Database } from '../core/database.ts';
import { refuse } from '../core/refusal.ts';
import { startOwnRanges } from './numbers.ts';

/*
 * Other databases know a row by the install id of the database that wrote it, and by its number there. A restored copy
 * may give the numbers of the lost rows again, so it goes on under a new install id. Earlier rows keep theirs.
 */

/** Gives a database a new install id if it is new or a copy: restored, or brought from another computer. */
export function renewInstallId(db: Database): void {
  const machine = getMachineHash();
  const last = db.value<string | null>`SELECT machine_hash FROM exchange_install`;
  if (db.readOnly || last === machine) return;
  db.transaction(() => {
    db.run`INSERT INTO exchange_former_installs (install_id, table_name, last_id)
      SELECT install_id, name, seq FROM exchange_install, sqlite_sequence
      WHERE name IN (SELECT name FROM sqlite_schema) AND name NOT LIKE 'exchange_%' AND seq > coalesce(
        (SELECT max(last_id) FROM exchange_former_installs WHERE table_name = name), 0)`;
    db.run`UPDATE exchange_install SET install_id = lower(hex(randomblob(8))), machine_hash = ${machine}`;
    // A drive that people carry from computer to computer would use up the numbers.
    if (last === null || isInDataFolder(db)) startOwnRanges(db);
  });
}

/** The same for a database and all its later states: a restored copy, or one that was moved to another computer. */
export const firstInstallId = (db: Database): string =>
  db.value<string>`SELECT coalesce(
    (SELECT install_id FROM exchange_former_installs ORDER BY id LIMIT 1),
    (SELECT install_id FROM exchange_install))`!;

/**
 * For what a page may still send once its account is closed. Until then, each call names the database of the account by
 * itself.
 */
export function requireDatabase(db: Database, database: string | undefined): void {
  if (database && firstInstallId(db) !== database) refuse('other_database');
}

/** Lets `renewInstallId` treat a database as a copy. */
export function markAsCopy(db: Database): void {
  db.run`UPDATE exchange_install SET machine_hash = NULL`;
}

/** Whether the database stays on this computer. That of a single doctor may be on a removable drive. */
export function isInDataFolder({ file }: Database): boolean {
  const path = relative(userDataFile(), file);
  return !path.startsWith('..') && !isAbsolute(path);
}

/** The last id that a table had given when this database was last copied: rows up to it may have changed since, elsewhere. */
export const lastIdBeforeCopy = (db: Database, table: string): number =>
  db.value<number>`SELECT coalesce(max(last_id), 0) FROM exchange_former_installs WHERE table_name = ${table}`!;

/** Whether another database wrote a row of a table without a uuid, which an import has brought. */
export const isFromElsewhere = (db: Database, table: string, id: number): boolean =>
  !!db.value`
    SELECT 1 FROM exchange_ids WHERE table_name = ${table} AND local_id = ${id} AND substr(foreign_id, 1, 16) NOT IN (
      SELECT install_id FROM exchange_install UNION SELECT install_id FROM exchange_former_installs)`;
