import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { dbswinImagesAmong, filesOfDbswinImage } from '../dental/dbswin-image.ts';
import { dbswinPlace, dbswinSister, keyOfPath } from '../inbox/keys.ts';
import type { ImagingFolder } from './settings.ts';

/** An image with the files that belong to it. */
export interface FoundImage {
  key: string;
  paths: string[];
  /** Tells a DBSWIN image apart from the one of the same number in the other folder. */
  place: string;
  sister?: string | null;
  /** The program exports all patients' images under one name, each over the last one. */
  isReplaced?: boolean;
}

type Listing = { names: string[]; folders: string[] };

async function list(folder: string): Promise<Listing> {
  const entries = await readdir(folder, { withFileTypes: true });
  const namesOf = (isWanted: (entry: (typeof entries)[number]) => boolean) =>
    entries.filter(isWanted).map(({ name }) => name);
  return { names: namesOf((entry) => entry.isFile()), folders: namesOf((entry) => entry.isDirectory()) };
}

/** DBSWIN keeps its images in the folder or directly below it, Sidexis anywhere below. */
export async function findImages({ type, path }: ImagingFolder, depth = 0): Promise<FoundImage[]> {
  const { names, folders } = await list(path);
  const here = type === 'dbswin' ? dbswinImagesIn(path, names) : sidexisImagesIn(path, names, depth === 0);
  if (type === 'dbswin' && depth === 1) return here;
  const below: FoundImage[] = [];
  for (const name of folders)
    below.push(...(await findImages({ type, path: join(path, name) } as ImagingFolder, depth + 1)));
  return [...here, ...below];
}

const dbswinImagesIn = (folder: string, names: string[]): FoundImage[] =>
  dbswinImagesAmong(names).map((name) => ({
    key: keyOfPath('dbswin', name),
    place: dbswinPlace(join(folder, name)),
    sister: dbswinSister(join(folder, name)),
    paths: filesOfDbswinImage(name, names).map((file) => join(folder, file)),
  }));

/** The data of an exam in three dimensions lie beside its picture. */
function sidexisImagesIn(folder: string, names: string[], isReplaced: boolean): FoundImage[] {
  const data = names.filter((name) => /^(properties\.xml|b_.*\.bin)$/i.test(name));
  return names
    .filter((name) => /\.tif$/i.test(name))
    .map((name) => {
      const key = keyOfPath('sidexis', join(folder, name));
      return { key, place: key, paths: [name, ...data].map((file) => join(folder, file)), isReplaced };
    });
}
