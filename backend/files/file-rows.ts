import { readFileSync, statSync } from 'node:fs';
import { sourceRules } from '#shared/files/sources.ts';
import { afterCommit } from '../core/data/after-commit.ts';
import { runHooks } from '../core/data/hooks.ts';
import { normalizeUuidHex } from '../core/data/uuid.ts';
import { type Database, type DoctorData, sql } from '../core/database.ts';
import { announce } from '../core/events.ts';
import { refuse } from '../core/refusal.ts';
import { assignFileToPatient } from '../patients/patients.ts';
import { requireDiskForDeletion } from './documents-folder.ts';
import { createFileNotification } from './notices.ts';
import {
  deleteStoredFiles,
  findStoredFile,
  type Purpose,
  recognizeType,
  removeStoredFile,
  resolveStoredFile,
} from './stored-bytes.ts';

/** A row of `files`. Its uuids are given as dashed text. */
export interface FileRow {
  id: number;
  uuid: string | null;
  name: string | null;
  type: string | null;
  source: string | null;
  source_path: string | null;
  patient_id: number | null;
  patient_uuid: string | null;
  parent_id: number | null;
  created_at: string | null;
  title: string | null;
  description: string | null;
  /** The extracted text. */
  content: string | null;
  /** The label; 1 is a lab result. */
  content_type: number | null;
  cns_document_id: string | null;
  backend_file_id: number | null;
  uploaded_at: string | null;
  regibox_reference: string | null;
  regibox_examination_status: string | null;
  regibox_titles: string | null;
  regibox_has_lab_data: number | null;
}

export interface FileDetails {
  title?: string | null;
  description?: string | null;
  createdAt?: string | null;
  contentType?: number | null;
  content?: string;
}

const dashed = (uuid: unknown) =>
  normalizeUuidHex(uuid)?.replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-') ?? null;
const withTextUuids = (row: FileRow): FileRow => ({
  ...row,
  uuid: dashed(row.uuid),
  patient_uuid: dashed(row.patient_uuid),
});

export function getFileData(db: Database, id: number): FileRow | null {
  const row = db.get<FileRow>`SELECT * FROM files WHERE id = ${id}`;
  return row ? withTextUuids(row) : null;
}

export const requireFile = (db: Database, id: number): FileRow =>
  getFileData(db, id) ?? refuse('File not found');

/** Returns a document's row, with the type that its bytes have, and their path. */
export async function readDocument({ db, doctor }: DoctorData, id: number, purpose?: Purpose) {
  const row = requireFile(db, id);
  const path = (await resolveStoredFile(doctor, row, purpose)) ?? refuse('Stored file is not available');
  return { row: { ...row, type: await recognizeType(row.type, path) }, path };
}

/** Lists a patient's root files, newest first, each with its latest twin. */
export function listPatientFiles(db: Database, patientId: number) {
  const roots = db.all<FileRow>`SELECT * FROM files INDEXED BY idx_files_patient_id
    WHERE patient_id = ${patientId} AND parent_id IS NULL ORDER BY id DESC`.filter(
    ({ source }) => !sourceRules(source).isProtected,
  );
  const twins = db.all<FileRow>`SELECT * FROM files
    WHERE parent_id IN ${sql.list(roots.map(({ id }) => id))} ORDER BY id`;
  const twinOf = new Map(twins.map((twin) => [twin.parent_id, twin]));
  return roots.map((root) => {
    const twin = twinOf.get(root.id);
    return {
      ...withTextUuids(root),
      ...(twin && {
        child_file_id: twin.id,
        child_file_name: twin.name,
        child_file_type: twin.type,
        child_file_uuid: dashed(twin.uuid),
        child_file_content: twin.content,
      }),
    };
  });
}

/**
 * The patient's document with this name and these bytes, if he has one. For a source's `place`: it reads from the disk on
 * which a new document has just been written.
 */
