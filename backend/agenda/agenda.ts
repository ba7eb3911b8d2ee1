/* What other features may use of the agenda. */

export { isDoctorOnline } from './mode.ts';
export { askOnlineAgenda } from './online/request.ts';
