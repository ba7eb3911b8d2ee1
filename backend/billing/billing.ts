/* The public API of billing. */
export { getInvoiceAddressees, type InvoiceAddressee } from './print/invoice-document.ts';
