import { asObject } from '#shared/json.ts';
import type { DoctorData } from '../core/database.ts';
import { sendBackendRequest } from './client.ts';

export interface PatientKey {
  publicKey: string;
  version: number;
}

const keys = new Map<string, PatientKey>();

/** The key for which a patient's messages and documents are sealed, or null without one. It is cached until refreshed. */
export async function patientKey(
  here: DoctorData,
  account: number,
  isRefresh = false,
): Promise<PatientKey | null> {
  const entry = `${here.doctor}:${account}`;
  if (isRefresh) keys.delete(entry);
  const known = keys.get(entry);
  if (known) return known;
  const answer = await sendBackendRequest(here, {
    path: `/calendar/doctor-patients/${account}/key`,
    timeoutMs: 10_000,
  });
  const { public_key: publicKey, key_version: version } = asObject(answer);
  if (typeof publicKey !== 'string' || !publicKey) return null;
  const key = { publicKey, version: Number.isFinite(Number(version)) ? Number(version) : 0 };
  keys.set(entry, key);
  return key;
}
