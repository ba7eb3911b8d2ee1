/* What other features may use of printing. */

export { getCnsAddresses, getCnsIdentifiers } from './cns-settings.ts';
