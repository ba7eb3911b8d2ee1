/* What other features may use of the agreements. */

export { findPendingAgreement, isAgreementAccepted } from './documents.ts';
export { isDpaAccepted } from './dpa.ts';
export { resendAgendaAgreementCopies } from './signing.ts';
