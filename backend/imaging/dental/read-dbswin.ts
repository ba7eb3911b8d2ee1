/*
 * Turns a folder of images into arrivals, skipping images whose key is already known. The manifest
 * gives the group's key and the original paths, from which the key of an image is settled before
 * its content is read. readDbswinArrival then reads one image and builds its document; an error
 * thrown there becomes a problem entry, and the loop goes on.
 */
import { basename } from 'node:path';
import { reportAlive } from '../../core/processes/process.ts';
import type { Arrival, GroupContent } from '../inbox/arrival.ts';
import { dbswinPlace } from '../inbox/keys.ts';
import { readManifest } from '../inbox/manifest.ts';
import { convertDbswinImageToDicom } from './dbswin-dicom.ts';
import { listDbswinImages, readDbswinImage, stemOf } from './dbswin-image.ts';

/** Makes a DICOM document of each DBSWIN image. */
export async function readDbswinGroup(folder: string, known: ReadonlySet<string>): Promise<GroupContent> {
  const { groupKey, originalPaths } = readManifest(folder);
  const content: GroupContent = { arrivals: [], problems: [] };
  for (const path of listDbswinImages(folder)) {
    const file = basename(path);
    // Split at both slashes, because basename on a POSIX system leaves a Windows path whole.
    const sourcePath = originalPaths.find((original) => original.split(/[\\/]/).at(-1) === file);
    const isSecond = sourcePath !== undefined && groupKey === dbswinPlace(sourcePath);
    // An image whose original path yields the group's key takes that key in place of its stem.
    const key = isSecond ? groupKey : stemOf(path);
    if (known.has(key)) continue;
    reportAlive();
    try {
      content.arrivals.push({ ...readDbswinArrival(path, key), sourcePath });
    } catch (error) {
      content.problems.push({ name: file, reason: (error as Error).message });
    }
  }
  return content;
}

/** An image as the document that it becomes. Its key is its number, unless another image has that. */
export function readDbswinArrival(path: string, key = stemOf(path)): Arrival {
  // The key overrides vorgNr, so the converter gets the same value that stands in keys.
  const image = { ...readDbswinImage(path), vorgNr: key };
  const { value, birthDate, takenAt, isXray } = image;
  const kind = isXray ? 'Radiographie' : 'Photo intra-orale';
  return {
    keys: [key],
    name: `${[kind, takenAt?.slice(0, 10)].filter(Boolean).join(' — ')}.dcm`,
    person: { surname: value('PatNName'), name: value('PatVName'), birthDateIso: birthDate },
    takenAt,
    sourcePath: path,
    content: convertDbswinImageToDicom(image),
  };
}
