/*
 * Copies stored files with their rows and notices from one doctor's database to another's. The
 * sources are resolved first, `storeDocument` takes in their bytes, and the caller's `place` then
 * decides which copies get a row, and under which parent and patient.
 */
import { createReadStream } from 'node:fs';
import { Readable } from 'node:stream';
import { runHooks } from '../core/data/hooks.ts';
import { type Columns, type Database, type DoctorData, insert } from '../core/database.ts';
import { announce } from '../core/events.ts';
import { refuse } from '../core/refusal.ts';
import { announceFiles, type FileRow, getFileData } from './file-rows.ts';
import { storeDocument } from './store-document.ts';
import { resolveStoredFile } from './stored-bytes.ts';

/** Columns that mean something only in the database that the row comes from. */
const ownColumns = [
  'id',
  'uuid',
  'parent_id',
  'patient_id',
  'patient_uuid',
  'source_path',
  'batch_id',
  'backend_file_id',
  'uploaded_at',
  'regibox_backup_id',
];

/**
 * Copies documents to a colleague. `place` is the transaction there: it inserts each row by `insertCopy`, and whatever
 * goes with the documents. Copies that it doesn't insert are removed again.
 */
export async function copyDocuments<Result>(
  from: DoctorData,
  to: DoctorData,
  fileIds: readonly number[],
  place: (insertCopy: (fileId: number, owner: CopyOwner) => number) => Result,
): Promise<Result> {
  // An id without a row is dropped here and is refused only when `place` asks for it.
  const rows = fileIds.flatMap((id) => getFileData(from.db, id) ?? []);
  // One file that can't be resolved stops the whole copy before anything is stored.
  const sources = await Promise.all(
    rows.map(async (row) => ({
      name: row.name ?? '',
      type: row.type ?? undefined,
      bytes: Readable.from(
        readLater((await resolveStoredFile(from.doctor, row)) ?? refuse('Stored file is not available')),
        { objectMode: false },
      ),
    })),
  );
  const [first, ...rest] = sources;
  // Without documents `place` still runs in a transaction, so whatever else it inserts is kept, as
  // long as it doesn't ask for a copy.
  if (!first) return to.db.transaction(() => place(() => refuse('File not found')));
  return storeDocument(to, {
    source: 'upload',
    parts: [first, ...rest],
    place: (parts) =>
      place((fileId, { parentId, patientId }) => {
        // `parts` is read by the position in `rows`, so both must keep the same order. For the ids
        // 7 and 9, `insertCopy(9, …)` takes the second row and the uuid of the second part.
        const index = rows.findIndex((row) => row.id === fileId);
        const row = rows[index] ?? refuse('File not found');
        const id = insert(to.db, 'files', {
          ...travelling(row),
          uuid: parts[index]!.uuid,
          parent_id: parentId,
          patient_id: patientId,
        });
        // Needs the new id, so it follows the insert.
        copyNotices(from.db, to, fileId, id);
        announceFiles(to, id, patientId);
        return id;
      }),
  });
}

function copyNotices(from: Database, to: DoctorData, fileId: number, copyId: number): void {
  const notices = from.all<Record<string, string | null>>`SELECT created_at, read_at, status
    FROM notifications WHERE file_id = ${fileId}`;
  // The times and the status are taken over, so a notice that was read stays read at the
  // colleague.
  for (const notice of notices) insert(to.db, 'notifications', { ...notice, file_id: copyId });
  if (!notices.length) return;
  runHooks('notice-created', to.db, { doctor: to.doctor });
  announce('notices', to.doctor);
}

interface CopyOwner {
  parentId: number | null;
  patientId: number | null;
}

/**
 * A column that isn't listed in `ownColumns` travels along. A new one that points to something in
 * its own database has to be added there.
 */
const travelling = (row: FileRow): Columns =>
  Object.fromEntries(Object.entries(row).filter(([column]) => !ownColumns.includes(column)));

/** Opens a file only when its turn has come. */
async function* readLater(path: string) {
  yield* createReadStream(path);
}
