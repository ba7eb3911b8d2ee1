/* What other features may use of the exchange with the CNS. */

export { readCnsOriginalsArchive } from './documents/originals-archive.ts';
