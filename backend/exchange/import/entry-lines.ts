import { closeSync, existsSync, openSync, readSync } from 'node:fs';
import { join } from 'node:path';
import { asObject, parseJson } from '#shared/json.ts';
import { tableEntry } from '../manifest.ts';
import type { ExchangeRecord } from '../records.ts';

const CHUNK = 2 ** 20;

/** The JSON values of an entry of the extracted package, one a line. A missing entry has none. */
export function* entryLines(folder: string, entry: string): Generator<unknown> {
  const file = join(folder, entry);
  if (!existsSync(file)) return;
  const handle = openSync(file, 'r');
  try {
    let rest: Buffer = Buffer.alloc(0);
    for (;;) {
      const chunk = Buffer.allocUnsafe(CHUNK);
      const read = readSync(handle, chunk);
      const text = Buffer.concat([rest, chunk.subarray(0, read)]);
      let start = 0;
      for (let end = text.indexOf(10); end >= 0; end = text.indexOf(10, start)) {
        yield parseJson(text.toString('utf8', start, end));
        start = end + 1;
      }
      rest = text.subarray(start);
      if (read) continue;
      if (rest.length) yield parseJson(rest.toString());
      return;
    }
  } finally {
    closeSync(handle);
  }
}

/** What stands in a file that somebody else wrote may have any shape. */
export function* tableRecords(folder: string, table: string): Generator<Partial<ExchangeRecord>> {
  for (const line of entryLines(folder, tableEntry(table))) yield asObject(line);
}
