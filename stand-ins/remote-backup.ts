/*
 * Keeps payloads in a map from path to bytes, and answers uploads, downloads, deletions and
 * listings from it. A path is a family, a space of 64 hex digits and, for a single payload, a
 * name; without a name it lists the space.
 */
import { type Handler, json } from './harness.ts';

export type StoredPayloads = Map<string, { bytes: Buffer; createdAt: string }>;

/** The remote backup service. It refuses anything that doesn't look enciphered. Tests may alter `stored`, by path. */
export function remoteBackup(stored: StoredPayloads = new Map()): Handler {
  return ({ method, url, body }) => {
    const path = decodeURIComponent(url.pathname);
    const [, family, name] = /^\/(backups|documents)\/[\da-f]{64}(?:\/(.+))?$/.exec(path) ?? [];
    if (!family) return undefined;
    if (name && method === 'PUT') {
      // After the 8 bytes of the mark, the length must be a multiple of 16: 40 bytes pass (8 +
      // 32), 48 don't.
      const isPayload = body.toString('latin1', 0, 8) === 'ZUVBKP01' && body.length % 16 === 8;
      if (!isPayload || body.includes('SQLite format') || body.includes('%PDF-1.')) return { status: 400 };
      stored.set(path, { bytes: body, createdAt: new Date().toISOString() });
      return json({});
    }
    if (name && method === 'DELETE') return stored.delete(path) ? json({}) : undefined;
    if (name) return stored.has(path) ? { body: stored.get(path)!.bytes } : undefined;

    // A map keeps the order of insertion, so this gives the newest first. Storing a path again
    // keeps its old place.
    const inSpace = [...stored]
      .filter(([each]) => each.startsWith(`${path}/`))
      .map(([each, { bytes, createdAt }]) => ({
        id: each.slice(path.length + 1),
        size: bytes.length,
        createdAt,
      }))
      .reverse();
    if (family === 'documents') return json(inSpace.map(({ id, size }) => ({ uuid: id, size })));
    const offset = Number(url.searchParams.get('offset'));
    const items = inSpace.slice(offset, offset + Number(url.searchParams.get('limit'))).map((entry) => {
      // "ab12-desk/a.bin" gives "ab12", "desk" and "a.bin".
      const [, machineHashPrefix, machineUserName, fileName] = /^(\w+)-(.*)\/(.*)$/.exec(entry.id) ?? [];
      return { ...entry, fileName, machineHashPrefix, machineUserName };
    });
    return json({ items, total: inSpace.length });
  };
}
