/* What other features may use of the online backend's client. */

export { agendaActivationOf } from './activation-state.ts';
export { isOnlineBackendSetUp, sendBackendRequest } from './client.ts';
