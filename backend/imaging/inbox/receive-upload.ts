import { mkdirSync, rmSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { userDataFile } from '../../core/data/installation.ts';
import { refuse } from '../../core/refusal.ts';
import type { ImageSource } from './arrival.ts';
import { hasGroup, takeGroup } from './inbox.ts';
import { type Manifest, writeManifest } from './manifest.ts';

export interface UploadedGroup extends Manifest {
  source: ImageSource;
  files: { name: string; size: number }[];
}

const UPLOADS = 'imaging-uploads';

/** Their senders know that they failed, and send them again. */
export const removeCutUploads = (): void => rmSync(userDataFile(UPLOADS), { recursive: true, force: true });

/** Takes a group that a folder watcher sends. One that waits already is answered as if it had been taken. */
export async function receiveGroup(
  doctor: DoctorCode,
  { source, files, groupKey, originalPaths }: UploadedGroup,
  upload: Readable,
): Promise<void> {
  const name = folderNameOf(groupKey);
  if (hasGroup(doctor, { source, name })) return;
  const folder = userDataFile(UPLOADS, doctor, source, name);
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder, { recursive: true });
  try {
    await writeFiles(folder, files, upload);
    writeManifest(folder, { groupKey, originalPaths });
    // A repetition may have overtaken this upload.
    if (!hasGroup(doctor, { source, name })) takeGroup(doctor, { source, name }, folder);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** A name that every file system takes, and that tells the key apart. */
function folderNameOf(groupKey: string): string {
  const name = `key-${encodeURIComponent(groupKey).replace(/[.*'()!~]/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`)}`;
  return name.length <= 200
    ? name
    : refuse('invalid_input', { field: 'groupKey', message: 'invalid group key' });
}

/** The upload holds the files one after the other. */
async function writeFiles(folder: string, files: UploadedGroup['files'], upload: Readable): Promise<void> {
  const chunks = upload[Symbol.asyncIterator]() as AsyncIterator<Buffer, undefined>;
  let rest: Buffer = Buffer.alloc(0);
  for (const { name, size } of files) {
    const base = name.split(/[\\/]/).at(-1) ?? '';
    if (!/[^.]/.test(base)) refuse('invalid_input', { field: 'fileNames', message: 'A file has no name' });
    const file = await open(join(folder, base), 'w', 0o600);
    try {
      for (let left = size; left > 0; ) {
        if (!rest.length) rest = (await chunks.next()).value ?? refuse('cancelled');
        const part = rest.subarray(0, left);
        await file.appendFile(part);
        rest = rest.subarray(part.length);
        left -= part.length;
      }
      await file.sync();
    } finally {
      await file.close();
    }
  }
}
