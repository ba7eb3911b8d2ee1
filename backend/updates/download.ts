/*
 * Fetches a release as a stream and checks it on the way to the disk, so the package is never held
 * in memory as a whole. Each chunk is counted, hashed and reported before it is written. Size and
 * checksum are settled once the file is complete, and after a failure in this phase no partial
 * file remains.
 */
import { createHash } from 'node:crypto';
import { createWriteStream, rmSync, type WriteStream } from 'node:fs';
import { dirname } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { closed } from '../core/files/files.ts';
import { freeBytesAt } from '../core/files/free-space.ts';
import { streamService } from '../network/service-stream.ts';
import { feedPath, type Release, UpdateError } from './release.ts';

const SILENCE_MS = 60_000;
/** An unpacked package takes about three times the room of its ZIP, which lies beside it meanwhile. */
const ROOM = 5;

/** Downloads a release and checks it against the signed list. `onProgress` gets per cent. */
export async function download(
  release: Release,
  file: string,
  onProgress: (progress: number) => void,
  signal: AbortSignal,
): Promise<void> {
  // A ZIP of 100 MB needs 500 MB free: itself, about 300 MB unpacked, and some to spare.
  if (freeBytesAt(dirname(file)) < ROOM * release.size)
    throw new UpdateError('disk_full', 'there is no room for the update');
  const answer = await streamService('fileHost', {
    path: feedPath() + release.file,
    idleMs: SILENCE_MS,
    signal,
  });
  const hash = createHash('sha512');
  let received = 0;
  async function* checked(chunks: AsyncIterable<Buffer>) {
    for await (const chunk of chunks) {
      received += chunk.length;
      // Stops an overlong answer at the first chunk beyond the published size, before that chunk
      // is written.
      if (received > release.size) throw wrongSize(release);
      hash.update(chunk);
      onProgress(Math.floor((100 * received) / release.size));
      yield chunk;
    }
  }
  let target: WriteStream | undefined;
  try {
    if (answer.statusCode !== 200)
      throw new UpdateError('download', `the file host answers ${answer.statusCode} for ${release.file}`);
    target = createWriteStream(file, { mode: 0o600 });
    await pipeline(answer, checked, target, { signal });
    // Too much was caught above, so this finds an answer that ended early.
    if (received !== release.size) throw wrongSize(release);
    if (hash.digest('hex') !== release.sha512.toLowerCase())
      throw new UpdateError('checksum', `${release.file} is not the published file`);
  } catch (error) {
    // With a wrong status the pipeline never ran, so nothing else would end the answer. `target`
    // is then still undefined.
    answer.destroy();
    await closed(target);
    rmSync(file, { force: true });
    throw error;
  }
}

const wrongSize = ({ file }: Release) => new UpdateError('size', `${file} does not have its published size`);
