import { script } from './makers.ts';

/** The images that have arrived from devices and their programs. One without a file was refused. */
export const step = script(`
  CREATE TABLE imaging_keys (
    source TEXT NOT NULL,
    key TEXT NOT NULL,
    file_id INTEGER,
    PRIMARY KEY (source, key)
  ) WITHOUT ROWID;
`);
