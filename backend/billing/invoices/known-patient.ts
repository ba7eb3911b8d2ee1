import type { Database } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';

/** Refuses an unknown patient id: a row stored under it would later belong to whoever gets that id. */
export const knownPatient = (db: Database, id: number): number =>
  db.value<number>`SELECT id FROM patients WHERE id = ${id}` ?? refuse('patient_not_found');
