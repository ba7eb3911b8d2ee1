/*
 * Declares the columns of the attendance certificate; the hours are kept as text.
 */
import type { Layout } from '../../pages/columns.ts';

export const layout = {
  columns: {
    consultation_from_hour: 'text',
    consultation_to_hour: 'text',
    accompanied_by_name: 'text',
  },
  acceptsColumnNames: true,
} as const satisfies Layout;
