import type { Readable } from 'node:stream';
import { type FileAnswer, file } from '../../core/calls/bytes.ts';
import { askProcess } from '../../core/processes/process.ts';
import type { decoderTasks } from './decoder.child.ts';

/** The codecs take twice as long for their first image. */
const decoder = askProcess<typeof decoderTasks>('imaging-decoder', {
  timeoutMs: 60_000,
  spareMs: 5 * 60_000,
  isReused: true,
});

const CHUNK_BYTES = 4 * 1024 ** 2;

/** Decodes the first frame of a DICOM file. `unpackImage` reads the answer. */
export async function decodeImage(bytes: Readable): Promise<FileAnswer> {
  const chunks = inChunks(bytes);
  const packed = await decoder.decode({ next: async () => (await chunks.next()).value ?? undefined });
  return file(packed, { type: 'application/octet-stream' });
}

/** Each message to a process costs more than its bytes, but one with a whole loop would hold up the back end. */
async function* inChunks(bytes: Readable): AsyncGenerator<Buffer, undefined> {
  let parts: Buffer[] = [];
  let size = 0;
  for await (const part of bytes) {
    parts.push(part);
    size += part.length;
    if (size < CHUNK_BYTES) continue;
    yield Buffer.concat(parts);
    parts = [];
    size = 0;
  }
  if (size) yield Buffer.concat(parts);
}
