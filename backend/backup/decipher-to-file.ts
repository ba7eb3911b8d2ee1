import { createWriteStream } from 'node:fs';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { BackupKeys } from './keys.ts';
import { createBackupPayloadDecipher } from './payload.ts';

/** The file is flushed when this resolves. After a failure it holds rubbish. */
export const decipherToFile = (
  payload: Readable,
  keys: BackupKeys,
  name: string,
  path: string,
): Promise<void> =>
  pipeline(
    payload,
    createBackupPayloadDecipher(Buffer.from(keys.encryptionKey, 'hex'), name),
    createWriteStream(path, { mode: 0o600, flush: true }),
  );
