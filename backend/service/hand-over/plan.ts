/*
 * Lists the places that belong to each held doctor: the database, and the folder of a documents
 * disk where one is configured.
 */
import { z } from 'zod';
import { readJson } from '../../core/files.ts';
import { getDbPath, getDoctorName, heldDoctors, userDataFile } from '../../core/installation.ts';
import type { PathChange } from './path-changes.ts';
import type { FolderToProve } from './record.ts';

/** What the service must reach, and which stored paths have another name for it. */
export function planHandOver(): { folders: FolderToProve[]; paths: PathChange[] } {
  const folders = heldDoctors().flatMap((doctor): FolderToProve[] => {
    const name = getDoctorName(doctor) ?? doctor;
    // Content that doesn't fit the schema gives undefined instead of an error, so that doctor is
    // listed with the database alone.
    const disk = documentsDisk.safeParse(
      readJson(userDataFile('doctors', doctor, 'documentsDisk.json')),
    ).data;
    return [
      { doctor: name, path: getDbPath(doctor), disk: null, isWritten: true },
      ...(disk ? [{ doctor: name, path: disk.folder, disk: disk.diskId, isWritten: true }] : []),
    ];
  });
  return { folders, paths: [] };
}

const documentsDisk = z.object({ folder: z.string(), diskId: z.string() });
