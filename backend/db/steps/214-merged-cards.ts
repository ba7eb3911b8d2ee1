import { addColumns } from './makers.ts';

/** The `uuid` of the card that took a deleted one's record over. */
export const step = addColumns('deleted_patients', { merged_into: 'BLOB' });
