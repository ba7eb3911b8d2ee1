import { createHash } from 'node:crypto';
import { createReadStream, mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { serveProcess } from '../core/processes/process.ts';
import { openToRead } from '../db/database-file.ts';
import { unpackVersion } from './unpack.ts';

/**
 * Packages and databases are large. A thread of the back end would do, but other threads wait while one of them takes or
 * returns that much memory.
 */
export const updateTasks = serveProcess({
  async sha512(file: string): Promise<string> {
    const hash = createHash('sha512');
    await pipeline(createReadStream(file, { highWaterMark: 2 ** 20 }), hash);
    return hash.digest('hex');
  },
  unpack: unpackVersion,
  /** Copies a database while the practice goes on working in it. */
  async copyDatabase(file: string, copy: string): Promise<void> {
    mkdirSync(dirname(copy), { recursive: true, mode: 0o700 });
    const db = openToRead(file);
    await db.connection.backup(copy).finally(() => db.close());
  },
});
