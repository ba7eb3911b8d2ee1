import type { Xml } from '#shared/xml/write.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import type { Author } from '../author.ts';

export interface Access {
  doctor: DoctorCode;
  author: Author;
  pin: string;
}

export interface DspSession {
  doctor: DoctorCode;
  healthId: string;
  pin: string;
  expiresAt: number;
  /** Kept while it is still on its way, so that two actions at once use the card once. */
  user: Promise<Xml>;
  patients: Map<string, { assertion: Promise<Xml>; expiresAt: number }>;
}

/** The session last made in this process. Another doctor, or another PIN, takes its place. */
let slot: DspSession | null = null;

export const keptSession = (): DspSession | null => slot;

export function keepSession(session: DspSession | null): void {
  slot = session;
}

export function forgetDspSession(doctor: DoctorCode): void {
  if (slot?.doctor === doctor) slot = null;
}
