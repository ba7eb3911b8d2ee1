import { asObject } from '#shared/json.ts';
import type { DoctorData } from '../core/database.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import { askWorker } from '../core/worker.ts';
import { getDoctorKeyPair, sendBackendRequest } from '../online/online.ts';
import type { tasks } from './cipher.worker.ts';

export const cipher = askWorker<typeof tasks>('chat-cipher');

export interface PatientChatKey {
  publicKey: string;
  version: number;
}

const keys = new Map<string, PatientChatKey>();

/** Refuses with "chat_no_patient_key" if the patient has none, and otherwise says why it can't be had. */
async function patientKey(here: DoctorData, account: number, isRefresh = false): Promise<PatientChatKey> {
  const entry = `${here.doctor}:${account}`;
  if (isRefresh) keys.delete(entry);
  const known = keys.get(entry);
  if (known) return known;
  const answer = await sendBackendRequest(here, {
    path: `/calendar/doctor-patients/${account}/key`,
    timeoutMs: 10_000,
  }).catch((error) => (statusOf(error) === 404 ? null : Promise.reject(error)));
  const { public_key: publicKey, key_version: version } = asObject(answer);
  if (typeof publicKey !== 'string' || !publicKey) refuse('chat_no_patient_key');
  const key = { publicKey, version: Number.isFinite(Number(version)) ? Number(version) : 0 };
  keys.set(entry, key);
  return key;
}

/**
 * Posts something that is sealed for a patient. If he has a new telephone, and with it a new key, it is sealed and
 * posted once more.
 */
export async function withPatientKey<Answer>(
  here: DoctorData,
  account: number,
  post: (key: PatientChatKey) => Promise<Answer>,
): Promise<Answer> {
  const key = await patientKey(here, account);
  try {
    return await post(key);
  } catch (error) {
    if (statusOf(error) === 422) refuse('chat_no_patient_key');
    if (statusOf(error) !== 409 || reasonOf(error) !== 'stale_patient_key') throw error;
    return post(await patientKey(here, account, true));
  }
}

export const doctorKeys = ({ db }: DoctorData) => getDoctorKeyPair(db) ?? refuse('chat_not_set_up');

/** The status with which the online service refused; 0 for any other failure. */
export const statusOf = (error: unknown): number =>
  error instanceof Refusal && error.code === 'service_refused' ? Number(error.detail.status) : 0;
export const reasonOf = (error: unknown): unknown =>
  error instanceof Refusal ? error.detail.error : undefined;
