import { createHash } from 'node:crypto';
import { createWriteStream, mkdirSync, renameSync, rmSync, type WriteStream } from 'node:fs';
import { dirname } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { z } from 'zod';
import { parseJson } from '#shared/json.ts';
import { closed } from '../../core/files/files.ts';
import { refuse } from '../../core/refusal.ts';
import { callService, serviceAddress, textOf } from '../../network/services.ts';

/** The version that runs unless the doctor chooses another. */
export const DEFAULT_VERSION = '1.0.0';

/** A version becomes part of paths and of a command line. */
export const isVersion = (text: string): boolean => /^\d+(\.\d+){1,3}(-[a-z\d]+)?$/i.test(text);

const descriptor = z.object({
  version: z.string(),
  sha256: z.string().regex(/^[\da-f]{64}$/),
  size: z.int().positive(),
});

/** One published build of the eConnector. `path` is that of its file on the download host. */
export type Release = z.output<typeof descriptor> & { path: string };

/** Reads `CHANNEL/VERSION.json`, and checks that the file `CHANNEL/VERSION` beside it is complete. */
export async function findRelease(channel: string, version: string): Promise<Release> {
  const path = `${channel}/${version}`;
  const response = await callService('econnectorDownloads', { path: `${path}.json` });
  const found = response.status === 404 ? undefined : descriptor.safeParse(parseJson(textOf(response))).data;
  if (found?.version !== version) refuse('econnector_version_not_found', { version });
  const { ok, headers } = await callService('econnectorDownloads', { path, method: 'HEAD' });
  if (!ok || Number(headers['content-length']) !== found.size)
    refuse('econnector_version_not_found', { version });
  return { ...found, path };
}

export interface Progress {
  progress(part: number | null, step?: string): void;
  signal: AbortSignal;
}

/** The file appears under its name only once it matches the published digest. */
export async function download(
  release: Release,
  file: string,
  { progress, signal }: Progress,
): Promise<void> {
  const partial = `${file}.${crypto.randomUUID()}.part`;
  const hash = createHash('sha256');
  let received = 0;
  async function* counted(chunks: AsyncIterable<Uint8Array>) {
    for await (const chunk of chunks) {
      received += chunk.length;
      if (received > release.size) return;
      hash.update(chunk);
      progress(received / release.size, 'download');
      yield chunk;
    }
  }
  mkdirSync(dirname(file), { recursive: true });
  let target: WriteStream | undefined;
  try {
    // An image is too large for `callService`, which holds its response in memory.
    await fetch(new URL(release.path, serviceAddress('econnectorDownloads')), { signal })
      .then(({ body }) => {
        target = createWriteStream(partial, { mode: 0o700 });
        return pipeline(counted(body!), target);
      })
      .catch(() => refuse(signal.aborted ? 'cancelled' : 'econnector_download_failed'));
    if (hash.digest('hex') !== release.sha256) refuse('econnector_download_damaged');
    renameSync(partial, file);
  } finally {
    await closed(target);
    rmSync(partial, { force: true });
  }
}
