/*
 * The whole prescription is one JSON column; only the expiry stands apart.
 */
import type { Layout } from '../../pages/columns.ts';

export const layout = {
  columns: { data: 'json', date_expiration: 'day' },
  answerKey: 'aidesVisuellesId',
} as const satisfies Layout;
