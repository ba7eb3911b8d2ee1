import { addColumns } from './makers.ts';

/** The former eHealth ID, from which the letters of printed invoice numbers were made. */
export const step = addColumns('doctors', { letters_key: 'TEXT' });
