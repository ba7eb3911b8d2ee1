import { heldDoctors, userDataFile } from '../core/installation.ts';
import type { RefusalCode } from '../core/refusal.ts';
import { databaseOf } from '../db/doctor-databases.ts';
import { filesBaseFolder, freeBytesIn, hasDocuments } from '../files/files.ts';
import type { ImportRequest } from './review/request.ts';
import { inGigabytes } from './staging/room.ts';

/** What stays free on each disk for everybody's work, beside the documents of the import. */
const RESERVE = 5 * 1024 ** 3;

interface ShortDisk {
  code: RefusalCode;
  /** In whole gigabytes. */
  detail: { disk: string; needed: number; free: number };
}

/** The disks without enough room for an import. One whose free room is unknown isn't held against it. */
export async function findShortDisks(
  { doctors, documentsDisk }: ImportRequest,
  documentBytes: number,
): Promise<ShortDisk[]> {
  const doctor = doctors.map((each) => each.doctor).find((each) => heldDoctors().includes(each));
  const isFixed = doctor !== undefined && hasDocuments({ db: databaseOf(doctor) });
  const ofDatabases = userDataFile();
  const ofDocuments =
    (!isFixed && documentsDisk) || (doctor === undefined ? ofDatabases : filesBaseFolder(doctor));
  const short: ShortDisk[] = [];
  for (const disk of new Set([ofDocuments, ofDatabases])) {
    const needed = RESERVE + (disk === ofDocuments ? documentBytes : 0);
    const free = await freeBytesIn(disk);
    const code = disk === ofDocuments ? 'import_disk_short' : 'import_databases_disk_short';
    if (free !== null && free < needed) short.push({ code, detail: { disk, ...inGigabytes(needed, free) } });
  }
  return short;
}
