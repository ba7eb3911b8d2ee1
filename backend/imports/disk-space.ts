import type { DoctorCode } from '../core/data/doctor-code.ts';
import { heldDoctors, userDataFile } from '../core/data/installation.ts';
import type { RefusalCode } from '../core/refusal.ts';
import { databaseOf } from '../db/doctor-databases.ts';
import { filesBaseFolder, freeBytesIn, hasDocuments } from '../files/files.ts';
import { inGigabytes } from './staging/room.ts';

/** What stays free on each disk for everybody's work, beside the documents of the import. */
const RESERVE = 5 * 1024 ** 3;

interface ShortDisk {
  code: RefusalCode;
  /** In whole gigabytes. */
  detail: { disk: string; needed: number; free: number };
}

/**
 * The disks without enough room for an import. One whose free room is unknown isn't held against it. `documentBytes` says
 * what each doctor's documents take.
 */
export async function findShortDisks(
  { doctors, documentsDisk }: { doctors: readonly { doctor: DoctorCode }[]; documentsDisk: string | null },
  documentBytes: readonly number[],
): Promise<ShortDisk[]> {
  const ofDocuments = new Map<string, number>();
  for (const [index, { doctor }] of doctors.entries()) {
    const disk = documentsDiskOf(doctor, documentsDisk);
    ofDocuments.set(disk, (ofDocuments.get(disk) ?? 0) + documentBytes[index]!);
  }
  const short: ShortDisk[] = [];
  for (const disk of new Set([...ofDocuments.keys(), userDataFile()])) {
    const needed = RESERVE + (ofDocuments.get(disk) ?? 0);
    const free = await freeBytesIn(disk);
    const code = ofDocuments.has(disk) ? 'import_disk_short' : 'import_databases_disk_short';
    if (free !== null && free < needed) short.push({ code, detail: { disk, ...inGigabytes(needed, free) } });
  }
  return short;
}

/** The chosen disk is for doctors without any documents, who may only be created. */
function documentsDiskOf(doctor: DoctorCode, chosen: string | null): string {
  const isHere = heldDoctors().includes(doctor);
  if (chosen && !(isHere && hasDocuments({ db: databaseOf(doctor) }))) return chosen;
  return isHere ? filesBaseFolder(doctor) : userDataFile();
}
