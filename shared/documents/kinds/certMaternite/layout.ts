/*
 * Declares the single column of the maternity certificate, with literal types from which its page
 * derives the row.
 */
import type { Layout } from '../../pages/columns.ts';

export const layout = {
  columns: {
    estimated_due_date: 'day',
  },
} as const satisfies Layout;
