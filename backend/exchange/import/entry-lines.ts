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
    let buffer = Buffer.allocUnsafe(CHUNK);
    for (let held = 0; ; ) {
      if (held === buffer.length) buffer = Buffer.concat([buffer, Buffer.allocUnsafe(held)]);
      const read = readSync(handle, buffer, { offset: held });
      const text = buffer.subarray(0, held + read);
      let start = 0;
      for (let end = text.indexOf(10, held); end >= 0; end = text.indexOf(10, start)) {
        yield parseJson(text.toString('utf8', start, end));
        start = end + 1;
      }
      held = text.copy(buffer, 0, start);
      if (read) continue;
      if (held) yield parseJson(buffer.toString('utf8', 0, held));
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
