import type { Database } from '../db/database.ts';
import type { DoctorCode } from './doctor-code.ts';

/** Every kind of change that the house tells, with what it carries. A feature adds its own line. */
export interface Changes {
  /** A setting of this installation: language, role, edition, printers. */
  installation: undefined;
  /** Whose account a window has open, or who signed in there. */
  session: undefined;
  /** A row of a doctor's settings table. */
  settings: { key: string };
  /** The doctors of the installation, or one of their records. */
  doctors: undefined;
  users: undefined;
  patients: undefined;
  pinnedPatients: undefined;
  /** Whose records were opened last on this computer. */
  recentPatients: undefined;
  invoices: undefined;
  /** Acts and their prices: own codes, templates, indexes, the official list. */
  codes: undefined;
  /** Other payers, payer organisations and payment methods. */
  payers: undefined;
  /** Which doctors are served to the other workstations, and what stood in the way. */
  server: undefined;
  /** A long work went on, ended or failed. */
  work: { key: string };
}
export type Kind = keyof Changes;

export interface Change<Of extends Kind = Kind> {
  kind: Of;
  payload: Changes[Of];
  /** Whose data changed; nothing for the installation itself. */
  doctor: DoctorCode | null;
}

type Listener = (change: Change) => void;
const listeners = new Set<Listener>();

/** Tells a change that has happened: to this installation's windows and to the other workstations. */
export function announce<Of extends Kind>(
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

/** Moments at which other features may take part in a change or forbid it. A feature adds its own line. */
export interface Moments {
  'doctor-created': { doctor: DoctorCode };
  /** A card's identity changed, here or at a colleague who shares the patient, or the card went or came back. */
  'patient-changed': { doctor: DoctorCode; patientId: number };
  /** A consultation left the record: whatever is billed or planned by it lets go. */
  'consultation-removed': { consultationId: number };
  /** Somebody asks what hangs on a card: whoever shows its fixed data to colleagues names them. */
  'patient-usage': { doctor: DoctorCode; patientId: number; fixedDataSeenBy: DoctorCode[] };
  /** A practice user has gone from a doctor's database; `person` is his uuid. */
  'user-removed': { doctor: DoctorCode; person: string };
  /** What was one person's at a doctor is another's now. */
  'user-uuid-changed': { doctor: DoctorCode; from: string; to: string };
}

type Follower = (db: Database, moment: never) => void;
const followers = new Map<string, Follower[]>();

/** Runs inside the writer's transaction: what it throws takes the whole change back. */
export function follow<Of extends keyof Moments>(
  kind: Of,
  handler: (db: Database, moment: Moments[Of]) => void,
): void {
  followers.set(kind, [...(followers.get(kind) ?? []), handler as Follower]);
}

export function tellFollowers<Of extends keyof Moments>(kind: Of, db: Database, moment: Moments[Of]): void {
  for (const handler of followers.get(kind) ?? []) handler(db, moment as never);
}
