/* What other features may use of the exchange with the CNS. */

export { readCnsOriginalsArchive } from './documents/originals-archive.ts';
export { revokedDocumentIds } from './documents/sent-certificates.ts';
export { type Send, type Sendable, sendOnce, settleSend } from './exchange/send-once.ts';
