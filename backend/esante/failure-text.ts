/*
 * Turns a failure into the text that other programs expect, with a fixed table for the known
 * refusals.
 */
import { Refusal, type RefusalCode } from '../core/refusal.ts';

/** The texts by which other programs tell the failures apart. */
const texts: Partial<Record<RefusalCode, string>> = {
  esante_access_forbidden: 'ACCESS_FORBIDDEN',
  esante_card_unknown: 'Certificate not found',
  esante_card_unusable: 'Certificate not found',
  esante_health_id_missing: 'ehealthId is required',
  esante_matricule_missing: 'patientMatricule is required',
  esante_middleware_missing: 'LUXTRUST_MIDDLEWARE_NOT_FOUND',
  esante_name_missing: 'Doctor lastname and firstname are required',
  esante_no_card: 'NO_SLOTS',
  esante_patient_differs: 'PATIENT_DIFFERS_IN_ESANTE',
  esante_patient_incomplete: 'Incomplete patient data returned from PDQ',
  esante_patient_not_found: 'PATIENT_NOT_FOUND_IN_ESANTE',
  esante_patient_unsure: 'PATIENT_UNSURE_IN_ESANTE',
  esante_pin_locked: 'CKR_PIN_LOCKED',
  esante_pin_needed: 'PIN code is required',
  esante_pin_wrong: 'PIN code incorrect',
};

/** It never holds an answer of the platform, which may name people. */
export function failureText(error: unknown): string {
  // Anything but a Refusal gets one general text, so its own message never gets out.
  if (!(error instanceof Refusal)) return 'Unknown error';
  const { text } = error.detail;
  // The table wins over the detail: esante_card_unusable gives "Certificate not found" and drops
  // its reason. A code without an entry, such as esante_failed, gives its detail's text, or else
  // the code itself.
  return texts[error.code] ?? (typeof text === 'string' ? text : error.code);
}
