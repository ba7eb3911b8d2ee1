/*
 * Runs in a process of its own and serves two tasks: `scan` lists the DBSWIN images of a folder
 * with their patients, and `read` converts one. A scan reads each image in full, so files that
 * can't be converted show up in `unreadable` before an import begins.
 */
import { createHash } from 'node:crypto';
import { readdirSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { reportAlive, serveProcess } from '../../core/processes/process.ts';
import { listDbswinImages, readDbswinImage } from './dbswin-image.ts';
import { readDbswinArrival } from './read-dbswin.ts';

/** An image with what DBSWIN knows of its patient. */
export interface DbswinItem {
  vorgNr: string;
  path: string;
  surname: string;
  name: string;
  birthDate: string | null;
  patientGuid: string;
  cardNumber: string;
  takenAt: string | null;
  bytes: number;
  /** The same for a copy of the file. */
  digest: string;
}

export interface DbswinFolder {
  /**
   * Only the folders in which images were found, each once.
   */
  folders: string[];
  items: DbswinItem[];
  unreadable: { file: string; reason: string }[];
}

/** The images of a folder, and of those directly below it. */
function scan(folder: string, { report }: { report(images: number): void }): DbswinFolder {
  const below = readdirSync(folder, { withFileTypes: true }).filter((entry) => entry.isDirectory());
  const paths = [folder, ...below.map(({ name }) => join(folder, name))].flatMap(listDbswinImages).sort();
  const found: DbswinFolder = { folders: [...new Set(paths.map(dirname))], items: [], unreadable: [] };
  for (const [index, path] of paths.entries()) {
    // The parent's limit is on silence, so a sign of life before each image lets a long scan go
    // on.
    reportAlive();
    // What is reported is the share done, from 0 to below 1: image 50 of 200 gives 0.25.
    if (index % 50 === 0) report(index / paths.length);
    // One bad image is noted with its reason, and the scan goes on.
    try {
      const { vorgNr, file, value, birthDate, takenAt } = readDbswinImage(path);
      found.items.push({
        ...{ vorgNr, path, birthDate, takenAt },
        surname: value('PatNName'),
        name: value('PatVName'),
        patientGuid: value('PatPNR'),
        cardNumber: value('PatKNR'),
        bytes: statSync(path).size,
        digest: createHash('sha1').update(file).digest('base64url'),
      });
    } catch (error) {
      found.unreadable.push({ file: basename(path), reason: (error as Error).message });
    }
  }
  return found;
}

export const dbswinTasks = serveProcess({ scan, read: readDbswinArrival });
