/*
 * Writes the entries of an archive to disk one after another and reports after each one written.
 * The archive is closed even if an entry fails, but what was already written stays in the folder.
 */
import { createWriteStream } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { openZip } from '../readers/zip.ts';
import { requireRoom } from './room.ts';

/** Unpacks an export that was chosen as one ZIP file. No entry gets out of the folder, whatever its name says. */
export async function unpackExport(path: string, folder: string, report: () => void): Promise<void> {
  const { entries, close } = await openZip(path);
  try {
    await mkdir(folder, { recursive: true });
    requireRoom(
      folder,
      entries.reduce((sum, { size }) => sum + size, 0),
    );
    for (const entry of entries) {
      const parts = entry.name.split(/[\\/]/).map((part) => part.replace(/[<>:"|?*\0]/g, '_'));
      // Empty parts and parts made only of dots fall away: "../a//b.xml" ends up as a/b.xml inside
      // the folder.
      const safe = parts.filter((part) => !/^\.*$/.test(part));
      if (!safe.length || safe[0] === '__MACOSX') continue;
      const target = join(folder, ...safe);
      await mkdir(dirname(target), { recursive: true });
      await pipeline(await entry.open(), createWriteStream(target, { mode: 0o600 }));
      report();
    }
  } finally {
    close();
  }
}
