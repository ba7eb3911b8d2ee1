/* What other features may use of the online backend's client. */

export {
  agendaActivationOf,
  keepOnlineDoctor,
  onlineDoctorId,
  pendingAgendaActivations,
  replaceDoctorSeed,
  saveOnlineDoctor,
} from './activation-state.ts';
export { open, openContent, seal, sealContent } from './cipher.ts';
export { callOnlineService, isOnlineBackendSetUp, ONLINE_SECONDS, sendBackendRequest } from './client.ts';
export {
  extractSecretPublicKeyFromSeed,
  getDoctorKeyPair,
  getDoctorSeed,
  hasDoctorSeed,
  keyPairOf,
  secretPublicKeyOf,
} from './doctor-key.ts';
export { type PatientKey, patientKey } from './patient-key.ts';
export { liveEventReaders } from './relay/live-events.ts';
