import { addColumns, inOrder, script } from './makers.ts';

/** Under which install id the rows up to `last_id` were written, before the database was restored or moved. */
export const step = inOrder(
  addColumns('exchange_install', { machine_hash: 'TEXT' }),
  script(`
    CREATE TABLE exchange_former_installs (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      install_id TEXT NOT NULL,
      table_name TEXT NOT NULL,
      last_id INTEGER NOT NULL
    );
    CREATE INDEX exchange_former_installs_table ON exchange_former_installs (table_name, last_id);
  `),
);
