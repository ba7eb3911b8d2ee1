import { sql } from '../../core/database.ts';
import { pruneStalePatientRelations } from '../../patients/patients.ts';
import type { ImportRun } from './import-run.ts';
import type { Values } from './local-rows.ts';

export const accountColumns = ['backend_patient_id', 'backend_patient_id_changed_at'] as const;

interface Account {
  id: number | null;
  changedAt: string | null;
}

/** Sees to it that an account of the patient app ends up on one card: the one that was linked last. */
export class AppAccounts {
  readonly #touched = new Set<number>();
  readonly #moved = new Set<number>();

  constructor(readonly run: ImportRun) {}

  /** Notes the accounts that a row of patients or of their relations names. */
  note(values: Values): void {
    const columns = ['backend_patient_id', 'patient_backend_patient_id', 'related_backend_patient_id'];
    for (const account of columns.map((column) => accountIn(values[column])))
      if (account) this.#touched.add(account);
  }

  /** What a new card takes of its account. */
  ofNewCard(values: Values): Values {
    const { id, changedAt } = read(values);
    const isHeld =
      id && !changedAt && this.run.db.value`SELECT 1 FROM patients WHERE backend_patient_id = ${id}`;
    if (!id || isHeld) return { backend_patient_id: null, backend_patient_id_changed_at: null };
    this.#moved.add(id);
    return { backend_patient_id: id, backend_patient_id_changed_at: changedAt };
  }

  /** Gives a card that was here the incoming account, if that link is the later one. Returns whether it changed. */
  merge(patientId: number, values: Values): boolean {
    if (!('backend_patient_id' in values)) return false;
    const { db, rows, options } = this.run;
    const incoming = read(values);
    const local = read(
      rows.read('patients', patientId, { backend_patient_id: null, backend_patient_id_changed_at: null }),
    );
    if (incoming.changedAt) {
      if (incoming.changedAt <= (local.changedAt ?? '')) return false;
      if (options.neverOverwrite && (local.id || !incoming.id)) return false;
    } else {
      const isHeld = () => db.value`SELECT 1 FROM patients WHERE backend_patient_id = ${incoming.id}`;
      if (!incoming.id || local.id || local.changedAt || isHeld()) return false;
    }
    rows.update('patients', patientId, {
      backend_patient_id: incoming.id,
      ...(incoming.changedAt && { backend_patient_id_changed_at: incoming.changedAt }),
    });
    this.note({ backend_patient_id: local.id });
    this.note({ backend_patient_id: incoming.id });
    if (incoming.id) this.#moved.add(incoming.id);
    return incoming.id !== local.id;
  }

  /** After all rows are written. */
  settle(): void {
    const { db } = this.run;
    for (const account of this.#moved) {
      const [keeper, ...others] = db.all<{ id: number; changedAt: string | null }>`
        SELECT id, backend_patient_id_changed_at AS changedAt FROM patients WHERE backend_patient_id = ${account}
        ORDER BY coalesce(backend_patient_id_changed_at, '') DESC, hex(uuid)`;
      db.run`UPDATE patients
        SET backend_patient_id = NULL, backend_patient_id_changed_at = ${keeper?.changedAt}
        WHERE id IN ${sql.list(others.map(({ id }) => id))}`;
    }
    if (this.#touched.size) pruneStalePatientRelations(db, [...this.#touched]);
  }
}

const accountIn = (value: unknown): number | null =>
  typeof value === 'number' && value >= 1 ? Math.trunc(value) : null;

function read(values: Values): Account {
  const changedAt = values.backend_patient_id_changed_at;
  return {
    id: accountIn(values.backend_patient_id),
    changedAt: typeof changedAt === 'string' && changedAt.trim() ? changedAt : null,
  };
}
