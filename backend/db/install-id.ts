import { type Database, listTableColumns } from '../core/database.ts';
import { getMachineHash } from '../core/installation.ts';

/*
 * Other databases know a row by the install id of the database that wrote it, and by its number there. A restored copy
 * gives the numbers of the lost rows again, so it goes on under a new install id. Earlier rows keep theirs.
 */

/** Gives a database a new install id if it is a copy: restored, or brought from another computer. */
export function renewInstallId(db: Database): void {
  const machine = getMachineHash();
  if (db.readOnly || db.value`SELECT machine_hash FROM exchange_install` === machine) return;
  db.transaction(() => {
    db.run`INSERT INTO exchange_former_installs (install_id, table_name, last_id)
      SELECT install_id, name, seq FROM exchange_install, sqlite_sequence
      WHERE name NOT LIKE 'exchange_%' AND seq > coalesce(
        (SELECT max(last_id) FROM exchange_former_installs WHERE table_name = name), 0)`;
    db.run`UPDATE exchange_install SET install_id = lower(hex(randomblob(8))), machine_hash = ${machine}`;
  });
}

/** Marks a database, which may be of an earlier version, as a copy that replaces another one. */
export function markAsCopy(db: Database): void {
  if (listTableColumns(db, 'exchange_install').includes('machine_hash'))
    db.run`UPDATE exchange_install SET machine_hash = NULL`;
}
