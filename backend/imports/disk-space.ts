import { heldDoctors, userDataFile } from '../core/installation.ts';
import type { RefusalCode } from '../core/refusal.ts';
import { databaseOf } from '../db/doctor-databases.ts';
import { hasDocuments, listDocumentsDisks } from '../files/files.ts';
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
  const doctor = doctors.map((each) => each.doctor).find((each) => heldDoctors().includes(each)) ?? null;
  const disks = await listDocumentsDisks(doctor);
  const isFixed = doctor !== null && hasDocuments({ db: databaseOf(doctor) });
  const documents = (!isFixed && documentsDisk) || disks.find(({ isCurrent }) => isCurrent)?.folder;
  return disks.flatMap(({ folder, freeBytes }) => {
    const isOfDocuments = folder === documents;
    const needed = RESERVE + (isOfDocuments ? documentBytes : 0);
    const isUsed = isOfDocuments || folder === userDataFile();
    if (!isUsed || freeBytes === null || freeBytes >= needed) return [];
    const code = isOfDocuments ? 'import_disk_short' : 'import_databases_disk_short';
    return { code, detail: { disk: folder, ...inGigabytes(needed, freeBytes) } };
  });
}
