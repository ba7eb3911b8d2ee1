/* What other features may use of billing. */
export { getInvoiceAddressees, type InvoiceAddressee } from './print/invoice-document.ts';
