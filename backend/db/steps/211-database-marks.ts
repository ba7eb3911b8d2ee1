import { addColumns, inOrder, script } from './makers.ts';

/**
 * The mark that tells a database from its older copies. Without a computer, the next start gives the database an install
 * id and ranges of numbers of its own.
 */
export const step = inOrder(
  addColumns('exchange_install', { mark: 'TEXT' }),
  script('UPDATE exchange_install SET machine_hash = NULL'),
);
