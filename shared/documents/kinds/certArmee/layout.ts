import type { Layout } from '../../records/columns.ts';

export const layout = {
  columns: {},
} as const satisfies Layout;
