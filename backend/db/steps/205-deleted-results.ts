import { addColumns } from './makers.ts';

/** For whom a deleted result was: the same sheet may still come for somebody else. */
export const step = addColumns('regibox_receipts', { person: 'TEXT' });
