/* What other features may use of the record. */
export { historyReaders } from './history/aggregate.ts';
