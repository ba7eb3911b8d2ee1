import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import type { OutboxTask } from '../core/data/outbox-task.ts';
import { type DoctorData, sql } from '../core/database.ts';
import { announce } from '../core/events.ts';
import { refuse } from '../core/refusal.ts';
import { enqueue } from '../db/outbox.ts';
import { getFileData, isMobileDocumentCategoryShared } from '../files/files.ts';
import { onlineDoctorId } from '../online/online.ts';
import {
  type CopiedTable,
  copiedTables,
  emptyContent,
  type Original,
  readOriginal,
  shelfOf,
} from './contents.ts';
import { registerCopy, withdrawCopy } from './service.ts';

/** A copy of a row in a patient's app. It belongs to the account that it was sent to, wherever the row is filed now. */
interface Copy {
  id: number;
  account: number;
  version: string;
  request_key: string;
  /** Null while it isn't known whether the service has it. */
  copy_id: number | null;
}
const entry = z.object({ table: z.enum(copiedTables), id: z.number(), mayAdd: z.boolean().optional() });
type Entry = z.output<typeof entry>;

/**
 * Brings the copies of a row into line with it, after the caller's commit and for as long as it takes. With "add" a row
 * that had no copy gets one.
 */
export function updateCopies(here: DoctorData, table: CopiedTable, id: number, add?: 'add'): void {
  const mayAdd = add === 'add' && onlineDoctorId(here.db) !== null;
  if (!mayAdd && !copiesOf(here, { table, id }).length) return;
  enqueue(here, copyTask, `patient-app ${table} ${id}`, { table, id, mayAdd });
}

/** Looks at all copies that an account has, because its card changes. */
export function updateCopiesOf(here: DoctorData, account: number): void {
  const rows = here.db.all<Entry>`SELECT DISTINCT kind AS "table", local_id AS id FROM patient_app_copies
    WHERE account = ${account}`;
  for (const { table, id } of rows) updateCopies(here, table, id);
}

export const copyTask: OutboxTask<Entry, Promise<void>> = {
  kind: 'patient-app-copy',
  entry,
  run: bringIntoLine,
};

async function bringIntoLine(entry: Entry, here: DoctorData): Promise<void> {
  const { db } = here;
  const original = readOriginal(here, entry.table, entry.id);
  const { account, isRemoved } = (original && holderOf(here, original.patientId)) ?? { account: null };
  const copies = copiesOf(here, entry);
  const current = copies.find((copy) => copy.account === account && copy.version === original?.version);

  const stale = copies.filter((copy) => copy !== current);
  for (const copy of stale) await withdraw(here, entry, copy, current);
  // That may have taken long enough for the row to go to another patient.
  if (stale.length) return bringIntoLine({ ...entry, mayAdd: true }, here);
  if (!original || !account || current?.copy_id) return;
  // The doctor may have switched the category off since an attempt that failed.
  const isShared = isMobileDocumentCategoryShared(db, original.category);
  if (current && !isShared) return withdraw(here, entry, current);
  if (current || (isShared && entry.mayAdd && !isRemoved))
    await send(here, entry, original, current ?? insertCopy(here, entry, account, original.version));
}

/** What a patient has in the app stays there when the practice removes the card. */
const holderOf = ({ db }: DoctorData, patientId: number) =>
  db.get<{ account: number | null; isRemoved: number }>`
    SELECT backend_patient_id AS account, deleted_at IS NOT NULL AS isRemoved FROM patients WHERE id = ${patientId}
    UNION ALL SELECT backend_patient_id, 1 FROM deleted_patients WHERE id = ${patientId}`;

const copiesOf = ({ db }: DoctorData, { table, id }: Entry) =>
  db.all<Copy>`SELECT * FROM patient_app_copies WHERE kind = ${table} AND local_id = ${id} ORDER BY id`;

/** Stored before anything is sent, so that a lost answer leaves no copy that nobody knows. */
function insertCopy({ db }: DoctorData, { table, id }: Entry, account: number, version: string): Copy {
  const copy = { account, version, request_key: randomUUID(), copy_id: null };
  const stored = db.run`INSERT INTO patient_app_copies (kind, local_id, account, version, request_key)
    VALUES (${table}, ${id}, ${account}, ${version}, ${copy.request_key})`;
  return { ...copy, id: stored.id };
}

async function send(here: DoctorData, entry: Entry, original: Original, copy: Copy): Promise<void> {
  const content = await original.content();
  const copyId =
    content && (await registerCopy(here, shelfOf(entry.table), copy.account, copy.request_key, content));
  here.db.transaction(() => {
    if (copyId === null) here.db.run`DELETE FROM patient_app_copies WHERE id = ${copy.id}`;
    else here.db.run`UPDATE patient_app_copies SET copy_id = ${copyId} WHERE id = ${copy.id}`;
    markRow(here, entry, copyId);
    announce('record', here.doctor, { patientId: original.patientId });
  });
}

async function withdraw(here: DoctorData, entry: Entry, copy: Copy, remaining?: Copy): Promise<void> {
  const shelf = shelfOf(entry.table);
  const nothing = emptyContent(entry.table);
  // Asking again with the same key tells the id of a copy whose answer was lost.
  const copyId = copy.copy_id ?? (await registerCopy(here, shelf, copy.account, copy.request_key, nothing));
  if (copyId !== null) await withdrawCopy(here, shelf, copy.account, copyId);
  here.db.transaction(() => {
    here.db.run`DELETE FROM patient_app_copies WHERE id = ${copy.id}`;
    markRow(here, entry, remaining?.copy_id ?? null);
  });
}

/** The row itself shows whether the patient has it. */
function markRow({ db }: DoctorData, { table, id }: Entry, copyId: number | null): void {
  const column = table === 'files' ? 'backend_file_id' : 'backend_prescription_id';
  db.run`UPDATE ${sql.named(table)} SET ${sql.named(column)} = ${copyId},
    uploaded_at = ${copyId === null ? null : new Date().toISOString()} WHERE id = ${id}`;
}

/** Records a copy that another program has sent. Null says that there is none. */
export function recordCopy(here: DoctorData, fileId: number, copyId: number | null): void {
  const { db, doctor } = here;
  const entry = { table: 'files', id: fileId } as const;
  const { patient_id: patientId, uuid } = getFileData(db, fileId) ?? refuse('File not found');
  const account = db.value<number | null>`SELECT backend_patient_id FROM patients WHERE id = ${patientId}`;
  db.transaction(() => {
    if (copyId !== null && account)
      db.run`INSERT INTO patient_app_copies (kind, local_id, account, version, request_key, copy_id)
        VALUES ('files', ${fileId}, ${account}, ${uuid}, '', ${copyId})`;
    markRow(here, entry, copyId);
    // Ours may be there already, and the patient needs only one.
    updateCopies(here, 'files', fileId);
  });
  if (patientId) announce('record', doctor, { patientId });
}
