import type { Database } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';

/** The id of a card that is there: what was kept for another would fall to whoever gets that number later. */
export const knownPatient = (db: Database, id: number): number =>
  db.value<number>`SELECT id FROM patients WHERE id = ${id}` ?? refuse('patient_not_found');
