import type { DoctorCode } from './doctor-code.ts';

/** The kinds of change, with the payload of each. A feature adds its own from its manifest, by module augmentation. */
export interface Changes {
  /** A setting of this installation: language, role, edition, printers. */
  installation: undefined;
  /** A row of a doctor's settings table. */
  settings: { key: string };
  /** Long work progressed, ended or failed. */
  work: { key: string };
}
export type ChangeKind = keyof Changes;

export interface Change<Of extends ChangeKind = ChangeKind> {
  kind: Of;
  payload: Changes[Of];
  /** Whose data changed; nothing for the installation itself. */
  doctor: DoctorCode | null;
}

type Listener = (change: Change) => void;
const listeners = new Set<Listener>();

/** Tells a change that has happened: to this installation's windows and to the other workstations. */
export function announce<Of extends ChangeKind>(
  kind: Of,
  doctor: DoctorCode | null,
  ...[payload]: Changes[Of] extends undefined ? [] : [Changes[Of]]
): void {
  const change = { kind, doctor, payload } as Change;
  for (const listener of listeners) listener(change);
}

export function onChange(listener: Listener): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}
