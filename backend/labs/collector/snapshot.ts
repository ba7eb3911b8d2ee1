import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { open, stat } from 'node:fs/promises';
import { signatureOf, touchedAt } from '../../core/files/settled-files.ts';
import { type FoundDelivery, filesOf, typeOf } from './folders.ts';

/** A file that looks cut off and has been left alone for this long won't be finished. It is delivered as it is. */
const ABANDONED_MS = 10 * 60_000;
const EDGE_BYTES = 2048;

/**
 * Copies a delivery's XML and then its document into one local file, and returns their digests. Returns null if a
 * file has changed since it was listed, or is still being written.
 */
export async function takeSnapshot(delivery: FoundDelivery, spoolPath: string) {
  const digests = { pdf: '', xml: '' };
  const spool = await open(spoolPath, 'w', 0o600);
  try {
    for (const file of filesOf(delivery)) {
      const hash = createHash('sha256');
      let tail = Buffer.alloc(0);
      for await (const chunk of createReadStream(file.path)) {
        hash.update(chunk);
        await spool.appendFile(chunk);
        tail = Buffer.concat([tail, chunk.subarray(-EDGE_BYTES)]).subarray(-EDGE_BYTES);
      }
      if (!looksFinished(typeOf(file.path), tail) && Date.now() - touchedAt(file) < ABANDONED_MS) return null;
      if (file.stats.size) digests[file === delivery.xml ? 'xml' : 'pdf'] = hash.digest('hex');
    }
  } finally {
    await spool.close();
  }
  for (const { path, stats } of filesOf(delivery))
    if (signatureOf(await stat(path)) !== signatureOf(stats)) return null;
  return digests;
}

/** A writer can stall for longer than the collector waits, so a stable size isn't proof enough. */
function looksFinished(type: string, tail: Buffer): boolean {
  // Without the zero bytes, UTF-16 reads like ASCII.
  const text = tail.toString('latin1').replaceAll('\0', '');
  if (type === 'pdf') return text.includes('%%EOF');
  if (type === 'xml') return /<\/(\w+:)?File\s*>/.test(text);
  return text !== '';
}