export function findSameDocument(
  { db, doctor }: DoctorData,
  patientId: number,
  { name, bytes }: { name: string; bytes: Uint8Array },
): number | undefined {
  const named = db.all<FileRow>`SELECT * FROM files INDEXED BY idx_files_patient_id
    WHERE patient_id = ${patientId} AND parent_id IS NULL AND name = ${name} ORDER BY id`;
  return named.find((row) => {
    const path = sourceRules(row.source).isProtected ? null : findStoredFile(doctor, row);
    return path && statSync(path).size === bytes.length && readFileSync(path).equals(bytes);
  })?.id;
}

/** Details that are absent stay as they are, and so do the date and the label when null is given. */
export function updateFileData(data: DoctorData, id: number, details: FileDetails): void {
  const row = requireFile(data.db, id);
  const { title = row.title, description = row.description, content = row.content } = details;
  const createdAt = sourceRules(row.source).hasFixedDate ? null : details.createdAt;
  data.db.run`UPDATE files SET title = ${title}, description = ${description}, content = ${content},
      created_at = ${createdAt ?? row.created_at}, content_type = ${details.contentType ?? row.content_type}
    WHERE id = ${id}`;
  runHooks('file-changed', data.db, { doctor: data.doctor, fileId: id });
  announceFiles(data, id, row.patient_id);
}

/** Files a document and its twins under another patient, or under none. */
export function moveFile(data: DoctorData, id: number, patientId: number | null): void {
  const { db, doctor } = data;
  db.transaction(() => {
    const root = requireFile(db, requireFile(db, id).parent_id ?? id);
    if (patientId !== null) requireLivePatient(db, patientId);
    assignFileToPatient(db, root.id, patientId);
    // Without a notice, a document that has no patient could be found nowhere.
    if (patientId === null && !db.value`SELECT 1 FROM notifications WHERE file_id = ${root.id}`)
      createFileNotification(data, root.id, false);
    runHooks('file-filed', db, { doctor, fileId: root.id });
    announceFiles(data, root.id, root.patient_id, patientId);
  });
}

/** Deletes a document with its twins, notices and bytes. A document that is already gone is no error. */
export async function deleteFile(data: DoctorData, id: number): Promise<void> {
  const { db, doctor } = data;
  await requireDiskForDeletion(doctor);
  db.transaction(() => {
    const row = getFileData(db, id);
    if (!row) return;
    if (sourceRules(row.source).isProtected) refuse('cnsOriginals.deleteRefused');
    const twins = removeRows(data, row);
    // Last, because it can't be rolled back. If it fails, the document stays whole.
    removeStoredFile(doctor, row);
    afterCommit(() => void deleteStoredFiles(doctor, twins));
  });
}

/** The same as a part of a larger transaction: the bytes go once it has committed. */
export function removeFiles(data: DoctorData, ids: readonly number[], reason?: 'moved'): void {
  for (const id of ids) {
    const row = getFileData(data.db, id);
    if (!row) continue;
    const twins = removeRows(data, row, reason);
    afterCommit(() => void deleteStoredFiles(data.doctor, [row, ...twins]));
  }
}

/** Returns the twins, which went with their document. */
function removeRows(data: DoctorData, row: FileRow, reason: 'deleted' | 'moved' = 'deleted'): FileRow[] {
  const { db, doctor } = data;
  const twins = db.all<FileRow>`SELECT * FROM files WHERE parent_id = ${row.id}`.map(withTextUuids);
  runHooks('files-removing', db, { doctor, files: [row, ...twins], reason });
  const ids = sql.list([row.id, ...twins.map((twin) => twin.id)]);
  db.run`DELETE FROM notifications WHERE file_id IN ${ids}`;
  db.run`DELETE FROM files WHERE id IN ${ids}`;
  announceFiles(data, row.id, row.patient_id);
  return twins;
}

export function requireLivePatient(db: Database, patientId: number): void {
  if (!db.value`SELECT 1 FROM patients WHERE id = ${patientId} AND deleted_at IS NULL`)
    refuse('patient_missing');
}

/** Announces a new, changed or deleted document to its readers and to the records of the given patients. */
export function announceFiles(
  { doctor }: DoctorData,
  fileId: number,
  ...patientIds: readonly (number | null)[]
): void {
  announce('files', doctor, { fileId });
  for (const patientId of new Set(patientIds))
    if (patientId !== null) announce('record', doctor, { patientId });
}
