/*
 * Indexes a doctor's stored cards for matching and hands their matricules to the number pool on
 * the way. The caller must drive the generator to its end: the yields carry nothing, and the index
 * is the return value, which a `for...of` loop would drop.
 */
import { type Person, personOf } from '#shared/patients/same-person.ts';
import type { Database } from '../../core/database.ts';
import { listMergedCards } from '../../patients/patients.ts';
import { CardIndex, removedCard } from './card-index.ts';
import type { NumberPool } from './numbers.ts';

export interface StoredCard extends Person {
  id: number;
  /** Among the deleted patients. */
  isRemoved: boolean;
}

const PAGE = 300;

/** Reads a doctor's cards page by page, so that others are served in between. The removed ones count unless they go for good. */
export function* indexStoredCards(
  db: Database,
  numbers: NumberPool,
  withRemoved = true,
): Generator<undefined, CardIndex<StoredCard>> {
  const index = new CardIndex<StoredCard>();
  // Paging by the last id, not by an offset, keeps rows from being skipped or repeated if cards go
  // during a pause. With 650 cards the pages hold 300, 300 and 50, and a fourth, empty read ends
  // the loop.
  for (let last = 0; ; ) {
    const rows = db.all<StoredRow>`
      SELECT id, lower(hex(uuid)) AS uuid, surname, maiden_name, name, CAST(matricule AS TEXT) AS matricule,
        no_matricule, birth_date
      FROM patients WHERE id > ${last} ORDER BY id LIMIT ${PAGE}`;
    if (!rows.length) break;
    last = rows.at(-1)!.id;
    for (const row of rows) {
      index.add({ ...personOf(row), id: row.id, isRemoved: false });
      numbers.take(row.matricule);
    }
    yield;
  }
  // Leaving here also keeps the removed cards' matricules out of the pool.
  if (!withRemoved) return index;
  const removed = db.all<StoredRow>`
    SELECT id, lower(hex(uuid)) AS uuid, surname, maiden_name, name, CAST(matricule AS TEXT) AS matricule,
      no_matricule, birth_date FROM deleted_patients`;
  const merged = listMergedCards(db);
  for (const row of removed) {
    index.add({ ...personOf(row), ...removedCard(row.id, merged) });
    numbers.take(row.matricule);
  }
  return index;
}

type StoredRow = Parameters<typeof personOf>[0] & { id: number };
