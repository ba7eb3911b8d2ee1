import type { DoctorCode } from '../core/data/doctor-code.ts';
import type { DoctorCard } from '../doctors/doctors.ts';
import { cardOf, type PatientCard, type PatientRow } from '../patients/patients.ts';
import type { ImportChoices, ImportSource, SourcePerson, Staged } from './source.ts';

/**
 * What the review has decided, as the run writes it. It stands in the staging file beside the export's tables, so that a
 * run that was cut off goes on with the same decisions.
 */
export interface ImportPlan {
  /** A run that was cut off can only go on by its own plan, not by that of a later review. */
  id: string;
  source: ImportSource;
  staged: Staged;
  /** "replace" first empties the databases of its doctors, which keep a checked copy. */
  mode: 'add' | 'replace';
  /** Cards that are here already get what they lack. */
  completesCards: boolean;
  doctors: readonly DoctorCode[];
  /** Those of them who don't exist yet. The run creates each before his patients, and its undo removes him. */
  newDoctors: readonly NewDoctor[];
  /** The number that the next invoice gets, for one doctor without invoices of his own. */
  invoiceStartNumber: number | null;
  /** What is taken for this doctor: the owners differ where a whole practice moves in. */
  choices(doctor: DoctorCode): ImportChoices;
  /** In the order in which they are written. */
  people(doctor: DoctorCode): Iterable<PlannedPerson>;
}

export interface NewDoctor {
  doctor: DoctorCode;
  card: DoctorCard;
  isArchived: boolean;
  /** Where his documents go, if not beside the databases. */
  documentsDisk?: string | null;
}

export interface PlannedPerson {
  person: SourcePerson;
  decision: /** With the number that he gets here, which isn't always the export's. */
    | { kind: 'new'; card: PatientCard }
    /** The same person as an earlier card of this export: his records go to that one's patient. */
    | { kind: 'join'; reference: string }
    /** `seen` is `seenCard` of the review: if the card has changed since, the run writes nothing, and names him. */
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
  /** False for an undo that was cut off: it can only be repeated. */
  canContinue: boolean;
  /** False once the journal is given up, or after an undo. */
  canUndo: boolean;
}

/** A stored card as a text, to notice a change between the review and the run. */
export const seenCard = (row: PatientRow): string =>
  JSON.stringify([row.matricule, row.deleted_at, cardOf(row)]);
