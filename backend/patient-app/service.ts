import { asObject } from '#shared/json.ts';
import type { DoctorData } from '../core/database.ts';
import { askWorker } from '../core/processes/worker.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import { patientKey, sendBackendRequest } from '../online/online.ts';
import type { Plaintext, tasks } from './seal.worker.ts';

const sealer = askWorker<typeof tasks>('patient-app-seal');

/** The service keeps prescriptions apart from other documents. */
export type Shelf = 'files' | 'prescriptions';

export interface Content {
  /** The fields that the service reads, and those that only the patient can. */
  open: Record<string, unknown>;
  sealed: Record<string, Plaintext>;
}

const SHORT_TIMEOUT_MS = 10_000;
const UPLOAD_TIMEOUT_MS = 60_000;

/**
 * Registers a copy for a patient's account and returns its id. With the same `requestKey`, the service makes no second
 * one. Returns null if the account can't get documents, and refuses if it may work later.
 */
export async function registerCopy(
  here: DoctorData,
  shelf: Shelf,
  account: number,
  requestKey: string,
  { open, sealed }: Content,
): Promise<number | null> {
  const send = async (publicKey: string) => {
    const body = await sealer.sealedBody({ ...open, request_key: requestKey }, sealed, publicKey);
    const answer = await sendBackendRequest(here, {
      method: 'POST',
      path: `/calendar/doctor-patients/${account}/${shelf}`,
      headers: { 'Content-Type': 'application/json' },
      body,
      timeoutMs: UPLOAD_TIMEOUT_MS,
      ifLost: 'repeat',
    });
    const { id, file_id } = asObject(answer);
    const copyId = Number(id ?? file_id);
    return Number.isFinite(copyId) && copyId > 0 ? copyId : refuse('patient_app_refused');
  };
  const key = await patientKey(here, account).catch(nullIfFinal);
  if (!key) return null;
  try {
    return await send(key.publicKey);
  } catch (error) {
    if (!isFinal(error)) throw error;
    // The patient may have a new telephone, and with it a new key.
    const newKey = await patientKey(here, account, true).catch(nullIfFinal);
    return newKey && newKey.publicKey !== key.publicKey ? send(newKey.publicKey).catch(nullIfFinal) : null;
  }
}

/** Takes a copy back. Refuses if it may work later; a copy that the service doesn't have any more is gone. */
export async function withdrawCopy(
  here: DoctorData,
  shelf: Shelf,
  account: number,
  copyId: number,
): Promise<void> {
  const id = shelf === 'files' ? { file_id: copyId } : { prescription_id: copyId };
  const answer = await sendBackendRequest(here, {
    method: 'DELETE',
    path: `/calendar/doctor-patients/${account}/${shelf}`,
    json: id,
    timeoutMs: SHORT_TIMEOUT_MS,
    ifLost: 'repeat',
  }).catch((error) => (isFinal(error) ? { success: true } : Promise.reject(error)));
  if (!asObject(answer).success) refuse('patient_app_refused');
}

/**
 * Whether the service has refused for good. A missing answer, a fault of the service or too many requests pass, and so
 * do an unknown key and agreements that the doctor still has to sign: the document is still in the app.
 */
function isFinal(error: unknown): boolean {
  if (!(error instanceof Refusal)) return false;
  const { status = 500, code } = error.detail;
  const isPassing = [401, 408, 429].includes(Number(status)) || code === 'agreements_required';
  return error.code === 'patient_app_refused' || (Number(status) < 500 && !isPassing);
}
const nullIfFinal = (error: unknown) => (isFinal(error) ? null : Promise.reject(error));
