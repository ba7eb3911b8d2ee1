/*
 * Works out what a hand-over to the service involves, and writes nothing itself. The stored
 * settings are read first, and the paths found in them go together with the database paths to one
 * translator, which must exist before anything else is built. That translator then serves both
 * results: settings files with their text before and after, and the folders to prove, already
 * under their translated paths. Settings that don't fit the schemas add no folder instead of
 * stopping the plan.
 */
import { z } from 'zod';
import { DoctorCode } from '../../core/data/doctor-code.ts';
import { getDbPath, getDoctorName, heldDoctors, userDataFile } from '../../core/data/installation.ts';
import { readJson } from '../../core/files/files.ts';
import { hasDriveLetter, pathTranslatorFor } from '../../core/files/logon-drives.ts';
import { type PathPlace, pathStringsAt, rewriteAtPlaces } from '../../core/files/path-places.ts';
import type { PathChange } from './path-changes.ts';
import type { FolderToProve } from './record.ts';

/** The settings files that hold paths of this computer. */
const files: Record<string, PathPlace[]> = {
  'dataFolder.json': [['dataFolder']],
  'regibox.json': [
    ['regibox', 'path'],
    ['regibox', 'rows', '*', 'path'],
  ],
  'imagingFolders.json': [['imagingFolders', 'rows', '*', 'path']],
};
/**
 * Relative to a doctor's own folder: for a held doctor 90000001 the plan reads
 * doctors/90000001/documentsDisk.json.
 */
const ofDoctor: Record<string, PathPlace[]> = { 'documentsDisk.json': [['folder']] };

export class UntranslatedPathsError extends Error {
  readonly path: string;

  constructor(paths: readonly string[]) {
    const path = paths.filter(hasDriveLetter).join(', ');
    super(`The drive letters of this logon of Windows were not read: ${path}`);
    this.path = path;
  }
}

/** What the service must reach, and the stored paths that have another name for it. */
export async function planHandOver(): Promise<{ folders: FolderToProve[]; paths: PathChange[] }> {
  const doctors = heldDoctors();
  const places = Object.entries(files).concat(
    doctors.flatMap((doctor) =>
      Object.entries(ofDoctor).map(([name, at]): [string, PathPlace[]] => [`doctors/${doctor}/${name}`, at]),
    ),
  );
  const stored = places.map(([file, at]) => ({ file, at, original: readJson(userDataFile(file)) }));
  const databases = doctors.map((doctor) => ({ doctor, path: getDbPath(doctor) }));
  const all = stored.flatMap(({ original, at }) => pathStringsAt(original, at));
  // Database paths are translated for the folder list only. No settings file among the places
  // holds them, so they never become a path change.
  const translator = await pathTranslatorFor([...all, ...databases.map(({ path }) => path)]);
  if (!translator) throw new UntranslatedPathsError(all);

  const through = (path: string) => translator.through(path);
  const paths = stored.flatMap(({ file, at, original }) => {
    const translated = rewriteAtPlaces(original, at, through);
    // Compares identity, not content: this relies on getting the same object back when no path
    // changed. A fresh copy would list the file as a change.
    return translated === original ? [] : { file, original, translated };
  });
  const folders: FolderToProve[] = [
    ...databases.map(({ doctor, path }) => ({ ...proof(path, doctor), isWritten: true })),
    ...doctors.flatMap((doctor) => {
      const disk = documentsDisk.safeParse(
        readJson(userDataFile('doctors', doctor, 'documentsDisk.json')),
      ).data;
      // The spread comes first, so the disk's mark and isWritten replace the defaults null and
      // false of proof.
      return disk ? { ...proof(disk.folder, doctor), disk: disk.diskId, isWritten: true } : [];
    }),
    ...collectedFolders().map(({ path, doctor }) => proof(path, doctor)),
  ].map((folder) => ({ ...folder, path: through(folder.path) }));
  return { folders, paths };
}

const proof = (path: string, doctor: string): FolderToProve => ({
  // Only Regibox delivers the results of several doctors into one folder.
  owner: doctor ? (getDoctorName(DoctorCode.from(doctor)) ?? doctor) : 'Regibox',
  path,
  disk: null,
  isWritten: false,
});

const documentsDisk = z.object({ folder: z.string(), diskId: z.string() });

/**
 * The fallback covers the whole array: one row without a boolean "active" empties the list, yet
 * regibox.path is still read.
 */
const rows = z.array(z.object({ doctor: z.string(), path: z.string(), active: z.boolean() })).catch([]);
const labs = z.object({ regibox: z.object({ enabled: z.boolean(), path: z.string().catch(''), rows }) });
const images = z.object({ imagingFolders: z.object({ rows }) });

/** Where laboratories and imaging programs deliver. */
function collectedFolders(): { doctor: string; path: string }[] {
  const { regibox } = labs.safeParse(readJson(userDataFile('regibox.json'))).data ?? {};
  const { imagingFolders } = images.safeParse(readJson(userDataFile('imagingFolders.json'))).data ?? {};
  // Regibox's rows count only while Regibox is enabled; imaging rows have no such switch. With
  // Regibox enabled, an empty main path and two rows with paths, one of them inactive, a single
  // Regibox folder remains.
  const active = [...(regibox?.enabled ? regibox.rows : []), ...(imagingFolders?.rows ?? [])];
  return [
    ...(regibox?.enabled ? [{ doctor: '', path: regibox.path }] : []),
    ...active.filter((row) => row.active),
  ].filter(({ path }) => path);
}
