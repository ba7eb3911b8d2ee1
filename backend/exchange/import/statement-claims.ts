import { claim } from '../../billing/billing.ts';
import type { Database } from '../../core/database.ts';
import { claimByPeriod } from '../../db/steps/claims-by-period.ts';
import type { Values } from './local-rows.ts';

/** Keeps invoices on the CNS statements that claim them, so that none is claimed a second time. */
export class StatementClaims {
  /** New ones from an earlier version, in which only a statement's period told what it claims. */
  readonly #unnamed: number[] = [];
  /** Their later version comes from a place that may not have known the statement. */
  readonly #cleared: { id: number; releveId: number }[] = [];

  constructor(readonly db: Database) {}

  noteNew(id: number, values: Values): void {
    if (!('cns_releve_id' in values)) this.#unnamed.push(id);
  }

  noteReplaced(id: number, earlier: Values, later: Values): void {
    if (earlier.cns_releve_id && later.cns_releve_id === null)
      this.#cleared.push({ id, releveId: Number(earlier.cns_releve_id) });
  }

  /** After all rows are written. A statement whose period was corrected there has released what lies outside. */
  settle(): void {
    const { db } = this;
    claimByPeriod(db, this.#unnamed);
    for (const { id, releveId } of this.#cleared) {
      const isInPeriod = db.value`
        SELECT 1 FROM invoices JOIN cns_releves AS releve ON releve.id = ${releveId}
        WHERE invoices.id = ${id} AND releve.deleted_at IS NULL AND invoices.created_at BETWEEN from_at AND to_at`;
      // As a new version, which the other place gets in its turn.
      if (isInPeriod) claim(db, [id], releveId);
    }
  }
}
