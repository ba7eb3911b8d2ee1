import { addColumns } from './makers.ts';

/** What a task wrote into its patient's record, to tell whether somebody has written into it since. */
export const step = addColumns('tasks', { consultation_text: 'TEXT' });
