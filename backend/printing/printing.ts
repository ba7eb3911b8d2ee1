/* What other features may use of printing. */

export { getCnsAddresses, getCnsIdentifiers } from './cns-settings.ts';
export { documentSignature, invoiceSignature } from './signature.ts';
