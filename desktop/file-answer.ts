import { once } from 'node:events';
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';

/** An answer that travels as an HTTP body instead of JSON. */
export class FileAnswer {
  /** Opens the whole file, or the part that a Range header names. */
  readonly open: (range?: string) => { status: number; headers: OutgoingHttpHeaders; body: Readable };

  constructor(open: FileAnswer['open']) {
    this.open = open;
  }

  toJSON(): never {
    throw new Error('This operation returns a file: use fileUrl or upload.');
  }
}

/** What an HTTP request adds to a call's input. */
export interface Transfer {
  upload?: Readable;
  /** The upload's Content-Length, if the sender gave one. */
  size?: number;
  range?: string;
}

export const UPLOAD_TYPE = 'application/octet-stream';
/** Carries an upload's input as URL-encoded JSON. Not the query: it may hold a password, and addresses are logged. */
export const INPUT_HEADER = 'x-input';
/** The bytes of an input that leads the body instead, because servers refuse long headers. */
export const INPUT_LENGTH_HEADER = 'x-input-length';
export const LONGEST_INPUT_HEADER = 4000;
const LONGEST_INPUT = 5_000_000;

/** Carries the idempotency key of a request that creates something. */
export const KEY_HEADER = 'idempotency-key';

export const keyOf = ({ headersDistinct }: IncomingMessage): string | undefined =>
  headersDistinct[KEY_HEADER]?.[0] || undefined;

export function transferOf(request: IncomingMessage): Transfer {
  const { range, 'content-type': type, 'content-length': length } = request.headers;
  if (type !== UPLOAD_TYPE) return { range };
  const size = length ? Number(length) - inputLengthOf(request) : undefined;
  return { range, upload: request, size };
}

const inputLengthOf = ({ headers }: IncomingMessage) => Number(headers[INPUT_LENGTH_HEADER] ?? 0);

/** Leaves the files in the request. Throws if the input is malformed. */
export async function uploadInputOf(request: IncomingMessage): Promise<object> {
  const length = inputLengthOf(request);
  if (!length) return JSON.parse(decodeURIComponent(String(request.headers[INPUT_HEADER] ?? '{}')));
  if (!(length <= LONGEST_INPUT)) throw new Error('The input is too long');
  const parts: Buffer[] = [];
  for (let missing = length; missing > 0; ) {
    // Only what has arrived: asking for more would wake this loop again at once, and let nothing arrive.
    const part: Buffer | null = request.read(Math.min(missing, request.readableLength));
    if (part) {
      parts.push(part);
      missing -= part.length;
    } else if (request.readableEnded || request.destroyed) throw new Error('The upload broke off');
    else await once(request, 'readable');
  }
  return JSON.parse(String(Buffer.concat(parts)));
}

export async function sendFile(
  file: FileAnswer,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const { status, headers, body } = file.open(request.headers.range);
  response.writeHead(status, {
    ...headers,
    'cache-control': 'no-store',
    'x-content-type-options': 'nosniff',
  });
  // Viewers routinely hang up in the middle of a file. A failed read cuts the connection, which the reader notices.
  await pipeline(body, response).catch(() => {});
}
