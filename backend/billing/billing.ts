/* The public API of billing. */

export { type CourseSession, feeNotes } from './accounts/fee-notes.ts';
export { actPrices } from './codes/act-prices.ts';
export { listCodeTemplates, saveCodeTemplate } from './codes/own-codes.ts';
export { getInvoiceRows } from './history/find-invoices.ts';
export { findInvoiceByCnsId } from './invoices/cns-identifiers.ts';
export {
  invoiceEconnectorResponse,
  markInvoiceAsFullyDeleted,
  setInvoiceEconnectorResponse,
} from './invoices/deposit.ts';
export {
  fillImportedInvoiceTeeth,
  findFreeInvoiceIdRange,
  type ImportedInvoice,
  importContext,
  insertImportedInvoice,
  isSettledElsewhere,
  replaceImportedInvoice,
  setNextInvoiceId,
} from './invoices/imported-invoices.ts';
export { invoiceChanges } from './invoices/invoice-changes.ts';
export { actLines } from './invoices/invoice-fields.ts';
export { findInvoiceByNumber, invoiceNumbers, upcomingInvoiceNumber } from './invoices/invoice-number.ts';
export { knownPatient } from './invoices/known-patient.ts';
export {
  type Correction,
  givenSources,
  lineSourceKinds,
  refuseGoneSources,
  settleSources,
  sourceFields,
} from './invoices/line-sources.ts';
export { paidOnlyIn } from './invoices/versions.ts';
export {
  addPIDInvoice,
  checkConvertible,
  convertInvoiceToPID,
  insertPidHistory,
  pidInvoiceFields,
} from './invoices/write-direct-payment.ts';
export { findInvoiceWriteRequest, refuseBilledVisit } from './invoices/write-once.ts';
export { nameCnsAccount, slotOfImportedAccount } from './payers/imported-accounts.ts';
export {
  addressInvoice,
  getInvoiceAddressees,
  getInvoiceForDocument,
} from './print/invoice-document.ts';
export { printedInvoice, printedReminder } from './print/on-demand.ts';
export { billingSettings } from './settings.ts';
export { claim, refuseClaimed } from './statements/claims.ts';
