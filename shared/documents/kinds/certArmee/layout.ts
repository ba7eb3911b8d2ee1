/*
 * The certificate declares no columns and no answer key.
 */
import type { Layout } from '../../pages/columns.ts';

export const layout = {
  columns: {},
} as const satisfies Layout;
