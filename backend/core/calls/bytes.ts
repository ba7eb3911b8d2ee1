import { createReadStream, statSync } from 'node:fs';
import { finished, Readable, Transform } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { FileAnswer, type Transfer } from '#desktop/file-answer.ts';
import { Refusal, refuse } from '../refusal.ts';

export type { FileAnswer };

interface FileOptions {
  /** The media type, such as "application/pdf". */
  type: string;
  name?: string;
  /** Makes the browser save the file instead of showing it. */
  download?: boolean;
}

/** Makes an operation answer with bytes, from memory or from disk. Screens read it with `fileUrl` or `upload`. */
export function file(
  source: Uint8Array | { path: string },
  { type, name, download }: FileOptions,
): FileAnswer {
  const size =
    'path' in source
      ? (statSync(source.path, { throwIfNoEntry: false }) ?? refuse('not_found')).size
      : source.length;
  const read = (start: number, end: number) => {
    if (end < start) return Readable.from([]);
    return 'path' in source
      ? createReadStream(source.path, { start, end })
      : Readable.from([source.subarray(start, end + 1)]);
  };
  const fileName = name ? `; filename*=UTF-8''${encodeFileName(name)}` : '';

  return new FileAnswer((rangeHeader) => {
    const range = parseRange(rangeHeader, size);
    const [start, end] = range ?? [0, size - 1];
    const isSatisfiable = start <= end;
    return {
      status: range ? (isSatisfiable ? 206 : 416) : 200,
      headers: {
        'content-type': type,
        'content-disposition': (download ? 'attachment' : 'inline') + fileName,
        'content-length': isSatisfiable ? end - start + 1 : 0,
        'accept-ranges': 'bytes',
        ...(range && { 'content-range': `bytes ${isSatisfiable ? `${start}-${end}` : '*'}/${size}` }),
      },
      body: read(start, end),
    };
  });
}

/** Returns the first and last byte of a single range. Any other header is ignored, as HTTP allows. */
function parseRange(header: string | undefined, size: number): [number, number] | null {
  const [, from, to] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? [];
  if (from) return [Number(from), Math.min(to ? Number(to) : size, size - 1)];
  return to ? [Math.max(0, size - Number(to)), size - 1] : null;
}

/** The round trip through UTF-8 replaces lone surrogates, on which `encodeURIComponent` throws. */
const encodeFileName = (name: string) =>
  encodeURIComponent(Buffer.from(name).toString()).replace(
    /['()*]/g,
    (char) => `%${char.charCodeAt(0).toString(16)}`,
  );

/** Takes an upload of several files apart. The input gives their sizes, in the same order. */
export async function splitUpload(upload: Readable, sizes: readonly number[]): Promise<Buffer[]> {
  const bytes = await buffer(upload);
  let end = 0;
  const files = sizes.map((size) => {
    end += size;
    return bytes.subarray(end - size, end);
  });
  return end === bytes.length
    ? files
    : refuse('invalid_input', { field: 'upload', message: 'The files have other sizes' });
}

/** Runs `use` with the call's upload as a stream that fails when it grows past the limit or the sender hangs up. */
export async function withUpload<Result>(
  limit: { maxBytes: number; isOptional?: true } | undefined,
  { upload, size = 0 }: Transfer = {},
  use: (upload?: Readable) => Result | Promise<Result>,
): Promise<Result> {
  if (!limit) return use();
  const { maxBytes } = limit;
  if (!upload && limit.isOptional) return use();
  if (!upload) refuse('invalid_input', { field: 'upload', message: 'A file is required' });
  if (size > maxBytes) refuse('too_large', { maxBytes });
  let received = 0;
  const limited = new Transform({
    transform(chunk: Buffer, _, done) {
      received += chunk.length;
      done(received > maxBytes ? new Refusal('too_large', { maxBytes }) : null, chunk);
    },
  });
  // The reader gets the error whenever it starts to read; until then it must not count as uncaught.
  limited.on('error', () => {});
  const stopWatching = finished(upload, (error) => error && limited.destroy(new Refusal('cancelled')));
  try {
    // Not `pipeline`: it would destroy the request, and the refusal could not be sent.
    return await use(upload.pipe(limited));
  } finally {
    stopWatching();
    upload.unpipe(limited).resume();
    limited.destroy();
  }
}
