import { clipped } from './fit.ts';

const box = { width: 121, height: 21, size: 9, smallest: 6, pitch: 1.2 };

/** An estimate's remarks in their box. If they are too long even in small print, `fits` is false, and their end is cut. */
export const estimateRemarks = (remarks: string | null) => clipped((remarks ?? '').trim(), box);
