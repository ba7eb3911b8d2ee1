import { script } from './makers.ts';

/** The task board asks for the other documents of an exam whenever a result arrives. */
export const step = script(`
  CREATE INDEX idx_files_regibox_reference ON files (regibox_reference) WHERE regibox_reference IS NOT NULL;
`);
