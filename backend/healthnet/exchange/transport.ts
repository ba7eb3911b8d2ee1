import { createHash } from 'node:crypto';
import type { HealthNetAddress } from './address.ts';

export interface ServerFile {
  name: string;
  size: number;
}

/** One connection to the CNS's file server, for one run. */
export interface HealthNetTransport {
  /** `beforeLastPiece` runs once all but the end has been handed over: whatever it throws keeps the end from leaving. */
  upload(name: string, bytes: Uint8Array, beforeLastPiece?: () => void): Promise<void>;
  /** The plain files of the directory. */
  list(): Promise<ServerFile[]>;
  download(name: string): Promise<Buffer>;
  close(): void;
}

export interface Login {
  address: HealthNetAddress;
  username: string;
  password: string;
  /** The fingerprint of the host key or certificate that the user has confirmed. */
  trustedKey: string | null;
}

export type ExchangeProblem =
  | 'notConfigured'
  | 'associationShared'
  | 'server'
  | 'unreachable'
  | 'credentials'
  /** The server shows a key that nobody has confirmed yet, or another one than before. */
  | 'keyUnknown'
  | 'keyChanged'
  | 'directory'
  /** The server didn't take a file. */
  | 'refused'
  /** The stored password is for another computer. */
  | 'passwordLost';

export class TransportError extends Error {
  constructor(
    readonly problem: ExchangeProblem,
    /** The fingerprint of the server's key. */
    readonly key?: string,
  ) {
    super(`healthnet:${problem}`);
    this.name = 'TransportError';
  }
}

/** As OpenSSH prints it. */
export const fingerprintOf = (key: Uint8Array): string =>
  `SHA256:${createHash('sha256').update(key).digest('base64').replace(/=+$/, '')}`;

export const untrusted = (key: string, trustedKey: string | null): TransportError =>
  new TransportError(trustedKey ? 'keyChanged' : 'keyUnknown', key);

export const TIMEOUT_MS = 30_000;
const PIECE = 64 * 1024;
const LAST_PIECE = 16;

/** The last piece is small, so that whatever breaks before it leaves a file that is visibly too short. */
export function* piecesOf(bytes: Uint8Array, beforeLastPiece?: () => void): Generator<Buffer> {
  const last = Math.max(0, bytes.length - LAST_PIECE);
  for (let start = 0; start < last; start += PIECE) {
    yield Buffer.from(bytes.subarray(start, Math.min(start + PIECE, last)));
  }
  beforeLastPiece?.();
  yield Buffer.from(bytes.subarray(last));
}
