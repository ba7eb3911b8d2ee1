import type { DoctorData } from '../core/database.ts';
import { askWorker } from '../core/processes/worker.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import { getDoctorKeyPair, type PatientKey, patientKey } from '../online/online.ts';
import type { tasks } from './cipher.worker.ts';

export const cipher = askWorker<typeof tasks>('chat-cipher');

/** Refuses with "chat_no_patient_key" if the patient has none, and otherwise says why it can't be had. */
async function chatKey(here: DoctorData, account: number, isRefresh = false): Promise<PatientKey> {
  const key = await patientKey(here, account, isRefresh).catch((error) =>
    statusOf(error) === 404 ? null : Promise.reject(error),
  );
  return key ?? refuse('chat_no_patient_key');
}

/**
 * Posts something that is sealed for a patient. If he has a new telephone, and with it a new key, it is sealed and
 * posted once more.
 */
export async function withPatientKey<Answer>(
  here: DoctorData,
  account: number,
  post: (key: PatientKey) => Promise<Answer>,
): Promise<Answer> {
  const key = await chatKey(here, account);
  try {
    return await post(key);
  } catch (error) {
    if (statusOf(error) === 422) refuse('chat_no_patient_key');
    if (statusOf(error) !== 409 || reasonOf(error) !== 'stale_patient_key') throw error;
    return post(await chatKey(here, account, true));
  }
}

export const doctorKeys = ({ db }: DoctorData) => getDoctorKeyPair(db) ?? refuse('chat_not_set_up');

/** The status with which the online service refused; 0 for any other failure. */
export const statusOf = (error: unknown): number =>
  error instanceof Refusal && error.code === 'service_refused' ? Number(error.detail.status) : 0;
export const reasonOf = (error: unknown): unknown =>
  error instanceof Refusal ? error.detail.error : undefined;
