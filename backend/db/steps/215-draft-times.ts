import { addColumns } from './makers.ts';

/** When a draft was begun, in local time. Nobody knows it of those from before this step. */
export const step = addColumns('auto_savings', { begun_at: 'TEXT' });
