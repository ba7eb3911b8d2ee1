import type { DoctorCode } from '../core/doctor-code.ts';
import type { PatientCard } from '../patients/patients.ts';
import type { ImportChoices, ImportSource, SourcePerson, Staged } from './source.ts';

/**
 * What the review has decided, as the run writes it. It stands in the staging file beside the export's tables, so that a
 * run that was cut off goes on with the same decisions.
 */
export interface ImportPlan {
  source: ImportSource;
  staged: Staged;
  choices: ImportChoices;
  /** "replace" first empties the databases of its doctors, which keep a checked copy. */
  mode: 'add' | 'replace';
  doctors: readonly DoctorCode[];
  /** In the order in which they are written. */
  people(doctor: DoctorCode): Iterable<PlannedPerson>;
}

export interface PlannedPerson {
  person: SourcePerson;
  decision:
    | { kind: 'new'; patientNumber: number | null }
    /** The card as the review has seen it: if it has changed since, the run asks again and writes nothing. */
    | { kind: 'attach'; patientId: number; seen: string; changes: Partial<PatientCard> }
    /** Left out by the user, or undecided. The report names him. */
    | { kind: 'leave'; because: string };
}

/** One run as the page lists it. */
export interface ImportRun {
  id: string;
  source: string;
  mode: ImportPlan['mode'];
  doctors: readonly DoctorCode[];
  startedAt: string;
  state: 'running' | 'interrupted' | 'done' | 'undone';
  /** False once the journal is given up, or after an undo. */
  canUndo: boolean;
}
