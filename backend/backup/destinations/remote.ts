/*
 * Implements a backup space over HTTP requests to the remote service. Uploads, downloads and
 * listings go through one function that sorts out the status, so a missing item becomes null for a
 * reader and a refusal for an upload or a listing. Listings are read whole, up to a limit, and
 * checked before use.
 */
import { Readable } from 'node:stream';
import { z } from 'zod';
import { normalizeUuidHex } from '../../core/data/uuid.ts';
import { refuse } from '../../core/refusal.ts';
import { streamService } from '../../network/service-stream.ts';
import type { Payload } from '../payload.ts';
import type { BackupSpace, RemoteBackupEntry } from './space.ts';

const PAGE = 200;
const MAX_LISTING_BYTES = 64 * 2 ** 20;

/**
 * A bare array counts as a total of 0, which ends the paging after one request.
 */
const listing = z.union([
  z.array(z.unknown()).transform((items) => ({ items, total: 0 })),
  z.object({ items: z.array(z.unknown()), total: z.number().catch(0) }),
]);
/**
 * An entry without a string id is dropped. Other unusable fields fall back to a default, so one
 * odd value doesn't hide a backup.
 */
const entry = z.object({
  id: z.string(),
  createdAt: z.string().catch(''),
  size: z.number().catch(0),
  fileName: z.string().catch(''),
  machineHashPrefix: z.string().nullable().catch(null),
  machineUserName: z.string().nullable().catch(null),
});

/** A space at the remote backup service, which only ever gets enciphered bytes. */
export function remoteSpace(secretPublicKey: string, idleMs = 60_000): BackupSpace {
  // Encodes each part by itself, so the slash between folder and file stays: "a b/c" becomes
  // "a%20b/c".
  const backupPath = (id: string) =>
    `backups/${secretPublicKey}/${id.split('/').map(encodeURIComponent).join('/')}`;
  const documentPath = (uuid: string) => `documents/${secretPublicKey}/${uuid}`;

  /** Returns null for 404. */
  async function send(path: string, request: Partial<Parameters<typeof streamService>[1]> = {}) {
    const response = await streamService('remoteBackup', { path, idleMs, ...request });
    const { statusCode: status = 0 } = response;
    if (status >= 200 && status < 300) return response;
    // An unread body would keep the connection occupied.
    response.destroy();
    return status === 404 ? null : refuse('service_refused', { status });
  }

  async function put(path: string, { size, bytes }: Payload): Promise<void> {
    const body = bytes instanceof Readable ? bytes : Readable.from([bytes]);
    const response = await send(path, { method: 'PUT', headers: { 'content-length': String(size) }, body });
    // Nobody needs the answer's body, but it must be drained for the response to end.
    (response ?? refuse('service_refused', { status: 404 })).resume();
  }

  async function list(path: string) {
    const chunks: Buffer[] = [];
    let size = 0;
    for await (const chunk of (await send(path)) ?? refuse('service_refused', { status: 404 })) {
      size += chunk.length;
      // Counted while reading, so an endless answer can't fill the memory. Throwing out of the
      // loop also destroys the stream.
      if (size > MAX_LISTING_BYTES) refuse('server_outdated');
      chunks.push(chunk);
    }
    try {
      return listing.parse(JSON.parse(String(Buffer.concat(chunks))));
    } catch {
      return refuse('backups_list_invalid');
    }
  }

  return {
    async listBackups() {
      const entries: RemoteBackupEntry[] = [];
      for (let offset = 0; ; ) {
        const { items, total } = await list(`backups/${secretPublicKey}?limit=${PAGE}&offset=${offset}`);
        entries.push(...items.flatMap((item) => entry.safeParse(item).data ?? []));
        // Counts the dropped entries too, as the service does. With a total of 450 the offsets are
        // 0, 200 and 400, and 450 ends the loop. An empty page ends it as well, whatever the total
        // says.
        offset += items.length;
        if (!items.length || offset >= total)
          return entries.sort((a, b) => b.createdAt.localeCompare(a.createdAt));
      }
    },
    putBackup: (id, payload) => put(backupPath(id), payload),
    getBackup: (id) => send(backupPath(id)),
    removeBackup: async (id) => void (await send(backupPath(id), { method: 'DELETE' }))?.resume(),
    async listDocuments() {
      const { items } = await list(`documents/${secretPublicKey}?payload=0`);
      const sizes = new Map<string, number>();
      for (const item of items) {
        // Object() lets null or a plain number pass as an item without fields, which is then
        // skipped.
        const { uuid, fileUuid, size } = Object(item);
        const known = normalizeUuidHex(uuid ?? fileUuid);
        if (known && !sizes.has(known)) sizes.set(known, Number(size));
      }
      return sizes;
    },
    putDocument: (uuid, payload) => put(documentPath(uuid), payload),
    getDocument: (uuid, { isUrgent, signal } = {}) =>
      send(documentPath(uuid), { headers: { 'x-zuv-restore': isUrgent ? 'on-demand' : 'queue' }, signal }),
  };
}
