import { createHash } from 'node:crypto';
import { createReadStream, mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { serveTasks } from '../core/worker.ts';
import { openToRead } from '../db/database-file.ts';
import { unpackVersion } from './unpack.ts';

/** Runs in a worker, because packages and databases are large. */
export const updateTasks = serveTasks({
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
