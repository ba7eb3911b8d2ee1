/*
 * Copies the folder rows once kept per doctor into this computer's own setting. On a client they
 * come from the doctor's JSON files, otherwise from his database, and rowOf brings both to the
 * shape that imagingFolder accepts. The setting's moved list tells whose rows were taken; a doctor
 * whose reading fails is left out of it and tried again at the next call.
 */
import { readdirSync } from 'node:fs';
import { isDay, localDay } from '#shared/dates.ts';
import { asObject } from '#shared/json.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { getIsClient, userDataFile } from '../../core/data/installation.ts';
import { readJson } from '../../core/files/files.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { getImagingFolders, type ImagingFolder, imagingFolder, setImagingFolders } from './settings.ts';

const logged = new Set<DoctorCode>();

/** Earlier versions kept the watched folders with each doctor. Takes them over, once per doctor. */
export function moveImagingFoldersToThisComputer(doctors: readonly DoctorCode[]): void {
  for (const doctor of doctors) {
    // Read anew for each doctor, since the turn before may have written both lists.
    const { rows, moved } = getImagingFolders();
    if (moved.includes(doctor)) continue;
    try {
      const older = getIsClient() ? readClientFiles(doctor) : readDatabase(doctor);
      // An empty result isn't noted in moved, so such a doctor is read again at the next call.
      if (older.length) setImagingFolders({ rows: [...rows, ...older], moved: [...moved, doctor] });
    } catch (error) {
      if (!logged.has(doctor)) console.error(`[external-scan] old folders of ${doctor} not moved yet`, error);
      logged.add(doctor);
    }
  }
}

interface OlderRow {
  type?: unknown;
  path?: unknown;
  start_from?: unknown;
  is_active?: unknown;
}

/** The same table holds the folders of the laboratories, which are left out. */
function readDatabase(doctor: DoctorCode): ImagingFolder[] {
  const db = databaseOf(doctor);
  // Compares the start of the path with substr, because LIKE would take % and _ in a folder's name
  // as wildcards.
  const newestIn = (path: string) =>
    db.value<string>`SELECT max(substr(created_at, 1, 10)) FROM files
      WHERE source_path IS NOT NULL AND substr(source_path, 1, length(${path})) = ${path}`;
  // A row without a path asks for no newest day: a prefix of length 0 would match every
  // source_path.
  return db.all<OlderRow>`SELECT type, path, start_from, is_active FROM regibox
    WHERE type IN ('dbswin', 'sidexis') ORDER BY id`.flatMap((row) =>
    rowOf(doctor, row, typeof row.path === 'string' && row.path ? newestIn(row.path) : undefined),
  );
}

/** On a client they were in one of the doctor's small files, which only its content tells apart. */
function readClientFiles(doctor: DoctorCode): ImagingFolder[] {
  const names = readdirSync(userDataFile('doctors', doctor)).filter((name) => name.endsWith('.json'));
  return names.flatMap((name) => {
    const { directories } = asObject(readJson(userDataFile('doctors', doctor, name)));
    return Array.isArray(directories) ? directories.flatMap((row) => rowOf(doctor, asObject(row))) : [];
  });
}

function rowOf(
  doctor: DoctorCode,
  { type, path, start_from: from, is_active: isActive }: OlderRow,
  newest?: string,
): ImagingFolder | [] {
  // The first valid day wins: a start_from of NULL with a newest file of 2026-05-06 gives
  // 2026-05-06, and with no file either it is today.
  const day = [String(from ?? '').slice(0, 10), newest ?? ''].find(isDay) ?? localDay();
  const row = { doctor, type, path: path ?? '', startFrom: day, active: isActive === 1 };
  return type ? (imagingFolder.safeParse(row).data ?? []) : [];
}
