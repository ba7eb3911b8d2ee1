/* What other features may use of the agenda. */

export { findStrangers } from './accounts/numbered-cards.ts';
export { moveBilledVisitOn } from './billed-visit.ts';
export { loadInvoicedCodes } from './invoiced-codes.ts';
export { isDoctorOnline, keepAgendaOnline } from './mode.ts';
export { type AgendaAsked, askOnlineAgenda } from './online/request.ts';
