import { afterCommit } from './data/after-commit.ts';
import type { DoctorCode } from './data/doctor-code.ts';

/**
 * The kinds of change, each with the type of its scope. A feature adds its own from its manifest, by module
 * augmentation. Name a scope's fields like the inputs of the operations that read the kind: a screen skips the
 * refetch when its input has the same field with another value. `from` and `to` are a period, which must overlap the
 * input's.
 */
export interface Changes {
  /** A setting of this installation: language, role, edition, printers. */
  installation: undefined;
  /** A row of a doctor's settings table. */
  settings: { key: string };
  /** A database can only be read for now, can be written again, or is damaged. */
  databases: undefined;
  /** Long work started, progressed, ended or failed. */
  work: { key: string };
  /** An outbox entry got stuck, or a stuck one went through. */
  outbox: undefined;
  /** A website that belongs to a page opened, closed, failed or loads again. */
  'page-sites': { name: string };
}
export type ChangeKind = keyof Changes;

export interface Change<Of extends ChangeKind = ChangeKind> {
  kind: Of;
  /** Whose data changed; null for the installation itself. */
  doctor: DoctorCode | null;
  /** Narrows the change, for example to one patient. Without it, everything of the kind may have changed. */
  scope?: Changes[Of];
}

type Listener = (change: Change) => void;
const listeners = new Set<Listener>();

/**
 * Publishes a change to this installation's windows and to the other workstations, once it is committed. Equal changes
 * of one transaction are published once.
 */
export function announce<Of extends ChangeKind>(
  kind: Of,
  doctor: DoctorCode | null,
  scope?: Changes[Of],
): void {
  afterCommit(
    () => {
      for (const listener of listeners) listener({ kind, doctor, scope });
    },
    JSON.stringify([kind, doctor, scope]),
  );
}

/** Returns an unsubscribe function. */
export function onChange(listener: Listener): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}
