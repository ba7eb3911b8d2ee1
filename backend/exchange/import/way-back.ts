import {
  type CheckedCopy,
  listCheckedCopies,
  makeCheckedCopy,
  removeCheckedCopy,
  stageCheckedCopy,
} from '../../backup/backup.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { type DoctorData, sql } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import { databaseOf } from '../../db/doctor-databases.ts';

/** Copies of the doctor's own database, to which he can go back, and of colleagues' databases. */
type Purpose = 'exchange' | 'colleague-exchange';
const KEPT_COPIES = 3;

export async function copyBeforeImport(doctor: DoctorCode, purpose: Purpose): Promise<CheckedCopy> {
  const copy = await makeCheckedCopy(doctor, purpose);
  const all = (await listCheckedCopies(doctor, purpose)).map(({ id }) => id);
  // Attempts that fail don't push out the copies to which the doctor can go back.
  const earlier = await listEarlierImports({ doctor, db: databaseOf(doctor) });
  const ofImports = earlier.map(({ copy }) => copy);
  const kept = new Set([...all.slice(0, KEPT_COPIES), ...ofImports.slice(0, KEPT_COPIES - 1)]);
  for (const id of all) if (!kept.has(id)) removeCheckedCopy(doctor, id);
  return copy;
}

interface EarlierImport {
  id: number;
  createdAt: string;
  fileName: string;
  copy: string;
}

/** The imports whose copy from before is still here, the newest first. */
export async function listEarlierImports({ db, doctor }: DoctorData): Promise<EarlierImport[]> {
  const copies = await listCheckedCopies(doctor, 'exchange');
  return db.all`
    SELECT id, created_at AS createdAt, file_name AS fileName, counts ->> 'copy' AS copy FROM exchange_log
    WHERE direction = 'import' AND counts ->> 'copy' IN ${sql.list(copies.map(({ id }) => id))}
    ORDER BY id DESC`;
}

/** The next start brings back the database from before the import. Colleagues keep what it wrote for them. */
export async function goBackBefore(own: DoctorData, importId: number): Promise<void> {
  const earlier = await listEarlierImports(own);
  const { copy } = earlier.find(({ id }) => id === importId) ?? refuse('not_found');
  const copies = await listCheckedCopies(own.doctor, 'exchange');
  await stageCheckedCopy(copies.find(({ id }) => id === copy)!);
}
